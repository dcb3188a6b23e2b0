/*
 * Describes the control state of a conversation in two forms and checks both at run time. The full
 * state keeps prompts, events and questions; the view shares its base fields but must not carry
 * those bodies. Both assert functions go through checkControl, which takes the form as an argument
 * and passes it down to the checks of commands, blockers and the pending submission, where the two
 * differ. The checks throw on the first fault and change nothing, so a view has to be stripped
 * before it is checked; it is not stripped here.
 */
import type { Fields } from '../../fields.ts';
import type { AgentEvent } from './agent-event.ts';
import {
  AGENT_COMMAND_DELIVERY_STATUSES,
  AGENT_TURN_TERMINAL_STATES,
  agentContractLimits,
  type AgentCommandDeliveryStatus,
  type AgentTurnTerminalState,
} from './constants.ts';
import { assertAgentEventEnvelope } from './event-schema.ts';
import { AGENT_COMMAND_KINDS, type AgentCommandKind } from './requests.ts';
import type { AgentPromptReferenceMention, AgentReferenceDisplay } from './references.ts';
import {
  assertArray,
  assertBoolean,
  assertRecord,
  assertRuntimeId,
  checkFields,
  choice,
  contractError,
  listOf,
  nonNegativeInteger,
  nullableOpaqueId,
  optionalText,
  positiveInteger,
  rawText,
  requiredOpaqueId,
  text,
  unlessMissing,
  unlessNothing,
  type AgentRuntimeId,
  type Rule,
} from './validation.ts';

/*
 * What a conversation is doing: its connection, the running turn, the commands of the user and how far each has come, and
 * whatever waits for an answer. Each change makes a new state with the next revision. A page gets the view of it, without
 * prompts and without what the agent has sent.
 */

export interface AgentSessionControl extends AgentControlState {
  /**
   * Ids must differ from one another, since the queue names commands by id.
   */
  readonly commands: readonly AgentCommandRecord[];
  readonly interaction: {
    readonly approvals: readonly AgentControlApproval[];
    readonly questions: readonly AgentControlQuestion[];
  };
  readonly pendingSubmission: AgentPendingSubmission | null;
}

/**
 * Commands, blockers and the pending submission have narrower types here than in the full state.
 * The types alone would let a full state pass as a view, as it has more fields and not fewer;
 * checkControl refuses it at run time.
 */
export interface AgentSessionControlView extends AgentControlState {
  readonly commands: readonly AgentCommandView[];
  readonly interaction: {
    readonly approvals: readonly AgentControlBlocker[];
    readonly questions: readonly AgentControlBlocker[];
  };
  readonly pendingSubmission: AgentPendingSubmissionView | null;
}

interface AgentControlState {
  /**
   * Tested before the other fields; another number is refused at once.
   */
  readonly schemaVersion: 1;
  /** Another one begins whenever the conversation is brought to life. */
  readonly streamId: string;
  readonly sessionEpoch: string;
  readonly revision: number;
  /** How often an agent was attached. */
  readonly adapterGeneration: number;
  /** How many turns have run. */
  readonly runGeneration: number;
  readonly connection: AgentControlConnection;
  readonly recoveries: readonly AgentRecovery[];
  readonly execution: AgentExecution;
  /** The starts that wait, in the order in which they will run. */
  readonly queue: readonly string[];
  /**
   * Turn ids; the check tests their form and does not look for repeats.
   */
  readonly terminalTurns: readonly string[];
}

export interface AgentControlConnection {
  /**
   * Only 'recovering' may go with a recoveryState, an attempt or a maxAttempts that is not null.
   */
  readonly status: 'connecting' | 'connected' | 'recovering' | 'disconnected' | 'exited';
  readonly reason: string | null;
  /** The next three tell of a recovery, and are null otherwise. */
  readonly recoveryState: 'reconnecting' | 'fallback' | null;
  readonly attempt: number | null;
  readonly maxAttempts: number | null;
}

/**
 * A state holds at most 64 of these, with ids that differ. Unlike the details in the connection,
 * they may stand beside any connection status.
 */
export interface AgentRecovery {
  readonly id: string;
  readonly scope: 'transport' | 'upstream-request';
  readonly state: 'reconnecting' | 'fallback';
  readonly turnId: string | null;
  readonly requestId: string | null;
  readonly adapterGeneration: number;
  readonly runGeneration: number;
  readonly message?: string;
  readonly attempt: number | null;
  readonly maxAttempts: number | null;
}

/**
 * checkControl tests these fields one by one and does not compare them, so whoever builds a state
 * has to keep the status in step with the turn ids.
 */
export interface AgentExecution {
  readonly status: 'idle' | 'starting' | 'active' | 'ended' | 'outcome-unknown';
  readonly activeTurnId: string | null;
  /** Nobody knows how this turn ended, or whether. */
  readonly uncertainTurnId: string | null;
  readonly startedAtMs: number | null;
  readonly nativeOutcome: AgentTurnTerminalState | null;
  readonly certainty: 'confirmed' | 'unknown';
}

export interface AgentCommandView {
  readonly commandId: string;
  /** What an answer answers. */
  readonly requestId: string | null;
  readonly operationId: string | null;
  readonly targetTurnId: string | null;
  readonly userMessageId: string | null;
  readonly kind: AgentCommandKind;
  readonly status: AgentCommandDeliveryStatus;
  readonly error: string | null;
  readonly wasQueued: boolean;
}

/**
 * Commands other than a start may not carry an intent that is more than null, and in a view even
 * null is refused.
 */
export interface AgentCommandRecord extends AgentCommandView {
  /** Of a start, at least until it has been handed over. */
  readonly intent?: AgentControlStartIntent;
}

/**
 * The positions in promptMentions count in prompt, so a change to the text has to move them as
 * well.
 */
export interface AgentControlStartIntent {
  readonly prompt: string;
  readonly recoveryOfTurnId?: string | null;
  readonly promptMentions?: readonly AgentPromptReferenceMention[];
  readonly referenceDisplays?: readonly AgentReferenceDisplay[];
  readonly model: string | null;
  readonly effort: string | null;
  readonly mode: string | null;
}

/**
 * These four fields are what a view may tell of a waiting approval or question.
 */
export interface AgentControlBlocker {
  readonly requestId: string;
  readonly turnId: string | null;
  readonly itemId: string | null;
  readonly runtimeId: AgentRuntimeId;
}

export interface AgentControlApproval extends AgentControlBlocker {
  readonly event?: AgentEvent;
}

/**
 * The full state needs the questions list, even if it is empty; its entries are not looked into
 * here. The event may be missing.
 */
export interface AgentControlQuestion extends AgentControlBlocker {
  readonly questions: readonly unknown[];
  readonly event?: AgentEvent;
}

export interface AgentPendingSubmissionView {
  readonly commandId: string;
  readonly operationId: string;
  readonly adapterGeneration: number;
}

/**
 * The two lists are required here, while a start intent may leave them out. An empty list stands
 * for no mentions.
 */
export interface AgentPendingSubmission extends AgentPendingSubmissionView {
  readonly prompt: string;
  readonly promptMentions: readonly AgentPromptReferenceMention[];
  readonly referenceDisplays: readonly AgentReferenceDisplay[];
}

/**
 * Measured in bytes of the JSON text as UTF-8; a view of exactly this size still passes.
 */
const MAX_VIEW_BYTES = 1024 * 1024;
const MAX_RECOVERIES = 64;
const { maxReferenceCount, maxMessageLength, maxControlReasonLength } = agentContractLimits;

export function assertAgentSessionControl(
  value: unknown,
  label = 'Agent session control',
): AgentSessionControl {
  // The cast below rests on this call having thrown for a wrong shape; the caller gets its own
  // object back, not a copy.
  checkControl(value, label, 'state');
  return value as AgentSessionControl;
}

export function assertAgentSessionControlView(
  value: unknown,
  label = 'Agent control view',
): AgentSessionControlView {
  checkControl(value, label, 'view');
  // The size is taken after the shape was checked, so a wrong field is reported before a size that
  // is too large. Encoding is needed because a string's length counts UTF-16 units: 'é' has length
  // 1 but takes 2 bytes.
  if (new TextEncoder().encode(JSON.stringify(value)).length > MAX_VIEW_BYTES) {
    throw contractError(label, 'exceeds the control transport budget');
  }
  return value as AgentSessionControlView;
}

/**
 * In 'state' the bodies are checked, in 'view' their presence is an error.
 */
type Form = 'state' | 'view';

const isTrueOrFalse: Rule = (value, label) => assertBoolean(value, label);
const optionalReason = unlessNothing(optionalText(maxControlReasonLength));
const optionalCount = unlessNothing(positiveInteger);
/**
 * Used for the connection and for the recoveries, so both know the same two states.
 */
const recoveryState = choice(['reconnecting', 'fallback']);

/**
 * Works in two passes over the same record. The first covers the plain fields and the commands;
 * then come the rules that need checked commands, and last the interaction, the ended turns and
 * the pending submission.
 */
function checkControl(value: unknown, label: string, form: Form): void {
  const control = assertRecord(value, label);
  if (control['schemaVersion'] !== 1) throw contractError(`${label}.schemaVersion`, 'must equal 1');
  // The commands have to be in this first pass: the cast and the queue check below rely on them
  // being a list of records with a valid id and status.
  checkFields(control, label, {
    streamId: requiredOpaqueId,
    sessionEpoch: requiredOpaqueId,
    revision: nonNegativeInteger,
    adapterGeneration: nonNegativeInteger,
    runGeneration: nonNegativeInteger,
    connection: checkConnection,
    recoveries: unlessNothing(checkRecoveries),
    execution: (execution, at) =>
      checkFields(execution, at, {
        status: choice(['idle', 'starting', 'active', 'ended', 'outcome-unknown']),
        activeTurnId: nullableOpaqueId,
        uncertainTurnId: nullableOpaqueId,
        startedAtMs: unlessNothing(nonNegativeInteger),
        nativeOutcome: unlessNothing(choice(AGENT_TURN_TERMINAL_STATES)),
        certainty: choice(['confirmed', 'unknown']),
      }),
    commands: listOf((command, at) => checkCommand(command, at, label, form)),
  });
  const commands = control['commands'] as readonly Fields[];
  // A set drops repeats, so it is smaller than the list when an id comes twice: a, b, a gives 2
  // against 3.
  if (new Set(commands.map(({ commandId }) => commandId)).size < commands.length) {
    throw contractError(`${label}.commands`, 'must not contain duplicate command ids');
  }
  // Holds for both forms, as a view keeps the queue and the status of its commands.
  checkQueue(control['queue'], `${label}.queue`, commands);
  checkFields(control, label, {
    interaction: (interaction, at) =>
      checkFields(interaction, at, {
        approvals: listOf((blocker, each) => checkBlocker(blocker, each, form)),
        questions: listOf((blocker, each) => {
          const question = checkBlocker(blocker, each, form);
          // A view has already been refused in checkBlocker if it has questions, so the list is
          // asked for in the full state alone.
          if (form === 'state') assertArray(question['questions'], `${each}.questions`);
        }),
      }),
    terminalTurns: listOf(requiredOpaqueId),
    pendingSubmission: unlessNothing((submission, at) => checkSubmission(submission, at, label, form)),
  });
}

function checkConnection(value: unknown, label: string): void {
  const connection = checkFields(value, label, {
    status: choice(['connecting', 'connected', 'recovering', 'disconnected', 'exited']),
    reason: optionalReason,
    recoveryState: unlessNothing(recoveryState),
    attempt: optionalCount,
    maxAttempts: optionalCount,
  });
  // A missing detail is made null here, so leaving it out and setting it to null mean the same.
  const details = ['recoveryState', 'attempt', 'maxAttempts'].map((name) => connection[name] ?? null);
  // When a recovery ends, the three details have to be cleared together with the change of status:
  // 'connected' with attempt 2 throws. The reverse is allowed, 'recovering' with three nulls.
  if (connection['status'] !== 'recovering' && details.some((detail) => detail !== null)) {
    throw contractError(label, 'must not retain recovery details outside recovery');
  }
}

function checkRecoveries(value: unknown, label: string): void {
  const recoveries = assertArray(value, label);
  // Tested before the entries, so a list that is too long is refused without reading them.
  if (recoveries.length > MAX_RECOVERIES) throw contractError(label, 'exceeds the recovery budget');
  // Null alone skips the count check; a missing value goes on to positiveInteger like any other.
  const nullOrCount: Rule = (count, at) => (count === null ? null : positiveInteger(count, at));
  const ids = recoveries.map(
    (recovery) =>
      checkFields(recovery, 'recovery', {
        id: requiredOpaqueId,
        scope: choice(['transport', 'upstream-request']),
        state: recoveryState,
        turnId: nullableOpaqueId,
        requestId: nullableOpaqueId,
        adapterGeneration: nonNegativeInteger,
        runGeneration: nonNegativeInteger,
        message: optionalText(maxControlReasonLength),
        attempt: nullOrCount,
        maxAttempts: nullOrCount,
      })['id'],
  );
  // Needs the ids from the pass above, so an entry with a wrong field is reported before a
  // repeated id.
  if (new Set(ids).size < ids.length) throw contractError('recovery.id', 'must be unique');
}

/**
 * Takes two labels: at names this command, label the whole control. The error about input in a
 * view uses the second.
 */
function checkCommand(value: unknown, at: string, label: string, form: Form): void {
  const { kind, status, intent } = checkFields(value, at, {
    commandId: requiredOpaqueId,
    requestId: nullableOpaqueId,
    operationId: nullableOpaqueId,
    targetTurnId: nullableOpaqueId,
    userMessageId: nullableOpaqueId,
    kind: choice(AGENT_COMMAND_KINDS),
    status: choice(AGENT_COMMAND_DELIVERY_STATUSES),
    error: unlessNothing(optionalText(agentContractLimits.maxCommandErrorLength)),
    wasQueued: isTrueOrFalse,
  });
  if (form === 'view') {
    // Compares with undefined alone, so a view has to leave the field out; null is refused as
    // well.
    if (intent !== undefined) throw contractError(label, 'must not expose command input bodies');
  } else if (kind !== 'start') {
    // Here null is as good as missing, unlike in a view.
    if (intent !== undefined && intent !== null) {
      throw contractError(`${at}.intent`, 'is only valid for start commands');
    }
  } else if (intent !== undefined || status === 'queued' || status === 'dispatching') {
    checkStartIntent(intent, `${at}.intent`);
  }
}

function checkStartIntent(value: unknown, label: string): void {
  const given = assertRecord(value, label);
  checkPrompt(given, label);
  checkFields(given, label, {
    model: unlessNothing(optionalText(512)),
    effort: unlessNothing(optionalText(160)),
    mode: unlessNothing(optionalText(160)),
  });
}

function checkPrompt(given: Fields, label: string): void {
  // Read before the mentions, because their ranges are held against the length of this text.
  const prompt = rawText(maxMessageLength)(given['prompt'], `${label}.prompt`);
  checkFields(given, label, {
    promptMentions: unlessNothing(
      listOf((mention, at) => checkMention(mention, at, prompt), maxReferenceCount),
    ),
    referenceDisplays: unlessNothing(listOf(checkReferenceDisplay, maxReferenceCount)),
  });
}

function checkMention(value: unknown, label: string, prompt: string): void {
  const mention = assertRecord(value, label);
  requiredOpaqueId(mention['referenceId'], `${label}.referenceId`);
  const start = nonNegativeInteger(mention['start'], `${label}.start`);
  const end = nonNegativeInteger(mention['end'], `${label}.end`);
  // The end may equal the length of the prompt: with 5 characters, 0 to 5 passes, while 5 to 5 is
  // empty and 3 to 6 reaches too far. Both numbers count UTF-16 units, as length does.
  if (start >= end || end > prompt.length) {
    throw contractError(label, 'must identify a non-empty prompt range');
  }
}

function checkReferenceDisplay(value: unknown, label: string): void {
  // Path, mime and size may be left out, whatever the kind; no rule ties them to it.
  checkFields(value, label, {
    id: requiredOpaqueId,
    kind: choice(['workspace-file', 'workspace-directory', 'attachment']),
    displayName: text(512),
    relativePath: unlessMissing(text(agentContractLimits.maxPathLength)),
    mime: unlessMissing(text(160)),
    size: unlessMissing(nonNegativeInteger),
  });
}

/** Each waiting command once, and nothing else. */
function checkQueue(value: unknown, label: string, commands: readonly Fields[]): void {
  const ids = listOf(requiredOpaqueId)(value, label);
  if (new Set(ids).size < ids.length) throw contractError(label, 'must not contain duplicate command ids');
  // Built from the status in the command records, so a command that leaves 'queued' must leave the
  // queue in the same change.
  const queued = new Set(
    commands.filter(({ status }) => status === 'queued').map(({ commandId }) => commandId),
  );
  // With a queued and b dispatching, the queue ['a'] passes and ['b'] throws, as does an id that
  // no command has.
  if (!ids.every((id) => queued.has(id))) throw contractError(label, 'must reference queued command records');
}

/**
 * Serves approvals and questions alike and returns the checked record, from which checkControl
 * goes on to read the questions.
 */
function checkBlocker(value: unknown, label: string, form: Form): Fields {
  const blocker = checkFields(value, label, {
    requestId: requiredOpaqueId,
    turnId: nullableOpaqueId,
    itemId: nullableOpaqueId,
    runtimeId: assertRuntimeId,
  });
  const { event, questions } = blocker;
  // Even null counts as a body here; a view must lack both fields.
  if (form === 'view' && (event !== undefined || questions !== undefined)) {
    throw contractError(label, 'must not expose native blocker bodies');
  }
  // Reached with an event in the full state only, since a view with one has thrown above.
  if (event !== undefined) assertAgentEventEnvelope(event);
  return blocker;
}

function checkSubmission(value: unknown, at: string, label: string, form: Form): void {
  const submission = checkFields(value, at, {
    commandId: requiredOpaqueId,
    operationId: requiredOpaqueId,
    adapterGeneration: nonNegativeInteger,
  });
  if (form === 'state') {
    // The lists are only tested for being lists; their mentions are not held against the prompt,
    // as those of a start intent are.
    checkFields(submission, at, {
      prompt: rawText(maxMessageLength),
      promptMentions: assertArray,
      referenceDisplays: assertArray,
    });
  } else if (
    ['prompt', 'promptMentions', 'referenceDisplays'].some((name) => submission[name] !== undefined)
  ) {
    // Reached in a view when one of the three fields is there, be it an empty text or an empty
    // list.
    throw contractError(label, 'must not expose pending input bodies');
  }
}
