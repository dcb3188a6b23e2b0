/*
 * Turns the signed-in account into a model connection and lends its models out by lease. Changes
 * of the account drive it: another user, or none, changes the connection id, revokes the leases
 * and, if somebody is there, has the catalog read. A reading fills the models and the error, from
 * which getConnection derives the status and against which acquire checks a request. The first
 * lease starts a local proxy that all leases share. The proxy looks keys up in the lease map at
 * each request, so a lease that leaves the map takes its key with it.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import type { CloudAuthState } from '#shared/cloud/cloud-account-bridge.ts';
import { connectionError, type ModelConnectionErrorCode } from '#shared/agents/models/connection-error.ts';
import {
  MODEL_CONNECTION_LIMITS,
  type ConnectionModel,
  type ModelConnection,
} from '#shared/agents/models/model-connections.ts';
import { modelBindingRevision, type ModelLease } from '#shared/agents/models/model-lease.ts';
import { isConnectionText, MAX_MODEL_ID_LENGTH, parseModelRoute } from '#shared/agents/models/model-route.ts';
import { codeOf } from '#shared/coded-error.ts';
import { fieldsOf } from '#shared/fields.ts';
import { isRecent } from '#shared/is-recent.ts';
import type { CloudAuthService } from '../../../cloud/account/cloud-auth-service.ts';
import type { LeaseRequest } from '../connection-service.ts';
import { startManagedProxy, type ManagedAccess, type ManagedProxy } from './managed-proxy.ts';

/** The models that come with the user's account, as one more connection that nobody has to set up. */
export interface ManagedModels {
  /** Null while nobody is signed in. */
  getConnection(): ModelConnection | null;
  /** Asks the cloud for its models, unless it has just told. Never fails. */
  refreshWhenDue(): Promise<void>;
  /**
   * Asks even if the last answer is fresh, but joins a reading that is under way. A failure shows
   * in the connection's error code, not as a rejection.
   */
  refresh(): Promise<void>;
  /** The user is back, and so may be the network. */
  retry(): void;
  acquire(request: LeaseRequest): Promise<ModelLease>;
  /** Fails once the lease no longer covers this model; false for a lease of another connection. */
  validate(leaseId: string, scope: string, route: string): boolean;
  /**
   * Ignores an unknown id or a scope that does not fit, so it may be called for leases of other
   * connections too. The holder's onRevoke is not called.
   */
  release(leaseId: string, scope: string): void;
  releaseScope(scope: string): void;
  dispose(): void;
}

/**
 * The proxy receives this very object and remembers it while a request runs, so a lease must stay
 * one object for as long as it lives.
 */
interface ManagedLease extends ManagedAccess {
  readonly scope: string;
  readonly key: string;
  readonly end: () => void;
  readonly onRevoke: LeaseRequest['onRevoke'];
}

const REST_MS = 15_000;
/** Whoever waits for the cloud need not ask again. */
const RETRY_MS = 30_000;
/** Whose account and which service it is stands in the id, and nothing else could be changed. */
const SECURITY_GENERATION = 1;

export function createManagedModels(account: CloudAuthService, onChanged: () => void): ManagedModels {
  const { apiBase } = account.configuration;
  const leases = new Map<string, ManagedLease>();
  // Null while no usable session is known, which is also the case before the account has been
  // read.
  let connectionId: string | null = null;
  let models: readonly ConnectionModel[] = [];
  let errorCode: ModelConnectionErrorCode | null = null;
  let reading: Promise<void> | null = null;
  let readAt = 0;
  let retrying: NodeJS.Timeout | undefined;
  let starting: Promise<void> | null = null;
  let proxy: Promise<ManagedProxy> | null = null;

  // Stands after the variables above because follow reads and sets them.
  const unsubscribe = account.subscribe(follow);

  function follow({ session, status }: CloudAuthState): void {
    // A session at another service does not count, and signing out ends the leases before the
    // session itself is gone.
    const isUsable = session?.api_base_url === apiBase && status !== 'signing-out';
    const next = isUsable ? idOf(apiBase, session.user_id) : null;
    // Other news about the same user must not disturb running conversations.
    if (next === connectionId) return;
    // Set before the leases end, so that whoever is told of it already finds the new state.
    connectionId = next;
    endLeases(() => true, 'revoked');
    onChanged();
    // Must not be waited for here: during the first start it waits for the very promise that
    // completes only after this function has returned.
    if (next !== null) void refreshWhenDue();
  }

  function getConnection(): ModelConnection | null {
    if (connectionId === null) return null;
    // With models read, an error gives stale; without any, failed. Without an error it is ready,
    // refreshing or unread. An error stays until a reading succeeds, so a repeated attempt does
    // not show as refreshing.
    const isRead = models.length > 0;
    const failed = isRead ? 'stale' : 'failed';
    const unread = reading ? 'refreshing' : 'unread';
    return {
      id: connectionId,
      sourceKind: 'managed',
      driver: 'openai-compatible',
      name: 'MarroVek',
      baseUrl: `${apiBase}/ai`,
      auth: 'bearer',
      hasKey: true,
      configGeneration: SECURITY_GENERATION,
      defaultModelId: null, // the user's own models come first
      manualModelId: null,
      manualContextWindow: null,
      serverToolsDisabled: true,
      status: errorCode === null ? (isRead ? 'ready' : unread) : failed,
      isRead,
      complete: true,
      models,
      errorCode,
    };
  }

  /** A keyring is asked once: whoever has refused to unlock it works with other models, or signs in. */
  async function start(): Promise<void> {
    starting ??= account.readState().then(follow, () => {});
    await starting;
  }

  async function refreshWhenDue(): Promise<void> {
    await start();
    // After a success the cloud is left alone for 15 seconds; after a failure the next call may
    // ask at once.
    const isDue = errorCode !== null || !isRecent(readAt, REST_MS);
    if (connectionId !== null && isDue) await refresh();
  }

  function refresh(): Promise<void> {
    // All who ask meanwhile share this promise, and it settles only after the steps below. The
    // reading is cleared before onChanged, or the snapshot told there could still say refreshing.
    reading ??= read().finally(() => {
      readAt = Date.now();
      reading = null;
      clearTimeout(retrying);
      // The old timer is cleared first, so at most one waits. Each failure sets the next, a
      // success ends the chain, and unref keeps it from holding the process open.
      if (errorCode !== null) retrying = setTimeout(retry, RETRY_MS).unref();
      onChanged();
    });
    return reading;
  }

  function retry(): void {
    if (errorCode !== null) void refreshWhenDue();
  }

  async function read(): Promise<void> {
    try {
      const found = parseCatalog(await account.requestCloudApi(apiBase, '/ai/catalog'));
      // An answer of the wrong shape also parses to an empty list. Throwing here keeps the earlier
      // models, which are replaced only by a list with something in it.
      if (found.length === 0) throw connectionError('INVALID_RESPONSE');
      models = found;
      errorCode = null;
    } catch (error) {
      errorCode = codeOf(error) === 'INVALID_RESPONSE' ? 'INVALID_RESPONSE' : 'NETWORK_ERROR';
    }
  }

  // Checks in order the account, the stored binding and the model, and only then starts the proxy.
  // The catalog may be stale: models read earlier can still be lent when the cloud does not
  // answer.
  async function acquire(request: LeaseRequest): Promise<ModelLease> {
    const { scope, onRevoke, expectedBindingRevision } = request;
    const route = parseModelRoute(request.route);
    await refreshWhenDue();
    if (route.connectionId !== connectionId) throw connectionError('CREDENTIAL_REQUIRED');
    const binding = { connectionId, securityGeneration: SECURITY_GENERATION };
    if (expectedBindingRevision !== undefined && expectedBindingRevision !== modelBindingRevision(binding)) {
      throw connectionError('MODEL_BINDING_CHANGED');
    }
    if (models.length === 0) throw connectionError('CATALOG_UNAVAILABLE');
    if (!models.some(({ id }) => id === route.modelId)) throw connectionError('MODEL_UNAVAILABLE');

    // Kept as a promise before it is awaited, so that two leases taken at once share one server.
    proxy ??= startManagedProxy({
      openAgentStream: (body, call) => account.openAgentStream(apiBase, body, call),
      findAccess: (key) => leases.values().find((lease) => lease.key === key) ?? null,
    });
    // A failed start is forgotten and the next lease tries again; this caller still gets the error
    // from the await below.
    proxy.catch(() => (proxy = null));
    const { baseUrl } = await proxy;
    // The user may have changed during the await. The leases were revoked then, and this one, not
    // yet in the map, would have been missed.
    if (route.connectionId !== connectionId) throw connectionError('LEASE_REVOKED');

    const leaseId = randomUUID();
    const key = randomBytes(32).toString('base64url');
    const stop = new AbortController();
    // Fixed for the life of the lease: a later catalog neither adds models to it nor takes any
    // away.
    const covered = new Set(models.map(({ id }) => id));
    leases.set(leaseId, {
      scope,
      key,
      onRevoke,
      models: covered,
      ended: stop.signal,
      end: () => stop.abort(),
    });
    const selectedModelId = route.modelId;
    return {
      leaseId,
      configuration: { ...binding, baseUrl, apiKey: key, auth: 'bearer', selectedModelId, models },
    };
  }

  // An unknown lease on a foreign connection gives false, so that the caller can ask elsewhere.
  // Anything else that does not fit in scope, model or connection throws.
  function validate(leaseId: string, scope: string, route: string): boolean {
    const wanted = parseModelRoute(route);
    const lease = leases.get(leaseId);
    if (!lease && wanted.connectionId !== connectionId) return false;
    const isCovered = lease?.scope === scope && lease.models.has(wanted.modelId);
    if (isCovered && wanted.connectionId === connectionId) return true;
    throw connectionError('LEASE_REVOKED');
  }

  function endLeases(
    matches: (lease: ManagedLease, id: string) => boolean,
    how: 'released' | 'revoked',
  ): void {
    for (const [id, lease] of leases) {
      if (!matches(lease, id)) continue;
      // Taken out before its signal fires, so the key finds nothing by the time running requests
      // break off. A Map allows deleting during the loop.
      leases.delete(id);
      lease.end();
      if (how === 'revoked') void Promise.resolve(lease.onRevoke()).catch(() => {}); // its requests have ended anyway
    }
  }

  return Object.freeze({
    getConnection,
    refreshWhenDue,
    refresh,
    retry,
    acquire,
    validate,
    release: (leaseId: string, scope: string) =>
      endLeases((lease, id) => id === leaseId && lease.scope === scope, 'released'),
    releaseScope: (scope: string) => endLeases((lease) => lease.scope === scope, 'released'),
    dispose() {
      // First, so that no change of the account starts another reading during the rest.
      unsubscribe();
      clearTimeout(retrying);
      endLeases(() => true, 'released');
      void proxy?.then(({ close }) => close());
    },
  });
}

/** The same for one user of one service, also after another sign-in: stored conversations go on with it. */
function idOf(apiBase: string, userId: string): string {
  // The first 32 of the 64 hex digits, cut into groups of 8, 4, 4, 4 and 12 after the prefix; the
  // rest is dropped.
  const digest = createHash('sha256').update(`${apiBase}:${userId}`).digest('hex');
  const parts = /^(.{8})(.{4})(.{4})(.{4})(.{12})/.exec(digest)!;
  return `mc_${parts.slice(1).join('-')}`;
}

function parseCatalog(answer: unknown): readonly ConnectionModel[] {
  const { models } = fieldsOf(answer);
  if (!Array.isArray(models)) return [];
  // The limit comes before the filter, so unusable entries use up places. One bad entry is left
  // out without spoiling the others.
  return models.slice(0, MODEL_CONNECTION_LIMITS.models).flatMap((entry: unknown) => {
    const { id, name, context_window: window } = fieldsOf(entry);
    if (!isConnectionText(id, MAX_MODEL_ID_LENGTH) || !Number.isSafeInteger(window)) return [];
    return {
      id,
      name: isConnectionText(name, MAX_MODEL_ID_LENGTH) ? name : id,
      capabilities: { text: 'supported', tools: 'supported', images: 'unsupported' } as const,
      contextWindow: Number(window),
      maxContextWindow: Number(window),
    };
  });
}
