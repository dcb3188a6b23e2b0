/*
 * Keeps the records of sent commands, the queue of waiting starts and the one pending submission
 * in step with each other. `receiveCommand` records a command as queued or dispatching, and
 * `reserveQueuedStart` moves the head of the queue on to dispatching. `prepareSubmission` then
 * makes the start pending, until it is accepted, lost or abandoned, or the agent's own start event
 * confirms it. `transitionCommand` moves a single command and checks that the move is allowed,
 * while `settleOutstandingCommands` ends whatever is open at once. Null leaves the state and its
 * revision alone; an empty change still makes a revision.
 */
import type { AgentCommandDeliveryStatus } from '#shared/agents/contract/constants.ts';
import type { AgentCommandRecord, AgentSessionControl } from '#shared/agents/contract/session-control.ts';
import type {
  AgentCommandTransition,
  AgentControlInput,
  AgentReceivedCommand,
  AgentSubmissionIdentity,
} from './control-input.ts';
import { boundedReason, endedExecution, IDLE_EXECUTION, uncertainExecution } from './execution.ts';

/*
 * What the user has sent to the agent, and how far each of it has come. Nothing is sent twice: a command that comes again
 * is known by its id, and one whose answer was lost stays "outcome-unknown".
 *
 * Each function returns what changes in the state, or null.
 */

export type ControlChange = Partial<AgentSessionControl>;

const MAX_COMMANDS = 128;
/**
 * `outcome-unknown` is left out on purpose of the rules below: such a command keeps its intent and
 * its place in the list, because a late receipt may still settle it.
 */
const SETTLED: readonly AgentCommandDeliveryStatus[] = ['accepted', 'rejected', 'cancelled'];

export function receiveCommand(
  control: AgentSessionControl,
  command: AgentReceivedCommand,
): ControlChange | null {
  const { commandId } = command;
  if (!commandId || findCommand(control, commandId)) return null;
  const commands = makeRoom(control.commands);
  // `makeRoom` has already dropped one settled record if there was one, so this is reached when
  // all 128 are unsettled.
  if (commands.length >= MAX_COMMANDS) {
    throw new Error('Agent command capacity is full; unresolved deliveries must be settled first.');
  }
  const record = createRecord(command);
  // The queue holds ids in order of arrival, and an id joins it together with the status `queued`;
  // the two must not part.
  return {
    commands: [...commands, record],
    queue: record.status === 'queued' ? [...control.queue, commandId] : control.queue,
  };
}

function createRecord(command: AgentReceivedCommand): AgentCommandRecord {
  // Any status other than `queued` starts as `dispatching`, so a record can't come in already
  // settled.
  const isQueued = command.status === 'queued';
  return {
    commandId: command.commandId,
    kind: command.kind,
    targetTurnId: command.targetTurnId ?? null,
    requestId: command.requestId ?? null,
    operationId: command.operationId ?? null,
    userMessageId: command.userMessageId ?? null,
    status: isQueued ? 'queued' : 'dispatching',
    wasQueued: isQueued || command.wasQueued === true,
    ...(command.intent && { intent: command.intent }),
    error: null,
  };
}

/** Only what is settled may be forgotten. */
function makeRoom(commands: readonly AgentCommandRecord[]): readonly AgentCommandRecord[] {
  if (commands.length < MAX_COMMANDS) return commands;
  // Records stand in order of arrival, so the first settled one is the oldest. With `dispatching,
  // accepted, accepted` at the front, the second record goes.
  const oldest = commands.findIndex(({ status }) => SETTLED.includes(status));
  return oldest >= 0 ? commands.toSpliced(oldest, 1) : commands;
}

export function transitionCommand(
  control: AgentSessionControl,
  transition: AgentCommandTransition,
): ControlChange | null {
  const record = findCommand(control, transition.commandId);
  // An answer that names another operation belongs to another attempt. Where either side has no
  // operation id, the command id alone decides.
  if (
    !record ||
    (transition.operationId && record.operationId && transition.operationId !== record.operationId)
  ) {
    return null;
  }
  // The tail of the type is the status itself: `command.accepted` gives `accepted`.
  const status = transition.type.slice('command.'.length) as AgentCommandDeliveryStatus;
  const isOpen = record.status === 'queued' || record.status === 'dispatching';
  // The one way out of `outcome-unknown`: a start whose answer was lost is accepted once a turn id
  // proves that it ran. `startTurn` brings such a receipt.
  const isLateReceipt =
    record.kind === 'start' &&
    record.status === 'outcome-unknown' &&
    status === 'accepted' &&
    Boolean(transition.turnId);
  if (!isOpen && !isLateReceipt) return null;

  // The intent is taken out and put back only while the command is unsettled, so a settled record
  // no longer holds it.
  const { intent, ...rest } = record;
  const moved: AgentCommandRecord = {
    ...rest,
    ...(intent && !SETTLED.includes(status) && { intent }),
    status,
    operationId: transition.operationId ?? record.operationId,
    targetTurnId: transition.turnId ?? record.targetTurnId,
    userMessageId: transition.userMessageId ?? record.userMessageId,
    error: boundedReason(transition.error),
  };
  // A refused start takes the conversation back from `starting` to idle, but only if it is the
  // pending submission. A turn that is already active is not touched.
  const isRefused = status === 'rejected' || status === 'cancelled';
  const submission = {
    commandId: record.commandId,
    operationId: transition.operationId ?? record.operationId ?? '',
    adapterGeneration: control.adapterGeneration,
  };
  return {
    commands: control.commands.map((each) => (each === record ? moved : each)),
    queue: control.queue.filter((id) => id !== record.commandId),
    ...(isRefused && isStarting(control) && isPending(control, submission) && dropPending(control)),
  };
}

/** Takes the first of the queue for delivery, if it can be delivered now. */
export function reserveQueuedStart(
  control: AgentSessionControl,
  identity: AgentSubmissionIdentity,
): ControlChange | null {
  const { connection, queue, execution, commands, pendingSubmission } = control;
  const record = findCommand(control, identity.commandId);
  // A queued start goes out only from the head of the queue, to the current adapter, with no turn
  // active, starting or uncertain. An interrupt still on its way also holds it back.
  const isFree =
    identity.adapterGeneration === control.adapterGeneration &&
    connection.status === 'connected' &&
    queue[0] === identity.commandId &&
    pendingSubmission === null &&
    !execution.activeTurnId &&
    !execution.uncertainTurnId &&
    execution.status !== 'starting' &&
    execution.status !== 'outcome-unknown' &&
    !commands.some(({ kind, status }) => kind === 'interrupt' && status === 'dispatching');
  if (!isFree || record?.kind !== 'start' || record.status !== 'queued') return null;
  // A record without an operation id never matches, so a queued start has to be received with the
  // id it will be sent under.
  if (record.operationId !== identity.operationId) return null;
  const reserved: AgentCommandRecord = { ...record, status: 'dispatching', error: null };
  return {
    commands: commands.map((each) => (each === record ? reserved : each)),
    queue: queue.slice(1),
  };
}

export function prepareSubmission(
  control: AgentSessionControl,
  { submission, startedAtMs = null }: Extract<AgentControlInput, { type: 'submission.prepared' }>,
): ControlChange | null {
  if (!isDispatching(control, submission) || submission.adapterGeneration !== control.adapterGeneration)
    return null;
  // While a turn is active, the submission is noted beside it; setting `starting` here would wipe
  // out the running turn.
  if (control.execution.activeTurnId) return { pendingSubmission: submission };
  return {
    pendingSubmission: submission,
    execution: { ...IDLE_EXECUTION, status: 'starting', startedAtMs, certainty: 'unknown' },
  };
}

export function acceptSubmission(
  control: AgentSessionControl,
  input: Extract<AgentControlInput, { type: 'submission.accepted' }>,
): ControlChange | null {
  if (input.adapterGeneration !== control.adapterGeneration) return null;
  const record = findCommand(control, input.commandId);
  // The turn's start event may have accepted the command before this answer comes. The same
  // operation and turn then count as a repeat, not as a failure.
  const isRepeated =
    record?.status === 'accepted' &&
    record.operationId === input.operationId &&
    record.targetTurnId === input.turnId;
  if (isRepeated) return {};
  if (!isDispatching(control, input)) return null;
  const change = transitionCommand(control, { ...input, type: 'command.accepted' });
  if (!change || !isPending(control, input)) return change;
  // The execution stays `starting` until the turn's start event arrives.
  if (!input.terminalOutcome) return { ...change, pendingSubmission: null };
  // The turn is already over, so its run is counted here and goes straight to `ended`: run 4
  // becomes 5.
  return {
    ...change,
    pendingSubmission: null,
    runGeneration: control.runGeneration + 1,
    execution: endedExecution(input.terminalOutcome),
  };
}

export function loseSubmission(
  control: AgentSessionControl,
  input: Extract<AgentControlInput, { type: 'submission.outcome-unknown' }>,
): ControlChange | null {
  if (!isPending(control, input) || !isDispatching(control, input)) return null;
  // No turn id is known yet, so the execution is uncertain without one.
  return {
    ...transitionCommand(control, { ...input, type: 'command.outcome-unknown' }),
    pendingSubmission: null,
    execution: uncertainExecution(control.execution, null),
  };
}

export function abandonSubmission(
  control: AgentSessionControl,
  identity: AgentSubmissionIdentity,
): ControlChange | null {
  return isPending(control, identity) ? dropPending(control) : null;
}

/** The agent can no longer say what became of anything. */
export function settleOutstandingCommands(control: AgentSessionControl, reason: string): ControlChange {
  const error = boundedReason(reason);
  // A dispatching command may have reached the agent, so its end is unknown; a queued one never
  // left, so it can be cancelled.
  const outcomes: Partial<Record<AgentCommandDeliveryStatus, AgentCommandDeliveryStatus>> = {
    dispatching: 'outcome-unknown',
    queued: 'cancelled',
  };
  return {
    queue: [],
    commands: control.commands.map((command) => {
      const status = outcomes[command.status];
      return status ? { ...command, status, error } : command;
    }),
  };
}

function findCommand(control: AgentSessionControl, commandId: string): AgentCommandRecord | undefined {
  return control.commands.find((command) => command.commandId === commandId);
}

function dropPending(control: AgentSessionControl): ControlChange {
  // Only a start in progress falls back to idle; any other execution stays as it is.
  return { pendingSubmission: null, ...(isStarting(control) && { execution: IDLE_EXECUTION }) };
}

function isStarting({ execution }: AgentSessionControl): boolean {
  return !execution.activeTurnId && execution.status === 'starting';
}

function isDispatching(
  control: AgentSessionControl,
  { commandId, operationId }: AgentSubmissionIdentity,
): boolean {
  const record = findCommand(control, commandId);
  return record?.kind === 'start' && record.status === 'dispatching' && record.operationId === operationId;
}

function isPending({ pendingSubmission }: AgentSessionControl, identity: AgentSubmissionIdentity): boolean {
  // All three must match, so an answer meant for an earlier adapter or attempt can't close the
  // present submission. With nothing pending, the first comparison fails.
  return (
    pendingSubmission?.commandId === identity.commandId &&
    pendingSubmission.operationId === identity.operationId &&
    pendingSubmission.adapterGeneration === identity.adapterGeneration
  );
}
