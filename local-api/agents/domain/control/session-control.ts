/*
 * Holds the life of one conversation as a value: `createAgentSessionControl` makes the first state
 * and `reduceAgentSessionControl` makes each next one. `applyInput` sends an input to the function
 * that knows its rules, which returns a partial state or null. Agent events and commands are
 * worked out in their own modules; the coming and going of adapters is handled here. Both ways of
 * losing an adapter, and a recovery that is not confirmed, meet in `loseSight`, which settles
 * commands and marks a running turn as uncertain.
 */
import type { AgentSessionMetadata } from '#shared/agents/contract/session-snapshot.ts';
import type { AgentSessionControl } from '#shared/agents/contract/session-control.ts';
import { acceptEvent } from './accept-event.ts';
import {
  abandonSubmission,
  acceptSubmission,
  loseSubmission,
  prepareSubmission,
  receiveCommand,
  reserveQueuedStart,
  settleOutstandingCommands,
  transitionCommand,
  type ControlChange,
} from './command-ledger.ts';
import type { AgentControlInput } from './control-input.ts';
import { boundedReason, IDLE_EXECUTION, uncertainExecution } from './execution.ts';

/*
 * What a conversation is doing, as the process that runs it knows it. Every change is one input and makes the next
 * revision; states never change themselves, and share what stays the same.
 */

type TerminalState = AgentSessionMetadata['terminalState'];

interface ControlStart {
  readonly streamId: string;
  readonly sessionEpoch: string;
  /** As it was stored. */
  readonly terminalState?: TerminalState;
  readonly revision?: number;
}

export function createAgentSessionControl({
  streamId,
  sessionEpoch,
  terminalState = 'idle',
  revision = 0,
}: ControlStart): AgentSessionControl {
  // Generation 0 means that no adapter has been attached yet, and the connection stays
  // `connecting` until one is.
  return {
    schemaVersion: 1,
    streamId,
    revision,
    sessionEpoch,
    adapterGeneration: 0,
    runGeneration: 0,
    connection: { status: 'connecting', reason: null, recoveryState: null, attempt: null, maxAttempts: null },
    execution: restoredExecution(terminalState),
    interaction: { approvals: [], questions: [] },
    commands: [],
    queue: [],
    terminalTurns: [],
    pendingSubmission: null,
    recoveries: [],
  };
}

function restoredExecution(terminalState: TerminalState): AgentSessionControl['execution'] {
  switch (terminalState) {
    // These stored states leave open how the turn ended, and its id is not stored with them, so
    // the execution is uncertain without a turn.
    case 'running':
    case 'provider-exited':
    case 'outcome-unknown':
      return uncertainExecution(IDLE_EXECUTION, null);
    case 'completed':
    case 'failed':
    case 'interrupted':
      // The outcome is kept for display, but the status stays `idle`, so a new start is not held
      // back.
      return { ...IDLE_EXECUTION, nativeOutcome: terminalState };
    case 'idle':
      return IDLE_EXECUTION;
  }
}

/** The next state, or the same one when the input changes nothing. */
export function reduceAgentSessionControl(
  previous: AgentSessionControl,
  input: AgentControlInput,
): AgentSessionControl {
  const change = applyInput(previous, input);
  // Null returns the very same object, so callers can compare by identity. An empty change is
  // truthy and still takes revision 7 to 8.
  return change ? { ...previous, ...change, revision: previous.revision + 1 } : previous;
}

function applyInput(control: AgentSessionControl, input: AgentControlInput): ControlChange | null {
  switch (input.type) {
    case 'adapter.attached':
      return attachAdapter(control);
    case 'adapter.exited':
      return loseAdapter(control, input);
    case 'event.accepted':
      return acceptEvent(control, input.event);
    case 'recovery.unconfirmed':
      // An idle, ended or already uncertain conversation has nothing more to lose sight of, so it
      // gets no new revision.
      return isBusy(control)
        ? loseSight(control, input.reason ?? 'native-state-unconfirmed', control.execution.uncertainTurnId)
        : null;
    case 'history.loaded':
      return {}; // a revision for what the display then says
    case 'command.received':
      return receiveCommand(control, input.command);
    case 'command.dispatching':
    case 'command.accepted':
    case 'command.rejected':
    case 'command.cancelled':
    case 'command.outcome-unknown':
      return transitionCommand(control, input);
    case 'queue.dispatch-reserved':
      return reserveQueuedStart(control, input);
    case 'submission.prepared':
      return prepareSubmission(control, input);
    case 'submission.accepted':
      return acceptSubmission(control, input);
    case 'submission.outcome-unknown':
      return loseSubmission(control, input);
    case 'submission.abandoned':
      return abandonSubmission(control, input);
  }
}

function attachAdapter(control: AgentSessionControl): ControlChange {
  // The first adapter finds generation 0 and leaves commands received before it in place. Each
  // later one settles what the adapter before it left open, and the fields below then overwrite
  // the connection and raise the generation.
  return {
    ...(control.adapterGeneration > 0 && loseSight(control, 'adapter-generation-changed')),
    adapterGeneration: control.adapterGeneration + 1,
    recoveries: [],
    connection: { status: 'connected', reason: null, recoveryState: null, attempt: null, maxAttempts: null },
  };
}

function loseAdapter(
  control: AgentSessionControl,
  { adapterGeneration, reason = 'provider-exited' }: Extract<AgentControlInput, { type: 'adapter.exited' }>,
): ControlChange | null {
  // The exit of adapter 2 may be heard after adapter 3 was attached; acting on it would settle the
  // commands of adapter 3. An exit without a number is taken to mean the current one.
  if (adapterGeneration !== undefined && adapterGeneration !== control.adapterGeneration) return null;
  return {
    ...loseSight(control, reason),
    recoveries: [],
    connection: {
      status: 'exited',
      reason: boundedReason(reason),
      recoveryState: null,
      attempt: null,
      maxAttempts: null,
    },
  };
}

/** Whatever was under way has an unknown end. */
function loseSight(
  control: AgentSessionControl,
  reason: string,
  uncertainTurnId: string | null = null,
): ControlChange {
  const { execution } = control;
  // The active turn's id goes before the one passed in. If nothing was running, the execution
  // keeps its last outcome while the commands are still settled.
  return {
    ...settleOutstandingCommands(control, reason),
    ...(isBusy(control) && {
      execution: uncertainExecution(execution, execution.activeTurnId ?? uncertainTurnId),
    }),
    pendingSubmission: null,
  };
}

function isBusy({ execution }: AgentSessionControl): boolean {
  // An uncertain execution is not busy, so losing sight twice does not overwrite the turn id kept
  // the first time.
  return execution.activeTurnId !== null || execution.status === 'starting';
}
