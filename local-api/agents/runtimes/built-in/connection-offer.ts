/*
 * Turns the user's connections into the offer of an agent, leaving out models with an obstacle.
 * Models keep the order of their connections, at most one is the default, and without usable
 * models the list is empty.
 */
import type { AgentOffer } from '#shared/agents/contract/runtime.ts';
import { findObstacle, type ModelConnectionSnapshot } from '#shared/agents/models/model-connections.ts';
import { modelRoute } from '#shared/agents/models/model-route.ts';
import { PI_CAPABILITIES } from '../../protocols/pi-rpc/pi-rpc-adapter.ts';

/** The models with which an agent can work. Where the user has named no default, the first of them is it. */
export function connectionOffer({ connections }: ModelConnectionSnapshot): AgentOffer {
  const usable = connections.flatMap((connection) =>
    connection.models
      .filter((model) => findObstacle(connection, model) === null)
      .map((model) => ({ connection, model })),
  );
  // With usable models a1, a2 and b1, where a2 and b1 are the defaults of their connections, a2 is
  // taken as the first match. Had a2 an obstacle, it would be b1.
  const preferred =
    usable.find(({ connection, model }) => connection.defaultModelId === model.id) ?? usable[0];
  const seesPictures = usable.some(({ model }) => model.capabilities.images === 'supported');
  return {
    models: usable.map((each) => ({
      model: modelRoute(each.connection.id, each.model.id),
      connectionId: each.connection.id,
      sourceKind: each.connection.sourceKind,
      displayName: each.model.name,
      description: '',
      provider: each.connection.name,
      isDefault: each === preferred,
      variants: [],
      defaultVariant: null,
    })),
    modes: [],
    commands: [],
    capabilities: { ...PI_CAPABILITIES, ...(!seesPictures && { maxPictureBytes: 0 }) },
  };
}
