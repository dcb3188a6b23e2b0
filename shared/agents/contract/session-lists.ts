/*
 * Rebuilds the list of conversations and the result of opening one from values of unknown shape.
 * For a list, the response reader hands sessions to readSession and the search report to
 * readDiscovery, which share small rules for flags, times and ids. Lists that are too long are
 * cut, but a bad entry within the kept part throws and fails the whole response. Optional fields
 * come out as undefined or null depending on the field, so the rule behind a field decides what a
 * page has to expect.
 */
import { AGENT_SESSION_OPEN_ERROR_CODES, type AgentSessionOpenErrorCode } from './constants.ts';
import { historyCursor, historyNativeId } from './history.ts';
import { sanitizeAgentRuntimeDescriptor } from './runtime-descriptor.ts';
import {
  assertAgentSessionSnapshot,
  type AgentSessionMetadata,
  type AgentSessionSnapshot,
} from './session-snapshot.ts';
import {
  assertArray,
  assertRecord,
  assertRuntimeId,
  choice,
  compact,
  contractError,
  enumValue,
  nonNegativeInteger,
  nullableOpaqueId,
  optionalBoolean,
  optionalRuntimeId,
  optionalString,
  readFields,
  requiredOpaqueId,
  requiredString,
  text,
  type AgentRuntimeId,
  type Rule,
} from './validation.ts';

/* The history of conversations, and what opening one of them brings. Both are made anew before they reach a page. */

/** One conversation of the history, which may never have been opened here. */
export interface AgentSessionListItem extends Omit<
  AgentSessionMetadata,
  'activeTurnId' | 'instanceId' | 'historyCoverage' | 'sourceScopeId'
> {
  /** False when the agent did not say when it changed. */
  readonly updatedAtKnown?: boolean;
  readonly archivedAt?: string;
  /** Not all of its events are stored here. */
  readonly partial?: boolean;
  /** Who noted it first. */
  readonly origin?: 'marrovek' | 'native-discovery';
}

export type AgentSessionDiscoveryStatus = 'not-requested' | 'unsupported' | 'partial' | 'complete' | 'failed';

/**
 * Reports on the search for conversations, apart from the sessions themselves. The runtime, the
 * cursor and the scan id come out as null when there is none, while the optional fields stay
 * undefined.
 */
export interface AgentSessionDiscovery {
  readonly runtimeId: AgentRuntimeId | null;
  readonly status: AgentSessionDiscoveryStatus;
  readonly nextCursor: string | null;
  /** Names the search for as long as it is partial. */
  readonly scanId: string | null;
  readonly catalogCommit?: 'pending';
  readonly retryable?: boolean;
  readonly sourceScopeId?: string;
  readonly coverage?: 'complete' | 'unknown';
  readonly indexed: number;
  readonly warnings: readonly string[];
}

export interface AgentSessionsListResponse {
  readonly catalogCoverage?: {
    readonly truncated: boolean;
    readonly capacity: number;
    readonly retained: number;
  };
  /** They take up room on the page, but are not shown. */
  readonly excludedSessionIds?: readonly string[];
  /**
   * A missing cursor stays undefined; null goes through historyCursor like any other value.
   */
  readonly catalogNextCursor?: string | null;
  readonly sessionListKind?: 'page';
  readonly sessions: readonly AgentSessionListItem[];
  readonly discovery: AgentSessionDiscovery;
  readonly warnings: readonly string[];
}

/**
 * The status tells which other field there is: a snapshot after 'opened', an error after 'failed'.
 * Test it before reading either.
 */
export type AgentSessionOpenResult =
  | { readonly status: 'opened'; readonly snapshot: AgentSessionSnapshot }
  | {
      readonly status: 'failed';
      readonly error: {
        readonly code: AgentSessionOpenErrorCode;
        readonly message: string;
        readonly retryable: boolean;
      };
    };

/**
 * This and the next two limits cut a list and do not refuse it.
 */
const MAX_SESSIONS = 1_000;
const MAX_EXCLUDED = 500;
const MAX_WARNINGS = 50;
const TERMINAL_STATES = [
  'idle',
  'running',
  'completed',
  'failed',
  'interrupted',
  'provider-exited',
  'outcome-unknown',
] as const;

export function sanitizeAgentSessionsListResponse(value: unknown): AgentSessionsListResponse {
  const label = 'session list';
  const given = assertRecord(value, label);
  // Asserted before the rest is read, so a response without discovery fails first.
  const discovery = assertRecord(given['discovery'], `${label}.discovery`);
  const { excludedSessionIds, catalogNextCursor, sessionListKind } = given;
  // Lists are cut before their entries are read: of 1,200 sessions the first 1,000 are checked,
  // and a bad one at place 1,100 does no harm. One at place 10 throws, and no list comes back.
  return compact({
    catalogCoverage: ifGiven(readCoverage)(given['catalogCoverage'], 'catalog'),
    excludedSessionIds:
      excludedSessionIds === undefined
        ? undefined
        : assertArray(excludedSessionIds, `${label}.excludedSessionIds`)
            .slice(0, MAX_EXCLUDED)
            .map((id) => requiredOpaqueId(id, 'excluded session id')),
    catalogNextCursor: catalogNextCursor === undefined ? undefined : historyCursor(catalogNextCursor),
    sessionListKind:
      sessionListKind === undefined ? undefined : enumValue(sessionListKind, 'sessionListKind', ['page']),
    sessions: assertArray(given['sessions'], `${label}.sessions`)
      .slice(0, MAX_SESSIONS)
      .map((session, index) => readSession(session, `${label}.sessions[${index}]`)),
    discovery: readDiscovery(discovery, `${label}.discovery`),
    warnings: safeWarnings(given['warnings'], `${label}.warnings`),
  }) as AgentSessionsListResponse;
}

export function sanitizeAgentSessionOpenResult(value: unknown): AgentSessionOpenResult {
  const label = 'Agent session open result';
  const given = assertRecord(value, label);
  const status = enumValue(given['status'], `${label}.status`, ['opened', 'failed']);
  // A snapshot has its own check; the error below is read on the other path alone.
  if (status === 'opened') return { status, snapshot: assertAgentSessionSnapshot(given['snapshot']) };
  const error = readFields(given['error'], `${label}.error`, {
    code: choice(AGENT_SESSION_OPEN_ERROR_CODES),
    message: text(1_000),
    // An error that does not say whether a retry helps counts as not retryable.
    retryable: (retryable, at) => optionalBoolean(retryable, at) ?? false,
  });
  return { status, error };
}

const flag: Rule<boolean | undefined> = (value, label) => optionalBoolean(value, label);

function readCoverage(value: unknown, label: string) {
  return readFields(value, label, {
    // Missing means not truncated, but the two counts have no such default.
    truncated: (truncated, at) => optionalBoolean(truncated, at) ?? false,
    capacity: nonNegativeInteger,
    retained: nonNegativeInteger,
  });
}

function readSession(value: unknown, label: string): AgentSessionListItem {
  const given = assertRecord(value, label);
  // The two names fill in for each other: a session with just provider 'x' gets 'x' for both. If
  // both are missing, the first assert throws. If they differ, each keeps its own value.
  const runtimeId = assertRuntimeId(given['runtimeId'] ?? given['provider'], `${label}.runtimeId`);
  const provider = assertRuntimeId(given['provider'] ?? given['runtimeId'], `${label}.provider`);
  // The filled-in names are spread over a copy, so readFields finds them and the caller's record
  // stays as it was.
  return readFields({ ...given, runtimeId, provider }, label, {
    id: requiredOpaqueId,
    runtimeId: assertRuntimeId,
    runtime: ifGiven(sanitizeAgentRuntimeDescriptor),
    provider: assertRuntimeId,
    // Null or missing means that no id is known and gives null; anything else has to be a valid id
    // or throws.
    providerSessionId: (id, at) => (id === undefined || id === null ? null : nativeId(id, at)),
    workspaceRoot: text(4_096),
    title: text(512),
    createdAt: isoTimestamp,
    updatedAt: isoTimestamp,
    updatedAtKnown: flag,
    terminalState: choice(TERMINAL_STATES),
    // This and the next two give null for a missing choice, so the fields are there in the result
    // and a page tests for null alone.
    selectedModel: (model, at) => optionalString(model, at, 512) ?? null,
    selectedEffort: (effort, at) => optionalString(effort, at, 160) ?? null,
    selectedMode: (mode, at) => optionalString(mode, at, 160) ?? null,
    lastSequence: nonNegativeInteger,
    archivedAt: ifGiven(isoTimestamp),
    partial: flag,
    origin: ifGiven(choice(['marrovek', 'native-discovery'])),
  }) as AgentSessionListItem;
}

function readDiscovery(value: unknown, label: string): AgentSessionDiscovery {
  return readFields(value, label, {
    // The id is passed on without its label, so an error here does not name the field through the
    // label.
    runtimeId: (id) => optionalRuntimeId(id) ?? null,
    status: choice(['not-requested', 'unsupported', 'partial', 'complete', 'failed']),
    nextCursor: (cursor) => historyCursor(cursor),
    // Turns a missing id into null, as for the runtime above.
    scanId: (id, at) => nullableOpaqueId(id, at) ?? null,
    catalogCommit: ifGiven(choice(['pending'])),
    retryable: flag,
    sourceScopeId: ifGiven(nativeId),
    coverage: ifGiven(choice(['complete', 'unknown'])),
    indexed: nonNegativeInteger,
    warnings: safeWarnings,
  }) as AgentSessionDiscovery;
}

/** Null is left out like a missing field. */
function ifGiven<Value>(rule: Rule<Value>): Rule<Value | undefined> {
  // The wrapped rule does not run for null or undefined, so it need not allow for them. A wrong
  // value that is given still throws: the field is optional, not lenient.
  return (value, label) => (value === undefined || value === null ? undefined : rule(value, label));
}

/**
 * Whatever Date can parse within 64 characters passes and comes out in one form, UTC with
 * milliseconds: 12:00 with offset +02:00 becomes 10:00 with Z. Times in that form, within
 * four-digit years, sort as plain text.
 */
const isoTimestamp: Rule<string> = (value, label) => {
  const date = new Date(requiredString(value, label, 64));
  if (Number.isNaN(date.getTime())) throw contractError(label, 'must be an ISO timestamp');
  return date.toISOString();
};

/**
 * historyNativeId answers null for an id that it refuses; here that becomes an error, so null does
 * not slip into a field whose type is string.
 */
const nativeId: Rule<string> = (value, label) => {
  const id = historyNativeId(value);
  if (id === null) throw contractError(label, 'is invalid');
  return id;
};

/**
 * Serves the response and its discovery, each with its own limit of 50. The list is required,
 * though it may be empty, and the index in the label shows which warning failed.
 */
function safeWarnings(value: unknown, label: string): string[] {
  return assertArray(value, label)
    .slice(0, MAX_WARNINGS)
    .map((warning, index) => requiredString(warning, `${label}[${index}]`, 4_000));
}
