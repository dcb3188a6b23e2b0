/*
 * Holds at most one lease, taken with the first route and checked again for each later one.
 * Another model of the same connection is fine, another connection is refused, and after disposal
 * nothing can be borrowed.
 */
import { connectionError } from '#shared/agents/models/connection-error.ts';
import type {
  ModelConnectionConfiguration,
  ModelConnectionPort,
  ModelLease,
} from '#shared/agents/models/model-lease.ts';
import { parseModelRoute } from '#shared/agents/models/model-route.ts';
import { explainModelFailure } from './model-failure.ts';

/** Borrows a model connection for one conversation, which stays with it until it ends. */
export function createModelBinding(connections: ModelConnectionPort) {
  let lease: ModelLease | null = null;
  let isDisposed = false;

  async function lend(route: string): Promise<ModelConnectionConfiguration> {
    const { connectionId, modelId } = parseModelRoute(route);
    if (isDisposed) throw connectionError('LEASE_REVOKED');
    if (!lease) {
      const acquired = await connections.acquire(route);
      // Disposal may have come while the lease was being acquired. It found nothing to release
      // then, so the late lease is given back here.
      if (isDisposed) await connections.release(acquired.leaseId);
      if (isDisposed) throw connectionError('LEASE_REVOKED');
      lease = acquired;
      return acquired.configuration;
    }
    const { leaseId, configuration } = lease;
    if (connectionId !== configuration.connectionId) throw connectionError('NEW_SESSION_REQUIRED');
    if (!configuration.models.some(({ id }) => id === modelId)) throw connectionError('MODEL_UNAVAILABLE');
    // The lease was granted earlier, so the connections are asked whether it still holds for this
    // route.
    await connections.validate(leaseId, route);
    return configuration;
  }

  async function dispose(): Promise<void> {
    // The lease is cleared before the wait, so a second disposal releases nothing twice.
    const held = lease;
    isDisposed = true;
    lease = null;
    if (held) await connections.release(held.leaseId);
  }

  return Object.freeze({
    /** Completes when the conversation may use this model now. */
    borrow: (route: string) =>
      lend(route).catch((error: unknown) => {
        throw explainModelFailure(error);
      }),
    dispose,
    configuration: () => lease?.configuration ?? null,
  });
}
