/*
 * Turns a snapshot of the user's model connections into the models and providers on offer.
 * connectionModels drops what an agent cannot work with and settles on one default.
 * connectionProviders then counts what is left of each connection, so it needs the list made from
 * the same snapshot.
 */
import type { AgentInferenceProvider, AgentModel } from '#shared/agents/contract/runtime.ts';
import type { ModelConnection, ModelConnectionSnapshot } from '#shared/agents/models/model-connections.ts';
import { modelRoute } from '#shared/agents/models/model-route.ts';

/** The models with which an agent can work. Where the user has named no default, the first of them is it. */
export function connectionModels({ connections, catalogs }: ModelConnectionSnapshot): readonly AgentModel[] {
  const models = connections.flatMap((connection) =>
    usableModels(connection, catalogs).map((model): AgentModel => {
      // Made from both ids, because two connections may offer a model of the same id.
      const route = modelRoute(connection.id, model.id);
      return {
        id: route,
        model: route,
        modelId: model.id,
        providerId: connection.id,
        connectionId: connection.id,
        displayName: model.name,
        description: connection.name,
        isDefault: connection.defaultModelId === model.id,
        contextWindow: model.contextWindow,
        modelCapabilities: model.capabilities,
        variants: [],
        defaultVariant: null,
      };
    }),
  );
  // Each connection can name a default, so several models may carry the flag at this point. The
  // first wins and the others lose it. Without models, nothing is preferred and the result is
  // empty.
  const preferred = models.find(({ isDefault }) => isDefault) ?? models[0];
  return models.map((model) => ({ ...model, isDefault: model === preferred }));
}

function usableModels(
  { id, driver, serverToolsDisabled }: ModelConnection,
  catalogs: ModelConnectionSnapshot['catalogs'],
) {
  if (driver === 'unsloth' && !serverToolsDisabled) return []; // its server may run tools of its own, unasked
  // A connection that has no catalog counts as one without models.
  const { models = [] } = catalogs.find(({ connectionId }) => connectionId === id) ?? {};
  return models.filter(
    ({ available, contextWindow, capabilities: { text, tools } }) =>
      available && contextWindow !== null && text === 'supported' && tools === 'supported',
  );
}

/**
 * A connection with no usable model stays in the list, with a count of 0.
 */
export function connectionProviders(
  { connections }: ModelConnectionSnapshot,
  models: readonly AgentModel[],
): readonly AgentInferenceProvider[] {
  return connections.map(({ id, name }) => ({
    id,
    displayName: name,
    source: 'model-connection',
    modelCount: models.filter(({ providerId }) => providerId === id).length,
  }));
}
