/*
 * Works out what one agent event changes in the control state and returns it as a partial state,
 * leaving the given state untouched. `acceptEvent` joins two answers to the same event: the new
 * list of recoveries, and the change that `changeOf` picks by event type. The end of a turn also
 * clears the requests that waited on it, and a closed session settles what is still open.
 * `endTurn` writes the list of ended turns and `startTurn` reads it, so a start that comes late
 * opens nothing again.
 */
import type { AgentEvent, AgentEventEnvelope } from '#shared/agents/contract/agent-event.ts';
import type { AgentControlBlocker, AgentSessionControl } from '#shared/agents/contract/session-control.ts';
import { settleOutstandingCommands, transitionCommand, type ControlChange } from './command-ledger.ts';
import { activeExecution, boundedReason, endedExecution, uncertainExecution } from './execution.ts';
import { attemptsOf, reduceAgentRecoveries } from './recoveries.ts';
import { agentTurnTerminalState } from '../transcript/turn-lifecycle.ts';

const MAX_TERMINAL_TURNS = 128;
/**
 * A connection is replaced as a whole, so each form of it must name these fields.
 */
const NO_RECOVERY = { recoveryState: null, attempt: null, maxAttempts: null };

/** What an event changes in the state. It always counts as a change, so that revisions order all events. */
export function acceptEvent(control: AgentSessionControl, event: AgentEvent): ControlChange {
  return {
    recoveries: reduceAgentRecoveries(control.recoveries, event, control),
    ...changeOf(control, event),
  };
}

function changeOf(control: AgentSessionControl, event: AgentEvent): ControlChange {
  switch (event.type) {
    case 'session.started':
    case 'session.resumed':
      return { connection: { status: 'connected', reason: null, ...NO_RECOVERY } };
    case 'session.closed':
      return closeSession(control);
    case 'turn.started':
      return startTurn(control, event);
    case 'turn.completed':
    case 'turn.failed':
    case 'turn.interrupted':
      return endTurn(control, event);
    case 'approval.requested':
      return block(control, event, 'approvals', {});
    case 'question.requested':
      return block(control, event, 'questions', { questions: event.payload.questions });
    case 'approval.resolved':
      return unblock(control, 'approvals', event.payload.requestId);
    case 'question.resolved':
      return unblock(control, 'questions', event.payload.requestId);
    case 'provider.connection.updated':
      return event.payload.scope === 'transport' ? { connection: connectionOf(event) } : {};
    default:
      return {};
  }
}

function closeSession(control: AgentSessionControl): ControlChange {
  const { status, activeTurnId, uncertainTurnId, nativeOutcome } = control.execution;
  // A turn that was running, starting or already uncertain has no known end, so closing makes it
  // `outcome-unknown` and keeps the id if there is one. With nothing open, the last native outcome
  // is carried over.
  const isOpen = activeTurnId !== null || status === 'starting' || status === 'outcome-unknown';
  return {
    ...settleOutstandingCommands(control, 'session-closed'),
    connection: { status: 'disconnected', reason: 'session-closed', ...NO_RECOVERY },
    execution: isOpen
      ? uncertainExecution(control.execution, activeTurnId ?? uncertainTurnId)
      : endedExecution(nativeOutcome),
    interaction: { approvals: [], questions: [] },
    pendingSubmission: null,
  };
}

function startTurn(control: AgentSessionControl, event: AgentEventEnvelope<'turn.started'>): ControlChange {
  const { turnId, payload } = event;
  if (!turnId) return {};
  const isRestored = payload.restored === true;
  // The agent's start confirms a prompt even when the answer to it was lost.
  const receipt =
    !isRestored && payload.submissionId
      ? transitionCommand(control, {
          type: 'command.accepted',
          commandId: payload.submissionId,
          turnId,
          userMessageId: payload.userMessageId ?? null,
        })
      : null;
  // An ended turn is not started again, but its receipt still counts. Spreading a null receipt
  // gives an empty change.
  if (control.terminalTurns.includes(turnId)) return { ...receipt };

  const { status, activeTurnId, uncertainTurnId, startedAtMs } = control.execution;
  // `Date.parse` gives NaN for a date it can't read, which becomes null here.
  const emittedAtMs = Date.parse(event.emittedAt) || null;
  // A repeated start of the active turn is no new run: with run 3 active on `t1`, another start of
  // `t1` leaves 3, while a start of `t2` makes 4.
  const isKnown = turnId === activeTurnId || (isRestored && turnId === uncertainTurnId);
  // A restored start shows that the turn began but not that it still runs, so it stays uncertain.
  // A live start keeps the time noted when its submission was prepared: prepared at 1000 and
  // emitted at 1500 gives 1000.
  return {
    ...receipt,
    runGeneration: control.runGeneration + (isKnown ? 0 : 1),
    execution: isRestored
      ? { ...uncertainExecution(control.execution, turnId), startedAtMs: emittedAtMs }
      : activeExecution(turnId, (status === 'starting' ? startedAtMs : null) ?? emittedAtMs),
    pendingSubmission: null,
  };
}

function endTurn(control: AgentSessionControl, event: AgentEvent): ControlChange {
  const { turnId } = event;
  if (!turnId) return {};
  const { interaction, terminalTurns, execution } = control;
  // A blocker without a turn id stays, since null differs from every turn id.
  const isOther = (blocker: AgentControlBlocker) => blocker.turnId !== turnId;
  // The end of some other turn is remembered, but leaves the execution and the pending submission
  // alone.
  const isRunning = turnId === execution.activeTurnId || turnId === execution.uncertainTurnId;
  // With 128 ids listed, a new one pushes out the oldest; an id already there keeps its place.
  return {
    terminalTurns: terminalTurns.includes(turnId)
      ? terminalTurns
      : [...terminalTurns, turnId].slice(-MAX_TERMINAL_TURNS),
    interaction: {
      approvals: interaction.approvals.filter(isOther),
      questions: interaction.questions.filter(isOther),
    },
    ...(isRunning && { execution: endedExecution(agentTurnTerminalState(event)), pendingSubmission: null }),
  };
}

type BlockerList = keyof AgentSessionControl['interaction'];

function block(
  { interaction }: AgentSessionControl,
  event: AgentEventEnvelope<'approval.requested' | 'question.requested'>,
  list: BlockerList,
  details: object,
): ControlChange {
  const { requestId } = event.payload;
  // A request that comes twice is listed once, and the first one stays.
  if (interaction[list].some((blocker) => blocker.requestId === requestId)) return {};
  const blocker = {
    requestId,
    turnId: event.turnId ?? null,
    itemId: event.itemId ?? null,
    runtimeId: event.runtimeId ?? event.provider,
    event,
    ...details,
  };
  return { interaction: { ...interaction, [list]: [...interaction[list], blocker] } };
}

function unblock({ interaction }: AgentSessionControl, list: BlockerList, requestId: string): ControlChange {
  const rest = interaction[list].filter((blocker) => blocker.requestId !== requestId);
  return { interaction: { ...interaction, [list]: rest } };
}

function connectionOf(
  event: AgentEventEnvelope<'provider.connection.updated'>,
): AgentSessionControl['connection'] {
  const { state, message } = event.payload;
  const reason = boundedReason(message);
  return state === 'connected'
    ? { status: 'connected', reason, ...NO_RECOVERY }
    : { status: 'recovering', reason, recoveryState: state, ...attemptsOf(event) };
}
