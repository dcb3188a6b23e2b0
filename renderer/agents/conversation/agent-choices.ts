import type { AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import type { AgentRoute } from '../../preferences/agent-preferences.ts';
import { agentRoutes } from '../../preferences/preferences.ts';

/** With which model, effort and mode the next prompt runs. What is missing stays as it was. */
export function createAgentChoices() {
  let chosen: AgentRoute = {};

  return Object.freeze({
    /** A new conversation begins as the last one with the agent was. */
    recall(runtimeId: string): void {
      chosen = agentRoutes.get()[runtimeId] ?? {};
    },
    get: () => chosen,
    choose(runtimeId: string, next: AgentRoute): void {
      // Another model thinks in other ways.
      const { effort: _, ...others } = chosen;
      chosen = next.model === undefined ? { ...chosen, ...next } : { ...others, ...next };
      agentRoutes.set({ [runtimeId]: chosen });
    },
    /** It is what was chosen, or the agent has changed it by itself. */
    forgetMode(): void {
      const { mode: _, ...others } = chosen;
      chosen = others;
    },
    /** An agent may have lost the model that it worked with last. */
    offeredBy(snapshot: AgentSessionSnapshot | null): AgentRoute {
      const { models = [], modes = [], session } = snapshot ?? {};
      const { model, effort, mode } = chosen;
      const known = models.find((each) => each.model === (model ?? session?.selectedModel));
      return {
        ...(model !== undefined && known?.model === model && { model }),
        ...(effort !== undefined && known?.variants?.includes(effort) && { effort }),
        ...(mode !== undefined && modes.some(({ id }) => id === mode) && { mode }),
      };
    },
  });
}
