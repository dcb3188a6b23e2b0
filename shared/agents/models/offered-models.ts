import type { AgentModel } from '../contract/runtime.ts';
import { findObstacle, type ModelConnectionSnapshot } from './model-connections.ts';
import { modelRoute } from './model-route.ts';

/** The models with which an agent can work. Where the user has named no default, the first of them is it. */
export function offeredModels({ connections }: ModelConnectionSnapshot): readonly AgentModel[] {
  const usable = connections.flatMap((connection) =>
    connection.models
      .filter((model) => findObstacle(connection, model) === null)
      .map((model) => ({ connection, model })),
  );
  const preferred =
    usable.find(({ connection, model }) => connection.defaultModelId === model.id) ?? usable[0];
  return usable.map((each) => ({
    model: modelRoute(each.connection.id, each.model.id),
    connectionId: each.connection.id,
    sourceKind: each.connection.sourceKind,
    displayName: each.model.name,
    description: '',
    provider: each.connection.name,
    isDefault: each === preferred,
    variants: [],
    defaultVariant: null,
  }));
}
