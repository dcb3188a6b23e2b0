import type { AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import type { AgentRoute } from '../../preferences/agent-preferences.ts';
import { agentRoutes } from '../../preferences/preferences.ts';

/*
 * With which model, effort and mode the next prompt runs. What is missing stays as it was.
 */

/** A new conversation begins as the last one with the agent was. */
export function recallChoices(runtimeId: string): AgentRoute {
  return agentRoutes.get()[runtimeId] ?? {};
}

export function changeChoices(runtimeId: string, chosen: AgentRoute, next: AgentRoute): AgentRoute {
  // Another model thinks in other ways.
  const { effort: _, ...others } = chosen;
  const changed = next.model === undefined ? { ...chosen, ...next } : { ...others, ...next };
  agentRoutes.set({ [runtimeId]: changed });
  return changed;
}

/** An agent may have lost the model that it worked with last. */
export function offeredChoices(chosen: AgentRoute, snapshot: AgentSessionSnapshot | null): AgentRoute {
  const { models = [], modes = [], session } = snapshot ?? {};
  const { model, effort, mode } = chosen;
  const known = models.find((each) => each.model === (model ?? session?.selectedModel));
  return {
    ...(model !== undefined && known?.model === model && { model }),
    ...(effort !== undefined && known?.variants?.includes(effort) && { effort }),
    ...(mode !== undefined && modes.some(({ id }) => id === mode) && { mode }),
  };
}
