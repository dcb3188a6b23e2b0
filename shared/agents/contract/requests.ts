import type { Fields } from '../../fields.ts';
import { AGENT_APPROVAL_DECISIONS, agentContractLimits } from './constants.ts';
import type { AgentDisplay } from './display.ts';
import { readAttachmentSources, readReadyReference, type AgentDraftReference } from './references.ts';
import type { AgentSessionSnapshot } from './session-snapshot.ts';
import {
  assertRecord,
  assertRuntimeId,
  choice,
  enumValue,
  isNothing,
  listOf,
  nonNegativeInteger,
  optionalText,
  rawText,
  readFields,
  requiredOpaqueId,
  text,
  type Kept,
  type Rule,
} from './validation.ts';

/*
 * What a page may ask of agents, a table for each request: the fields that go on, each with its rule. Whatever else a page
 * has sent reaches nobody.
 */

const { maxMessageLength, maxReferenceCount } = agentContractLimits;
const MAX_ANSWER_LENGTH = 8_192;
const MAX_ANSWERS = 100;

const id: Rule<string> = requiredOpaqueId;
const words = rawText(maxMessageLength);

const yesOrNo = choice([true, false]);

/** Null is left out like a missing field. */
function ifGiven<Value>(rule: Rule<Value>): Rule<Value | undefined> {
  return (value, label) => (isNothing(value) ? undefined : rule(value, label));
}

/** A page has it from the conversation, and it only comes back to be drawn there. */
const display = assertRecord as unknown as Rule<AgentDisplay>;

/** The tab, and its attempt to open a conversation, by which it can be given up. */
const attempt = { itemId: id, creationId: id };

const references = {
  /** The draft to which the attachments belong. */
  referenceEpoch: ifGiven(id),
  references: ifGiven(listOf(readReadyReference, maxReferenceCount)),
  promptMentions: ifGiven(
    listOf(
      (value, label) =>
        readFields(value, label, { referenceId: id, start: nonNegativeInteger, end: nonNegativeInteger }),
      maxReferenceCount,
    ),
  ),
};

/** `instanceId` names one life of the conversation: what was meant for another one is refused. */
const command = { sessionId: id, instanceId: id, commandId: id };
const answer = { ...command, turnId: id, requestId: id };
const rows = listOf(listOf(rawText(MAX_ANSWER_LENGTH), MAX_ANSWERS), MAX_ANSWERS);
const answers: Rule<readonly (readonly string[])[] | null> = (value, label) =>
  value === null ? null : rows(value, label);

const COMMANDS = {
  start: {
    ...command,
    prompt: words,
    model: optionalText(512),
    effort: optionalText(160),
    mode: optionalText(160),
    /** The turn that this one goes on with, as that has left something undone. */
    recoveryOfTurnId: ifGiven(id),
    ...references,
  },
  steer: { ...command, turnId: id, message: words, ...references },
  /** Of a prompt that still waits. */
  withdraw: { ...command, promptId: id },
  interrupt: { ...command, turnId: id },
  approval: { ...answer, decision: choice(AGENT_APPROVAL_DECISIONS) },
  /** A row for each question; null refuses to answer. */
  question: { ...answer, answers },
} satisfies Readonly<Record<string, Readonly<Record<string, Rule>>>>;

export type AgentCommandKind = keyof typeof COMMANDS;
const AGENT_COMMAND_KINDS = Object.keys(COMMANDS) as readonly AgentCommandKind[];
export type AgentCommandRequest<Kind extends AgentCommandKind = AgentCommandKind> = {
  readonly [Each in Kind]: { readonly kind: Each } & Kept<(typeof COMMANDS)[Each]>;
}[Kind];

const REQUESTS = {
  'agent:session-create': {
    ...attempt,
    runtimeId: assertRuntimeId,
    model: optionalText(512),
  },
  'agent:session-resume': {
    ...attempt,
    sessionId: id,
    /** What the page still shows of a conversation whose agent has died. */
    shown: ifGiven(display),
  },
  'agent:session-close': { sessionId: id },
  'agent:session-compact': { sessionId: id },
  /** Whole, or what came before a turn. */
  'agent:session-fork': { sessionId: id, beforeTurnId: ifGiven(id) },
  /** Or takes it out of the archive again. */
  'agent:session-archive': { sessionId: id, isArchived: yesOrNo },
  /** With `deleteNative` the agent deletes what it keeps of it, too. */
  'agent:session-delete': { sessionId: id, deleteNative: ifGiven(yesOrNo) },
  /** A page of those that are known here, or of those that this agent keeps. */
  'agent:sessions-list': {
    runtimeId: ifGiven(assertRuntimeId),
    cursor: optionalText(1_024),
    includeArchived: ifGiven(yesOrNo),
  },
  'agent:reference-stage': { epoch: id, sources: readAttachmentSources },
  'agent:reference-revoke': { tokens: listOf(id, maxReferenceCount) },
  /** No system's dialog offers files and folders at once. */
  'agent:reference-pick-workspace': { entryType: choice(['file', 'directory']) },
  'agent:reference-resolve-workspace': { paths: listOf(text(16_384), maxReferenceCount) },
} satisfies Readonly<Record<string, Readonly<Record<string, Rule>>>>;

export interface AgentAnswers {
  'agent:session-create': AgentSessionSnapshot;
  /** Null when nobody has kept it. */
  'agent:session-resume': AgentSessionSnapshot | null;
  'agent:session-close': void;
  'agent:session-compact': void;
  /** The copy, which can be opened. */
  'agent:session-fork': { readonly sessionId: string };
  'agent:session-archive': void;
  'agent:session-delete': void;
  'agent:sessions-list': AgentSessionPage;
  'agent:command-dispatch': void;
  'agent:reference-stage': readonly AgentDraftReference[];
  'agent:reference-revoke': void;
  /** Empty when the user has cancelled. */
  'agent:reference-pick-workspace': readonly AgentDraftReference[];
  'agent:reference-resolve-workspace': readonly AgentDraftReference[];
}

export type AgentIpcChannel = keyof AgentAnswers;
export type AgentRequestOf<Channel extends AgentIpcChannel> = Channel extends keyof typeof REQUESTS
  ? Kept<(typeof REQUESTS)[Channel]>
  : AgentCommandRequest;

/** A conversation of the project that can be opened. */
export interface AgentSessionListItem {
  readonly id: string;
  readonly runtimeId: string;
  readonly title: string;
  readonly updatedAt: string;
  readonly isArchived: boolean;
  /** Its agent deletes its own copy when it is asked to. */
  readonly isDeletable: boolean;
}

export interface AgentSessionPage {
  readonly sessions: readonly AgentSessionListItem[];
  /** Where the list goes on; null behind its end. */
  readonly nextCursor: string | null;
}

/** The fields of this request, each checked, or an error that names the first wrong one. */
export function parseAgentIpcRequest<Channel extends AgentIpcChannel>(
  channel: Channel,
  value: unknown,
): AgentRequestOf<Channel> {
  const given = assertRecord(value ?? {}, `${channel} request`);
  return (
    channel === 'agent:command-dispatch' ? readCommand(given) : readFields(given, '', rulesOf(channel))
  ) as AgentRequestOf<Channel>;
}

function rulesOf(
  channel: Exclude<AgentIpcChannel, 'agent:command-dispatch'>,
): Readonly<Record<string, Rule>> {
  return REQUESTS[channel];
}

function readCommand(given: Fields): AgentCommandRequest {
  const kind = enumValue(given['kind'], 'kind', AGENT_COMMAND_KINDS);
  return { kind, ...readFields(given, '', COMMANDS[kind]) } as AgentCommandRequest;
}
