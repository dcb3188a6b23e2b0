import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import { describeError } from '#shared/describe-error.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import { connectionError, type ModelConnectionErrorCode } from '#shared/agents/models/connection-error.ts';
import {
  keepsTrust,
  type ModelConnectionTarget,
  type SaveModelConnectionRequest,
  type VerifyModelRequest,
} from '#shared/agents/models/connection-requests.ts';
import {
  findObstacle,
  MODEL_CONNECTION_LIMITS,
  type ModelConnection,
  type ModelConnectionSnapshot,
} from '#shared/agents/models/model-connections.ts';
import {
  modelBindingRevision,
  type ModelConnectionConfiguration,
  type ModelLease,
  type VerifyModel,
} from '#shared/agents/models/model-lease.ts';
import { parseModelRoute } from '#shared/agents/models/model-route.ts';
import type { ConnectionRecord, ConnectionStore } from './connection-store.ts';
import type { ReadEnvironment } from './drivers/server-route.ts';
import type { ModelCredentialStore } from './credential-store.ts';
import { createModelCatalogs } from './model-catalogs.ts';
import { createModelLeases, type ModelLeaseRecord } from './model-leases.ts';

interface ServiceOptions {
  readonly store: ConnectionStore;
  readonly credentials: ModelCredentialStore;
  readonly verifyModel: VerifyModel;
  readonly onChanged: (snapshot: ModelConnectionSnapshot) => void;
  readonly readEnvironment?: ReadEnvironment;
}

export interface LeaseRequest extends Omit<ModelLeaseRecord, 'connectionId'> {
  readonly route: string;
  /** That of a stored conversation, null when it has none; undefined for a new one. */
  readonly expectedBindingRevision: string | null | undefined;
}

const VERIFICATIONS_AT_ONCE = 2;
/** For further servers, once there is a model to work with. */
const GRACE_MS = 100;
/**
 * The one authority over the user's model connections. A key comes in with a save and is sealed at once; it is opened
 * again only to read the list of models, and for whoever holds a lease.
 */
export function createModelConnectionService(options: ServiceOptions) {
  const { store, credentials, verifyModel, onChanged, readEnvironment } = options;
  const changes = createKeyedQueue<'records'>();
  const leases = createModelLeases();
  const catalogs = createModelCatalogs(readKey, announce, readEnvironment);
  const verifying = new Set<string>();
  let records: ReadonlyMap<string, ConnectionRecord> = new Map();
  let starting: Promise<void> | null = null;
  let revision = 0;

  /** When it fails, the next call tries again. */
  function start(): Promise<void> {
    starting ??= load().catch((error: unknown) => {
      starting = null;
      throw error;
    });
    return starting;
  }

  async function load(): Promise<void> {
    const stored = await store.read();
    records = new Map(stored.records.map((record) => [record.id, record]));
    if (stored.mayMissSome) return;
    const references = new Set(stored.records.map(({ credentialRef }) => credentialRef));
    await credentials.reconcile(references).catch(warnOfKey);
  }

  function snapshot(): ModelConnectionSnapshot {
    return { revision, connections: [...records.values()].map(describe) };
  }

  /** What windows may know of it. */
  function describe(record: ConnectionRecord): ModelConnection {
    const { credentialRef, securityGeneration: _, verifications: __, ...known } = record;
    return { ...known, ...catalogs.snapshot(record), hasKey: credentialRef !== null };
  }

  function announce(): void {
    revision += 1;
    onChanged(snapshot());
  }

  function find(id: string, expectedGeneration?: number | null): ConnectionRecord {
    const record = records.get(id);
    if (!record) throw connectionError('CONNECTION_NOT_FOUND');
    if (typeof expectedGeneration === 'number' && expectedGeneration !== record.configGeneration) {
      throw connectionError('CONFIGURATION_CONFLICT');
    }
    return record;
  }

  /**
   * One change at a time; `next` answers null to remove the connection. What cannot be written has not happened. When
   * this completes, nobody works any longer with what the connection was.
   */
  async function change(id: string, next: () => ConnectionRecord | null): Promise<void> {
    const { released, oldKey } = await changes.run('records', async () => {
      const before = records.get(id);
      const after = next();
      const changed = new Map(records);
      if (after) changed.set(id, after);
      else changed.delete(id);
      await store.write([...changed.values()]);
      records = changed;
      const isTrusted = before?.securityGeneration === after?.securityGeneration;
      if (!isTrusted) catalogs.forget(id);
      const ended = isTrusted ? Promise.resolve(true) : leases.revoke(id);
      announce();
      return {
        released: ended,
        oldKey: before?.credentialRef === after?.credentialRef ? null : before?.credentialRef,
      };
    });
    await credentials.remove(oldKey ?? null).catch(warnOfKey);
    if (!(await released)) throw connectionError('RUNTIME_CLEANUP_FAILED');
  }

  async function save(request: SaveModelConnectionRequest): Promise<ModelConnectionSnapshot> {
    await start();
    const { apiKey, auth, expectedGeneration } = request;
    const id = request.id ?? `mc_${randomUUID()}`;
    // The keyring may ask its user, and other changes do not wait for that.
    const newKey = apiKey !== undefined && auth === 'bearer' ? await credentials.create(apiKey) : null;
    try {
      await change(id, () => {
        const before = request.id === null ? null : find(id, expectedGeneration);
        if (!before && records.size >= MODEL_CONNECTION_LIMITS.connections) {
          throw connectionError('CONNECTION_LIMIT');
        }
        return changeRecord(id, before, request, newKey);
      });
    } finally {
      // Unless the connection has it now, nothing ever will.
      if (records.get(id)?.credentialRef !== newKey) await credentials.remove(newKey).catch(warnOfKey);
    }
    return refresh({ id });
  }

  async function remove({ id, expectedGeneration }: ModelConnectionTarget): Promise<ModelConnectionSnapshot> {
    await start();
    await change(id, () => {
      find(id, expectedGeneration);
      return null;
    });
    return snapshot();
  }

  async function refresh({ id }: { readonly id: string }): Promise<ModelConnectionSnapshot> {
    await start();
    await catalogs.refresh(find(id));
    return snapshot();
  }

  /** An agent tries the model. When that succeeds, conversations may use it, whatever its server tells. */
  async function verify(request: VerifyModelRequest): Promise<ModelConnectionSnapshot> {
    const { id, expectedGeneration, modelId } = request;
    await start();
    const record = find(id, expectedGeneration);
    requireModel(record, modelId, 'MODEL_VERIFICATION_REQUIRED');
    if (verifying.has(id) || verifying.size === VERIFICATIONS_AT_ONCE) throw connectionError('BUSY');
    verifying.add(id);
    const stop = new AbortController();
    const scope = randomUUID();
    leases.grant({ scope, connectionId: id, onRevoke: () => stop.abort() });
    try {
      await verifyModel(await configure(record, modelId), { signal: stop.signal });
      await change(id, () => {
        if (stop.signal.aborted) throw connectionError('CONFIGURATION_CONFLICT');
        const current = find(id);
        const { securityGeneration } = current;
        const verification = { at: new Date().toISOString(), securityGeneration };
        return { ...current, verifications: { ...current.verifications, [modelId]: verification } };
      });
    } finally {
      leases.releaseScope(scope);
      verifying.delete(id);
    }
    return snapshot();
  }

  async function readKey({ auth, credentialRef }: ConnectionRecord): Promise<string | null> {
    if (auth === 'none') return null;
    if (credentialRef === null) throw connectionError('CREDENTIAL_REQUIRED');
    return credentials.read(credentialRef);
  }

  async function configure(record: ConnectionRecord, modelId: string): Promise<ModelConnectionConfiguration> {
    const { id, securityGeneration, baseUrl, auth } = record;
    const apiKey = await readKey(record);
    await catalogs.load(record, modelId);
    if (records.get(id)?.securityGeneration !== securityGeneration) {
      throw connectionError('CONFIGURATION_CONFLICT');
    }
    const { models } = catalogs.snapshot(record);
    return {
      connectionId: id,
      securityGeneration,
      baseUrl,
      apiKey,
      auth,
      selectedModelId: modelId,
      models: models.filter((model) => model.id === modelId || !findObstacle(record, model)),
    };
  }

  /** A list counts until a later one has come, also while that is read, and when reading fails. */
  function requireModel(record: ConnectionRecord, modelId: string, allowed?: ModelConnectionErrorCode): void {
    const { isRead, models } = catalogs.snapshot(record);
    if (!isRead) throw connectionError('CATALOG_UNAVAILABLE');
    const model = models.find(({ id }) => id === modelId);
    const obstacle = model ? findObstacle(record, model) : 'MODEL_UNAVAILABLE';
    if (obstacle && obstacle !== allowed) throw connectionError(obstacle);
  }

  /**
   * Also asks the servers whose models are not known. Waits for those of the wanted connection, or else for some that can
   * be used: a silent server keeps nobody from the others.
   */
  async function catalog(wanted: string | null): Promise<ModelConnectionSnapshot> {
    await start();
    const asked = [...records.values()];
    const answers = asked.map(async (record) => {
      await catalogs.refreshWhenDue(record);
      const { models } = catalogs.snapshot(record);
      const isEnough =
        wanted === null ? models.some((model) => !findObstacle(record, model)) : record.id === wanted;
      if (!isEnough) throw connectionError('CATALOG_UNAVAILABLE');
    });
    await Promise.any(answers).catch(() => {}); // when none will do, all have been asked
    if (wanted === null) {
      // Who did not answer the last time will hardly answer at once.
      const hopeful = answers.filter((_, index) => catalogs.snapshot(asked[index]!).errorCode === null);
      await Promise.race([Promise.allSettled(hopeful), delay(GRACE_MS)]);
    }
    return snapshot();
  }

  async function acquire({ route, expectedBindingRevision, ...holder }: LeaseRequest): Promise<ModelLease> {
    const { connectionId, modelId } = parseModelRoute(route);
    await start();
    await catalogs.refreshWhenDue(find(connectionId));
    const record = find(connectionId);
    const bindingRevision = modelBindingRevision({ ...record, connectionId });
    if (expectedBindingRevision !== undefined && expectedBindingRevision !== bindingRevision) {
      throw connectionError('MODEL_BINDING_CHANGED');
    }
    requireModel(record, modelId);
    const configuration = await configure(record, modelId);
    return { leaseId: leases.grant({ ...holder, connectionId }), configuration };
  }

  /** Fails once the lease no longer covers this model. */
  function validate(leaseId: string, scope: string, route: string): void {
    const { connectionId, modelId } = parseModelRoute(route);
    if (!leases.isHeld(leaseId, scope, connectionId)) throw connectionError('LEASE_REVOKED');
    requireModel(find(connectionId), modelId);
  }

  return Object.freeze({
    async read() {
      await start();
      return snapshot();
    },
    catalog,
    save,
    remove,
    refresh,
    verify,
    acquire,
    validate,
    release: leases.release,
    releaseScope: leases.releaseScope,
    /** Completes when all is written. */
    flush: () => changes.run('records', () => {}),
  });
}

export type ModelConnectionService = ReturnType<typeof createModelConnectionService>;

function changeRecord(
  id: string,
  before: ConnectionRecord | null,
  request: SaveModelConnectionRequest,
  newKey: string | null,
): ConnectionRecord {
  const { expectedGeneration: _, apiKey: __, ...settings } = request;
  const isMoved = before !== null && before.baseUrl !== settings.baseUrl;
  if (isMoved && before.credentialRef !== null && settings.auth === 'bearer' && newKey === null) {
    throw connectionError('KEY_CONFIRMATION_REQUIRED'); // no stored key ever goes to a new address
  }
  const isTrusted = before !== null && keepsTrust(before, request);
  return {
    ...settings,
    id,
    configGeneration: (before?.configGeneration ?? 0) + 1,
    securityGeneration: isTrusted ? before.securityGeneration : (before?.securityGeneration ?? 0) + 1,
    credentialRef: settings.auth === 'none' ? null : (newKey ?? before?.credentialRef ?? null),
    verifications: isTrusted ? before.verifications : {},
  };
}

function warnOfKey(error: unknown): void {
  console.warn('A stored key could not be removed:', describeError(error));
}
