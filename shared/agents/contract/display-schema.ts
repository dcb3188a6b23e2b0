/*
 * Decides whether an unknown value is a valid display, and hands it back unchanged or throws.
 * Single values go through a table of rules by key; collections are bounded, checked entry by
 * entry, searched for duplicate identities and measured. Then rows are matched with parts, and the
 * sizes of all pieces are added up against the budget of the whole display. Entries and lists that
 * passed are remembered by object identity, so a caller must replace them and never change them in
 * place; otherwise a stale verdict and size would be used.
 */
import type { Fields } from '../../fields.ts';
import {
  AGENT_COMPLETION_QUALITIES,
  AGENT_FAILURE_SCOPES,
  AGENT_SIDE_EFFECTS,
  AGENT_TRANSPORT_HEALTH,
} from './agent-event.ts';
import { AGENT_COMMAND_DELIVERY_STATUSES, AGENT_TURN_TERMINAL_STATES } from './constants.ts';
import {
  ACTIVITY_KINDS,
  ACTIVITY_STATUSES,
  DISPLAY_COLLECTIONS,
  DISPLAY_COLLECTION_KEYS,
  DISPLAY_VALUE_KEYS,
  PART_KINDS,
  type AgentDisplayCollectionKey,
  type AgentDisplayValueKey,
  type AgentProjection,
} from './display.ts';
import {
  agentDisplayLimits,
  assertDisplaySize,
  measureDisplayEntry,
  measureSafeJson,
  textValue,
  type DisplaySize,
} from './display-measure.ts';
import { booleanOrNull } from './event-schema.ts';
import {
  assertArray,
  assertBoolean,
  assertRecord,
  checkFields,
  choice,
  contractError,
  enumValue,
  nonNegativeInteger,
  requiredString,
  text,
  unlessMissing,
  unlessNothing,
  type Rule,
} from './validation.ts';

const MAX_IDENTITY_LENGTH = 1_024;

/** Checks a whole display and returns it as it is. What has been checked before is not looked at again. */
export function assertAgentDisplay(value: unknown): AgentProjection {
  const display = assertRecord(value, 'Agent display');
  if (display['schemaVersion'] !== 1) throw contractError('Agent display.schemaVersion', 'must equal 1');
  // The label is the bare key, so messages read `history.reason` without a prefix for the display.
  for (const key of DISPLAY_VALUE_KEYS) VALUE_RULES[key](display[key], key);
  const checked = DISPLAY_COLLECTIONS.map((name) => [name, checkCollection(name, display[name])] as const);
  // The casts hold only because both collections have passed their own checks by now.
  checkRows(display['rows'] as AgentProjection['rows'], display['parts'] as AgentProjection['parts']);

  const lists = new Map<string, DisplaySize>(checked);
  // What is no collection is measured as one JSON object, braces included. The collections are
  // left out here since their sizes come from `checkCollection`, often without walking them again.
  const rest = Object.entries(display).filter(([key]) => !lists.has(key));
  assertDisplaySize(joinSizes([measureSafeJson(Object.fromEntries(rest)), ...lists.values()]));
  return value as AgentProjection;
}

export function checkDisplayValue(key: AgentDisplayValueKey, value: unknown): void {
  VALUE_RULES[key](value, key);
}

export function idValue(value: unknown): string {
  requiredString(value, 'display identity', MAX_IDENTITY_LENGTH);
  return value as string;
}

/**
 * The length is tested before a caller looks at any entry, so an oversized list costs no work per
 * entry. Exactly 2,000 entries are still allowed.
 */
export function boundedArray(value: unknown, label: string): readonly unknown[] {
  const entries = assertArray(value, label);
  if (entries.length > agentDisplayLimits.maxEntries) {
    throw contractError(label, 'exceeds the display window');
  }
  return entries;
}

const isTrueOrFalse: Rule = (value, label) => assertBoolean(value, label, 'must be boolean');
const identity: Rule = (value) => idValue(value);
/**
 * Null passes without asking the inner rule; undefined does not, so a field under this rule alone
 * has to be there.
 */
const unlessNull =
  (rule: Rule): Rule =>
  (value, label) =>
    value === null ? null : rule(value, label);

const VALUE_RULES: Readonly<Record<AgentDisplayValueKey, Rule>> = {
  sessionState: choice(['empty', 'active', 'closed']),
  lastSequence: nonNegativeInteger,
  history: (value, label) => {
    const { coverage, reason } = checkFields(value, label, {
      coverage: choice(['not-requested', 'complete', 'partial', 'unknown']),
      reason: unlessNull(choice(['read-limit', 'replay-unverified', 'unsupported', 'unverified'])),
    });
    // A reason explains why history is lacking, so it goes with `partial` or `unknown` coverage
    // only. It may be null there too.
    if (reason !== null && (coverage === 'not-requested' || coverage === 'complete')) {
      throw contractError(`${label}.reason`, 'must be null for complete or unrequested history');
    }
  },
  displayWindow: (value, label) => checkFields(value, label, { truncated: isTrueOrFalse }),
  missingRanges: (value, label) => {
    for (const range of boundedArray(value, label)) {
      const given = assertRecord(range, label);
      const from = nonNegativeInteger(given['from'], `${label}.from`);
      // Both ends may be equal: 5 to 5 passes, 5 to 4 is refused. Ranges are not compared with one
      // another, so neither their order nor an overlap matters here.
      if (nonNegativeInteger(given['to'], `${label}.to`) < from)
        throw contractError(label, 'must be ordered');
    }
  },
  connectionStatus: unlessNull((value, label) =>
    checkFields(value, label, { state: choice(['reconnecting', 'fallback']), message: textValue }),
  ),
  runningTurnId: unlessNull(identity),
  terminalState: unlessNull(choice(AGENT_TURN_TERMINAL_STATES)),
  // Any shape passes this rule. That it is plain data is found out when `assertAgentDisplay`
  // measures the values, which is where NaN or a key such as `constructor` is refused;
  // `checkDisplayValue` alone does not look inside.
  usage: () => undefined,
  presentation: (value, label) => {
    const given = checkFields(value, label, {
      phase: choice(['ready', 'creating', 'running', 'waiting', 'runtime-exited']),
      terminalState: choice([
        'idle',
        'running',
        'outcome-unknown',
        'provider-exited',
        ...AGENT_TURN_TERMINAL_STATES,
      ]),
      pendingPrompt: unlessNull(textValue),
    });
    isTrueOrFalse(given['submitting'], 'submitting');
    isTrueOrFalse(given['stopping'], 'stopping');
  },
};

/** Rules of the fields of an entry; the labels say `name` for the collection, else what stands here. */
const checkedEntries = Object.fromEntries(
  DISPLAY_COLLECTIONS.map((name) => [name, new WeakSet<object>()]),
) as Readonly<Record<AgentDisplayCollectionKey, WeakSet<object>>>;

/**
 * Checks one entry by the rules of its collection and returns the same object. What has passed is
 * remembered per collection, so an object that is valid as a message is not taken for a valid
 * part. The sets are weak and do not keep dropped entries alive.
 */
export function checkDisplayEntry(name: AgentDisplayCollectionKey, value: unknown): Fields {
  const entry = assertRecord(value, name);
  if (checkedEntries[name].has(entry)) return entry;
  idValue(entry[DISPLAY_COLLECTION_KEYS[name]]);
  // Turns have no `sequence` of their own to check.
  if (name !== 'turns') nonNegativeInteger(entry['sequence'], `${name}.sequence`);
  ENTRY_RULES[name](entry, name);
  // Comes last, so that an entry which fails any rule is checked again, and refused again, the
  // next time.
  checkedEntries[name].add(entry);
  return entry;
}

const deliveryStatus = choice(AGENT_COMMAND_DELIVERY_STATUSES);

function checkDelivery(entry: Fields, name: string): void {
  checkFields(entry, name, {
    truncated: unlessMissing(isTrueOrFalse),
    deliveryStatus: unlessMissing(deliveryStatus),
  });
}

function checkBlocker(entry: Fields, name: string): void {
  checkFields(entry, name, { replyStatus: unlessNothing(deliveryStatus) });
}

/**
 * An entry has passed its identity and sequence checks before it gets here. These rules look at
 * named fields only; whatever else an entry holds is covered by `measureDisplayEntry`, which
 * refuses what is not plain data and any text over the limit.
 */
const ENTRY_RULES: Readonly<Record<AgentDisplayCollectionKey, (entry: Fields, name: string) => void>> = {
  messages: (entry, name) => {
    checkDelivery(entry, name);
    checkFields(entry, 'message', { role: choice(['user', 'assistant']), text: textValue });
    assertBoolean(entry['streaming'], name, 'requires streaming');
  },
  activities: (entry) =>
    checkFields(entry, 'activity', {
      kind: choice(ACTIVITY_KINDS),
      status: choice(ACTIVITY_STATUSES),
      output: textValue,
    }),
  approvals: checkBlocker,
  questions: checkBlocker,
  turns: checkTurn,
  parts: (entry, name) => {
    checkDelivery(entry, name);
    const kind = enumValue(entry['kind'], `${name}.kind`, PART_KINDS);
    // Parts of other kinds need no `text`, so it is asked of these two alone.
    if (kind === 'user' || kind === 'assistant') textValue(entry['text'], 'part.text');
  },
  rows: (entry, name) => {
    enumValue(entry['kind'], `${name}.kind`, PART_KINDS);
    idValue(entry['partId']);
    const height = entry['estimatedHeight'];
    // Zero is a valid height. The test for finite numbers also keeps out NaN, which the comparison
    // with zero would let through.
    if (typeof height !== 'number' || !Number.isFinite(height) || height < 0) {
      throw contractError(name, 'requires a valid height');
    }
  },
};

/**
 * Degraded completion and `recovery` come as a pair: either one without the other is refused. Only
 * undefined counts as missing, so a turn that completed normally may not carry `recovery: null`
 * either.
 */
function checkTurn(entry: Fields): void {
  const { completionQuality, recovery } = checkFields(entry, 'turn', {
    status: choice(['running', 'outcome-unknown', ...AGENT_TURN_TERMINAL_STATES]),
    recoveryOfTurnId: unlessMissing(identity),
    partIds: (ids, label) => boundedArray(ids, label).forEach(idValue),
    completionQuality: unlessMissing(choice(AGENT_COMPLETION_QUALITIES)),
  });
  if (recovery === undefined) {
    if (completionQuality !== 'degraded') return;
    throw contractError('turn.recovery', 'is required for degraded completion');
  }
  if (completionQuality !== 'degraded') {
    throw contractError('turn.recovery', 'requires degraded completion quality');
  }
  checkFields(recovery, 'turn.recovery', {
    kind: choice(['degraded-completion']),
    failureScope: choice(AGENT_FAILURE_SCOPES),
    code: text(160),
    retryable: booleanOrNull,
    transportHealth: choice(AGENT_TRANSPORT_HEALTH),
    sideEffects: choice(AGENT_SIDE_EFFECTS),
    diagnostic: unlessMissing(text(2_000)),
  });
}

/** Lists do not change either: one that has been checked keeps its size. */
const checkedLists = Object.fromEntries(
  DISPLAY_COLLECTIONS.map((name) => [name, new WeakMap<object, DisplaySize>()]),
) as Readonly<Record<AgentDisplayCollectionKey, WeakMap<object, DisplaySize>>>;

/**
 * Checks a list and returns its share of the display's JSON. The size is stored once everything
 * has passed, so a list that was refused is never found here as known.
 */
function checkCollection(name: AgentDisplayCollectionKey, value: unknown): DisplaySize {
  const list = boundedArray(value, name);
  const known = checkedLists[name].get(list);
  if (known) return known;
  const entries = list.map((entry) => checkDisplayEntry(name, entry));
  // Entries with the same identity fall together in the set, so it is smaller than the list as
  // soon as one repeats.
  const identities = new Set(entries.map((entry) => entry[DISPLAY_COLLECTION_KEYS[name]]));
  if (identities.size < entries.length) throw contractError(name, 'contains duplicate identities');
  // Counts what surrounds the entries in the JSON text. For `messages` that is the 14 characters
  // of `,"messages":[]`, and three entries need two commas more, which makes 16. The leading comma
  // is right because `schemaVersion` always stands among the other fields. The one node is the
  // list itself.
  const brackets = `,"${name}":[]`.length;
  const size = joinSizes([
    { nodes: 1, bytes: brackets + Math.max(0, entries.length - 1) },
    ...entries.map(measureDisplayEntry),
  ]);
  checkedLists[name].set(list, size);
  return size;
}

/**
 * Looks across two collections, so the result cannot be kept with either list and is worked out on
 * each call. Without rows there is nothing to refuse; parts without a row are fine.
 */
function checkRows(rows: AgentProjection['rows'], parts: AgentProjection['parts']): void {
  const partIds = new Set(parts.map((part) => part.id));
  if (rows.every((row) => partIds.has(row.partId))) return;
  throw contractError('rows.partId', 'must reference a retained part');
}

function joinSizes(sizes: readonly DisplaySize[]): DisplaySize {
  return {
    nodes: sizes.reduce((sum, { nodes }) => sum + nodes, 0),
    bytes: sizes.reduce((sum, { bytes }) => sum + bytes, 0),
  };
}
