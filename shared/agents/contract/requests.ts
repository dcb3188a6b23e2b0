import { parseWorkspaceResourceReference } from '../../files/workspace-resource-reference.ts';
import { AGENT_APPROVAL_DECISIONS, agentContractLimits } from './constants.ts';
import { historyCursor } from './history.ts';
import { normalizeAgentWorkspaceRelativePath } from './reference-identity.ts';
import type { AgentDraftReference } from './references.ts';
import { AGENT_COMMAND_KINDS, type AgentCommandKind } from './session-control.ts';
import {
  assertArray,
  assertRecord,
  assertRuntimeId,
  choice,
  contractError,
  enumValue,
  isNothing,
  listOf,
  nonNegativeInteger,
  optionalBoolean,
  optionalOpaqueId,
  optionalRecord,
  optionalRuntimeId,
  optionalText,
  rawText,
  readFields,
  requiredOpaqueId,
  requiredString,
  text,
  unlessMissing,
  type Kept,
  type Rule,
} from './validation.ts';

/*
 * What a page may ask of agents, a table for each channel: the fields that go on, each with its rule. Whatever else a page
 * has sent reaches nobody.
 */

const { maxPathLength, maxMessageLength, maxReferenceCount, maxTotalReferenceBytes } = agentContractLimits;
const MAX_ANSWER_LENGTH = 8_192;
const MAX_ANSWERS = 100;
const MAX_PAGE_SIZE = 100;

const runtimeId: Rule<string | undefined> = (value) => optionalRuntimeId(value);
const flag: Rule<boolean | undefined> = (value, label) => optionalBoolean(value, label);
const id: Rule<string> = requiredOpaqueId;
const optionalId: Rule<string | undefined> = optionalOpaqueId;
const cursor: Rule<string | undefined> = (value) => historyCursor(value) ?? undefined;

/** Null is left out like a missing field. */
function ifGiven<Value>(rule: Rule<Value>): Rule<Value | undefined> {
  return (value, label) => (isNothing(value) ? undefined : rule(value, label));
}

const rootPath = text(maxPathLength);
const session = { rootPath, sessionId: id };
const selection = { model: optionalText(512), effort: optionalText(160), mode: optionalText(160) };
const question = { rootPath: optionalText(maxPathLength), runtimeId, refresh: flag };
const subscription = { ...session, subscriptionId: id };
const mutation = { ...session, messageId: optionalId, archiveNative: flag, deleteNative: flag };

/** What the page believed when the user acted. A command for an older state is refused. */
const preconditions = {
  expectedSessionEpoch: optionalId,
  expectedAdapterGeneration: ifGiven(nonNegativeInteger),
  expectedRunGeneration: ifGiven(nonNegativeInteger),
};
const blocker = { ...session, turnId: id, requestId: id, commandId: optionalId, ...preconditions };

const fileReferences = ifGiven(
  listOf(
    (value, label) => readFields(value, label, { path: text(maxPathLength), name: optionalText(512) }),
    maxReferenceCount,
  ),
);
const promptMentions = ifGiven(
  listOf(
    (value, label) =>
      readFields(value, label, { referenceId: id, start: nonNegativeInteger, end: nonNegativeInteger }),
    maxReferenceCount,
  ),
);
const readyReferences = ifGiven(
  listOf((value, label) => sanitizeDraftReference(value, label, 'ready'), maxReferenceCount),
);

const COMMAND_RULES = {
  start: {
    ...session,
    commandId: optionalId,
    recoveryOfTurnId: optionalId,
    ...preconditions,
    prompt: rawText(maxMessageLength),
    ...selection,
    referenceEpoch: optionalId,
    attachments: fileReferences,
    contextReferences: fileReferences,
    references: readyReferences,
    promptMentions,
  },
  steer: {
    ...session,
    turnId: id,
    commandId: optionalId,
    ...preconditions,
    message: rawText(maxMessageLength),
    referenceEpoch: optionalId,
    references: readyReferences,
    promptMentions,
  },
  interrupt: { ...session, commandId: optionalId, ...preconditions, turnId: id },
  approval: { ...blocker, decision: choice(AGENT_APPROVAL_DECISIONS) },
  question: { ...blocker, answer: readAnswer, answers: readAnswerMatrix, rejected: flag },
} satisfies Record<AgentCommandKind, Readonly<Record<string, Rule>>>;

const REQUEST_RULES = {
  'agent:providers-discover': question,
  'agent:local-connections-discover': question,
  'agent:models-list': question,
  'agent:account-read': question,
  'agent:session-create': { rootPath, runtimeId, ...selection },
  'agent:session-resume': { rootPath, sessionId: optionalId, runtimeId },
  'agent:session-open': { ...session, runtimeId: assertRuntimeId },
  'agent:session-replay': { ...session, afterSequence: nonNegativeInteger },
  'agent:session-attach': session,
  'agent:session-feed-ack': { ...subscription, streamId: id, revision: nonNegativeInteger },
  'agent:session-feed-watermark': subscription,
  'agent:session-detach': subscription,
  'agent:sessions-list': {
    rootPath,
    runtimeId,
    includeArchived: flag,
    discoverNative: flag,
    catalogCursor: cursor,
    cursor,
    scanId: optionalId,
    limit: ifGiven(readPageSize),
  },
  'agent:session-fork': mutation,
  'agent:session-archive': mutation,
  'agent:session-delete': mutation,
  'agent:session-close': { ...session, removePersistence: flag },
  'agent:reference-stage': { rootPath, epoch: id },
  'agent:reference-revoke': { rootPath, tokens: listOf(id, maxReferenceCount) },
  'agent:reference-resolve-workspace': { rootPath, paths: texts(16_384) },
  'agent:reference-pick-workspace': { rootPath },
  'agent:session-compact': { ...session, commandId: optionalId },
  'agent:turn-start': COMMAND_RULES.start,
  'agent:turn-steer': COMMAND_RULES.steer,
  'agent:turn-interrupt': COMMAND_RULES.interrupt,
  'agent:approval-resolve': COMMAND_RULES.approval,
  'agent:question-resolve': COMMAND_RULES.question,
} satisfies Readonly<Record<string, Readonly<Record<string, Rule>>>>;

type PlainChannel = keyof typeof REQUEST_RULES;
export type AgentIpcChannel = PlainChannel | 'agent:command-dispatch';

/** Which live instance, item and creation a request is about; `itemId` and `creationId` only where one begins. */
interface Identities {
  readonly instanceId?: string;
  readonly itemId?: string;
  readonly creationId?: string;
}

export type AgentCommandRequestOf<Kind extends AgentCommandKind> = Kept<(typeof COMMAND_RULES)[Kind]> &
  Identities;
export type AgentCommandRequest = {
  readonly [Kind in AgentCommandKind]: { readonly kind: Kind } & AgentCommandRequestOf<Kind>;
}[AgentCommandKind];

export type AgentStageSources =
  | { readonly sourcePaths: readonly string[] }
  | { readonly sources: readonly AgentStageSource[] };
export type AgentStageSource =
  | { readonly path: string }
  | { readonly name: string; readonly bytes: Uint8Array };

export type AgentRequestOf<Channel extends AgentIpcChannel> = Channel extends PlainChannel
  ? Kept<(typeof REQUEST_RULES)[Channel]> &
      Identities &
      (Channel extends 'agent:reference-stage' ? AgentStageSources : unknown)
  : AgentCommandRequest;

const COMMAND_CHANNELS = {
  start: 'agent:turn-start',
  steer: 'agent:turn-steer',
  interrupt: 'agent:turn-interrupt',
  approval: 'agent:approval-resolve',
  question: 'agent:question-resolve',
} as const satisfies Record<AgentCommandKind, PlainChannel>;
const BEGINNINGS: readonly string[] = ['agent:session-create', 'agent:session-open', 'agent:session-resume'];

/** The fields of this channel, each checked, or an error that names the first wrong one. */
export function parseAgentIpcRequest<Channel extends AgentIpcChannel>(
  channel: Channel,
  value: unknown,
): AgentRequestOf<Channel> {
  const given = optionalRecord(value, channel);
  if (channel === 'agent:command-dispatch') {
    const kind = enumValue(given['kind'], 'kind', AGENT_COMMAND_KINDS);
    return { kind, ...parseAgentIpcRequest(COMMAND_CHANNELS[kind], given) } as AgentRequestOf<Channel>;
  }
  if (!Object.hasOwn(REQUEST_RULES, channel)) {
    throw new TypeError(`Unknown Agent IPC channel: ${channel as string}`);
  }
  const identities = BEGINNINGS.includes(channel) ? ['instanceId', 'itemId', 'creationId'] : ['instanceId'];
  return {
    ...readFields(given, '', rulesOf(channel)),
    ...(channel === 'agent:reference-stage' && readStageSources(given)),
    ...readFields(given, '', Object.fromEntries(identities.map((name) => [name, ifGiven(id)]))),
  } as AgentRequestOf<Channel>;
}

function rulesOf(channel: PlainChannel): Readonly<Record<string, Rule>> {
  return REQUEST_RULES[channel];
}

/** A new record of a reference's known fields. `form` "ready" refuses what is still being read in. */
export function sanitizeDraftReference(
  value: unknown,
  label: string,
  form: 'draft' | 'ready' = 'draft',
): AgentDraftReference {
  const given = assertRecord(value, label);
  const kind = enumValue(given['kind'], `${label}.kind`, ['workspace-entry', 'staged-attachment']);
  const status = enumValue(given['status'], `${label}.status`, ['resolving', 'ready', 'error']);
  if (form === 'ready' && status !== 'ready') {
    throw contractError(`${label}.status`, 'must be ready before submission');
  }
  const common = { id, kind: () => kind, displayName: text(512), status: () => status };
  if (kind === 'staged-attachment') {
    return readFields(given, label, {
      ...common,
      token: id,
      mime: text(160),
      size: nonNegativeInteger,
    }) as AgentDraftReference;
  }
  const relativePath = normalizeAgentWorkspaceRelativePath(given['relativePath']);
  if (relativePath === null) throw contractError(`${label}.relativePath`, 'must remain workspace-relative');
  const resourceUri = unlessMissing(text(16_384))(given['resourceUri'], `${label}.resourceUri`);
  const owner = resourceUri === undefined ? null : parseWorkspaceResourceReference(resourceUri);
  if (owner && owner.relativePath !== relativePath) {
    throw contractError(`${label}.resourceUri`, 'must match the relative path');
  }
  return readFields(given, label, {
    ...common,
    entryType: choice(['file', 'directory']),
    relativePath: () => relativePath,
    resourceUri: () => resourceUri,
    workspaceFolderId: () => owner?.folderId,
    workspaceName: unlessMissing(text(512)),
    mime: unlessMissing(text(160)),
    size: unlessMissing(nonNegativeInteger),
  }) as AgentDraftReference;
}

function readPageSize(value: unknown, label: string): number {
  const size = nonNegativeInteger(value, label);
  if (size < 1 || size > MAX_PAGE_SIZE) throw contractError(label, `must be between 1 and ${MAX_PAGE_SIZE}`);
  return size;
}

/** At least one text, each up to `limit` long. */
function texts(limit: number, rule: Rule<string> = text(limit)): Rule<string[]> {
  return (value, label) => {
    const entries = assertArray(value, label);
    if (entries.length === 0 || entries.length > maxReferenceCount) {
      throw contractError(label, `must contain 1-${maxReferenceCount} entries`);
    }
    return entries.map((entry, index) => rule(entry, `${label}[${index}]`));
  };
}

/** Blanks around a path belong to the file's name. */
const filePath: Rule<string> = (value, label) =>
  requiredString(value, label, maxPathLength, { preserveWhitespace: true });

function readStageSources(given: Readonly<Record<string, unknown>>): AgentStageSources {
  const { sourcePaths, sources } = given;
  if (sources === undefined) {
    return { sourcePaths: texts(maxPathLength, filePath)(sourcePaths, 'sourcePaths') };
  }
  if (sourcePaths !== undefined) throw contractError('sources', 'cannot be combined with sourcePaths');
  if (!Array.isArray(sources) || sources.length === 0 || sources.length > maxReferenceCount) {
    throw contractError('sources', 'has an invalid count');
  }
  let inlineBytes = 0;
  return {
    sources: sources.map((value, index) => {
      const label = `sources[${index}]`;
      const source = readStageSource(value, label);
      inlineBytes += 'bytes' in source ? source.bytes.byteLength : 0;
      if (inlineBytes <= maxTotalReferenceBytes) return source;
      throw contractError(label, 'exceeds the 25 MB inline byte limit');
    }),
  };
}

// oxlint-disable-next-line no-control-regex -- these are what it looks for
const NOT_IN_FILE_NAMES = /[/\\\u0000-\u001f\u007f]/;

function readStageSource(value: unknown, label: string): AgentStageSource {
  const { path, name, bytes } = assertRecord(value, label);
  if (path !== undefined) {
    if (bytes !== undefined) throw contractError(label, 'cannot contain both a path and bytes');
    return { path: filePath(path, `${label}.path`) };
  }
  const fileName = requiredString(name, `${label}.name`, 512);
  if (NOT_IN_FILE_NAMES.test(fileName)) throw contractError(label, 'has an invalid file name');
  if (!(bytes instanceof Uint8Array) || bytes.byteLength === 0) {
    throw contractError(label, 'requires non-empty bytes');
  }
  return { name: fileName, bytes };
}

export type AgentQuestionAnswer = string | readonly (string | readonly string[])[] | null;

const oneAnswer = rawText(MAX_ANSWER_LENGTH);

function readAnswer(value: unknown, label: string): AgentQuestionAnswer | undefined {
  if (isNothing(value)) return value;
  if (typeof value === 'string') return oneAnswer(value, label);
  if (!Array.isArray(value)) throw contractError(label, 'must be text, an array, or null');
  if (value.length > MAX_ANSWERS) throw contractError(label, 'contains too many entries');
  return value.map((entry: unknown, index) => {
    const at = `${label}[${index}]`;
    if (!Array.isArray(entry)) return oneAnswer(entry, at);
    return entry.slice(0, MAX_ANSWERS).map((item, place) => oneAnswer(item, `${at}[${place}]`));
  });
}

function readAnswerMatrix(value: unknown, label: string): readonly (readonly string[])[] | null | undefined {
  if (isNothing(value)) return value;
  return boundedList(value, label).map((row, index) =>
    boundedList(row, `${label}[${index}]`).map((answer, place) =>
      oneAnswer(answer, `${label}[${index}][${place}]`),
    ),
  );
}

function boundedList(value: unknown, label: string): readonly unknown[] {
  if (Array.isArray(value) && value.length <= MAX_ANSWERS) return value;
  throw contractError(label, 'must be a bounded array');
}
