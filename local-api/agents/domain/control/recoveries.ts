import type { AgentEvent, AgentEventEnvelope } from '#shared/agents/contract/agent-event.ts';
import type { AgentRecovery, AgentSessionControl } from '#shared/agents/contract/session-control.ts';

/*
 * What an agent is trying again: its whole connection, or one request of a turn. A request that is tried again does not
 * part the conversation from its agent, and is over when its turn is.
 */

const MAX_RECOVERIES = 64;
const MAX_MESSAGE = 1_000;

/** The list behind one more event; the same list when nothing has changed. */
export function reduceAgentRecoveries(
  previous: readonly AgentRecovery[],
  event: AgentEvent,
  control: AgentSessionControl,
): readonly AgentRecovery[] {
  switch (event.type) {
    case 'session.closed':
    case 'session.started':
    case 'session.resumed':
      return [];
    case 'turn.completed':
    case 'turn.failed':
    case 'turn.interrupted':
      return previous.filter(({ scope, turnId }) => scope === 'transport' || turnId !== event.turnId);
    case 'provider.connection.updated':
      return reduceConnection(previous, event, control);
    default:
      return previous;
  }
}

function reduceConnection(
  previous: readonly AgentRecovery[],
  event: AgentEventEnvelope<'provider.connection.updated'>,
  control: AgentSessionControl,
): readonly AgentRecovery[] {
  const { state, message = '', recoveryId } = event.payload;
  const { adapterGeneration, runGeneration, terminalTurns, execution } = control;
  const scope = event.payload.scope === 'transport' ? 'transport' : 'upstream-request';
  const turnId = scope === 'transport' ? null : (event.turnId ?? execution.activeTurnId);
  // A late word on a turn that has ended opens nothing again.
  if (scope === 'upstream-request' && (!turnId || terminalTurns.includes(turnId))) return previous;

  const requestId = event.payload.requestId ?? null;
  const parts = [scope, adapterGeneration, turnId ?? 'connection', requestId ?? 'request'];
  const id = recoveryId ?? parts.join(':');
  const others = previous.filter((each) => each.id !== id);
  if (state === 'connected') return others;
  const recovery: AgentRecovery = {
    id,
    scope,
    state,
    turnId,
    requestId,
    adapterGeneration,
    runGeneration,
    message: message.slice(0, MAX_MESSAGE),
    ...attemptsOf(event),
  };
  return [...others, recovery].slice(-MAX_RECOVERIES);
}

export function attemptsOf({ payload }: AgentEventEnvelope<'provider.connection.updated'>): {
  readonly attempt: number | null;
  readonly maxAttempts: number | null;
} {
  const { attempt, maxAttempts, maxRetries } = payload;
  return { attempt: attempt ?? null, maxAttempts: maxAttempts ?? maxRetries ?? null };
}

/** What to tell people now. */
export function activeAgentRecovery(control: AgentSessionControl): AgentRecovery | null {
  const { activeTurnId, uncertainTurnId } = control.execution;
  const turns = [activeTurnId, uncertainTurnId].filter((turnId) => turnId !== null);
  const active = control.recoveries.findLast(
    ({ scope, turnId, adapterGeneration }) =>
      adapterGeneration === control.adapterGeneration &&
      (scope === 'transport' || (turnId !== null && turns.includes(turnId))),
  );
  return active ?? null;
}
