/*
 * Sorts event types and activity statuses by lookup alone: how an event ends its turn, and whether
 * an activity is still under way.
 */
import type { AgentEvent } from '#shared/agents/contract/agent-event.ts';
import type { AgentTurnTerminalState } from '#shared/agents/contract/constants.ts';
import type { AgentActivityStatus } from '#shared/agents/contract/display.ts';

/**
 * A status that is not listed counts as final, and the end of a turn then leaves it alone.
 */
const LIVE_AGENT_ACTIVITY_STATUSES: readonly AgentActivityStatus[] = [
  'queued',
  'running',
  'pending',
  'in-progress',
  'waiting-for-user',
];

/** How the event ends its turn; null for one that doesn't. */
export function agentTurnTerminalState({ type }: Pick<AgentEvent, 'type'>): AgentTurnTerminalState | null {
  if (type === 'turn.completed') return 'completed';
  if (type === 'turn.failed') return 'failed';
  return type === 'turn.interrupted' ? 'interrupted' : null;
}

export function isLiveAgentActivityStatus(status: AgentActivityStatus): boolean {
  return LIVE_AGENT_ACTIVITY_STATUSES.includes(status);
}
