/*
 * Puts the managed connection behind the user's own ones, so that callers see a single service.
 * Snapshots from the own service pass through join, which adds the managed connection, and changes
 * on either side are told through the same callback. Calls about a model go to the side that has
 * the connection; those about a lease ask the managed side first.
 */
import { findObstacle, type ModelConnectionSnapshot } from '#shared/agents/models/model-connections.ts';
import { parseModelRoute } from '#shared/agents/models/model-route.ts';
import type { CloudAuthService } from '../../../cloud/account/cloud-auth-service.ts';
import type { ModelConnectionService } from '../connection-service.ts';
import { createManagedModels, type ManagedModels } from './managed-models.ts';

type OnChanged = (snapshot: ModelConnectionSnapshot) => void;

/** Whoever is signed in has one connection more. It can be neither changed nor removed. */
export function withManagedModels(
  account: CloudAuthService,
  onChanged: OnChanged,
  createOwn: (onChanged: OnChanged) => ModelConnectionService,
): ModelConnectionService & Pick<ManagedModels, 'retry' | 'dispose'> {
  // Until the own service has given a snapshot, changes on the managed side are counted but not
  // told.
  let latest: ModelConnectionSnapshot | null = null;
  let changes = 0;
  const managed = createManagedModels(account, () => {
    changes += 1;
    if (latest) onChanged(join(latest));
  });
  const own = createOwn((snapshot) => onChanged(join(snapshot)));

  function join(snapshot: ModelConnectionSnapshot): ModelConnectionSnapshot {
    // Answers can overtake each other; an older one must not replace what is already known.
    if (!latest || snapshot.revision >= latest.revision) latest = snapshot;
    const connection = managed.getConnection();
    const connections = [...latest.connections, ...(connection ? [connection] : [])];
    // Neither part goes down, so a change on either side raises the sum: own revision 4 with 2
    // managed changes gives 6, and one more gives 7.
    return { revision: latest.revision + changes, connections };
  }

  async function isOwn(connectionId: string): Promise<boolean> {
    return (await own.read()).connections.some(({ id }) => id === connectionId);
  }

  return Object.freeze({
    ...own,
    async read() {
      void managed.refreshWhenDue(); // tells by itself
      return join(await own.read());
    },
    async catalog(wanted: string | null) {
      // Started at once but awaited only if the user's own connections offer no usable model or
      // the wanted one is not among them. A silent cloud thus holds up nobody who can work without
      // it.
      const answered = managed.refreshWhenDue();
      if (wanted === null || (await isOwn(wanted))) {
        const { connections } = await own.catalog(wanted);
        const hasModel = connections.some((connection) =>
          connection.models.some((model) => findObstacle(connection, model) === null),
        );
        if (!hasModel) await answered;
      } else await answered;
      // Read anew, as the own connections may have changed during the wait.
      return join(await own.read());
    },
    save: async (request: Parameters<typeof own.save>[0]) => join(await own.save(request)),
    remove: async (request: Parameters<typeof own.remove>[0]) => join(await own.remove(request)),
    verify: async (request: Parameters<typeof own.verify>[0]) => join(await own.verify(request)),
    async refresh(request: Parameters<typeof own.refresh>[0]) {
      if (request.id !== managed.getConnection()?.id) return join(await own.refresh(request));
      await managed.refresh();
      return join(await own.read());
    },
    async acquire(request: Parameters<typeof own.acquire>[0]) {
      const { connectionId } = parseModelRoute(request.route);
      // Comes first so that a lease on an own model does not wait for the cloud.
      if (await isOwn(connectionId)) return own.acquire(request);
      await managed.refreshWhenDue();
      const isManaged = managed.getConnection()?.id === connectionId;
      // An id that neither side knows goes to the own service, which decides how to answer.
      return isManaged ? managed.acquire(request) : own.acquire(request);
    },
    validate(leaseId: string, scope: string, route: string) {
      // The managed side throws for what it recognises as its own and returns false for the rest.
      if (!managed.validate(leaseId, scope, route)) own.validate(leaseId, scope, route);
    },
    release(leaseId: string, scope: string) {
      // A lease id does not tell whose it is, so both are asked.
      managed.release(leaseId, scope);
      own.release(leaseId, scope);
    },
    releaseScope(scope: string) {
      managed.releaseScope(scope);
      return own.releaseScope(scope);
    },
    retry: managed.retry,
    dispose: managed.dispose,
  });
}
