import type { AgentModel } from '#shared/agents/contract/runtime.ts';
import type { AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import { BUILT_IN_AGENT } from '#shared/agents/models/model-lease.ts';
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

/** The connection of the user's that serves a model. */
export function connectionOf(models: readonly AgentModel[], model: string | null): string | undefined {
  return models.find((each) => each.model === model)?.connectionId;
}

/** A conversation keeps its connection, and the models that this had when it began. All others are those of today. */
export function withTodaysModels(
  snapshot: AgentSessionSnapshot,
  today: readonly AgentModel[] | null,
): AgentSessionSnapshot {
  if (!today || snapshot.runtime.id !== BUILT_IN_AGENT) return snapshot;
  const own = connectionOf(snapshot.models, snapshot.session.selectedModel);
  const isOwn = ({ connectionId }: AgentModel) => connectionId === own;
  const models = [...snapshot.models.filter(isOwn), ...today.filter((model) => !isOwn(model))];
  return { ...snapshot, models };
}
