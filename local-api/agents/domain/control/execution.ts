import { agentContractLimits, type AgentTurnTerminalState } from '#shared/agents/contract/constants.ts';
import type { AgentExecution } from '#shared/agents/contract/session-control.ts';

/* The forms that the running of a turn can take. */

export const IDLE_EXECUTION: AgentExecution = Object.freeze({
  status: 'idle',
  activeTurnId: null,
  uncertainTurnId: null,
  startedAtMs: null,
  nativeOutcome: null,
  certainty: 'confirmed',
});

export function activeExecution(turnId: string, startedAtMs: number | null): AgentExecution {
  return { ...IDLE_EXECUTION, status: 'active', activeTurnId: turnId, startedAtMs };
}

export function endedExecution(nativeOutcome: AgentTurnTerminalState | null): AgentExecution {
  return { ...IDLE_EXECUTION, status: 'ended', nativeOutcome };
}

/** Nobody knows what became of the turn, or whether one began. */
export function uncertainExecution(previous: AgentExecution, turnId: string | null): AgentExecution {
  const { startedAtMs } = previous;
  return {
    ...IDLE_EXECUTION,
    status: 'outcome-unknown',
    uncertainTurnId: turnId,
    startedAtMs,
    certainty: 'unknown',
  };
}

/** Null for no text. */
export function boundedReason(value: unknown): string | null {
  return (typeof value === 'string' && value.slice(0, agentContractLimits.maxControlReasonLength)) || null;
}
