import { randomBytes } from 'node:crypto';
import type { CloudAuthState } from '#shared/cloud/cloud-account-bridge.ts';
import { formatCloudApiHost } from '#shared/cloud/cloud-address.ts';
import type { CloudAuthStatus } from '#shared/cloud/cloud-session.ts';
import { codedError } from '#shared/coded-error.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import { statusOf, type RequestCloudApi } from './cloud-api.ts';
import type { CloudCredentialStore } from './credential-store.ts';
import {
  buildSessionFromAuth,
  describeSession,
  isFreshSession,
  restoreStoredSession,
  type CloudRuntimeSession,
} from './runtime-session.ts';
import { safeErrorMessage } from './safe-error-message.ts';

/** Holds the user's session: reads it, renews it, and ends it. */
export interface SessionKeeper {
  getState(): CloudAuthState;
  /** Reads what is stored, unless that is done. Fails while the keyring is locked. */
  load(): Promise<void>;
  /** Proves a stored session, of this service or of any. Fails only where nothing can be read. */
  restore(apiBase: string | null): Promise<void>;
  /** A session that this service takes. Fails with `SIGNED_OUT` where there is none. */
  open(apiBase: string): Promise<OpenSession>;
  /** In place of a session that the service has refused. */
  renew(refused: CloudRuntimeSession): Promise<CloudRuntimeSession>;
  noteReached(isReached: boolean): void;
  /** The user is back, and so may be the network. */
  retry(): void;
  /** What it returns is called when the sign-in has ended without a session. */
  beginSignIn(): () => void;
  /** Takes the answer to a sign-in. */
  adopt(answer: unknown, apiBase: string): Promise<void>;
  signOut(): Promise<void>;
  /** Before the application quits: the service may have spent the key that is stored. */
  flush(): Promise<void>;
  dispose(): void;
}

export interface OpenSession {
  readonly session: CloudRuntimeSession;
  readonly generation: SessionGeneration;
}

/** From a sign-in to the next one or the end of the session. What began in it must not go on in another. */
interface SessionGeneration {
  readonly id: string;
  readonly ended: AbortSignal;
  end(): void;
}

interface SessionKeeperDependencies {
  readonly requestCloudApi: RequestCloudApi;
  readonly store: CloudCredentialStore;
  onChanged(state: CloudAuthState): void;
}

const LOGOUT_TIMEOUT_MS = 4_000;
/** The keyring may be asking its user. */
const KEYRING_PATIENCE_MS = 10_000;
const SAVE_AGAIN_MS = 30_000;

export function createSessionKeeper(dependencies: SessionKeeperDependencies): SessionKeeper {
  const { requestCloudApi, store } = dependencies;
  let session: CloudRuntimeSession | null = null;
  let status: CloudAuthStatus = 'signed-out';
  let generation = createGeneration();
  let isDisposed = false;
  let isLoaded = false;
  let loading: Promise<void> | null = null;
  let refreshing: { readonly of: CloudRuntimeSession; readonly result: Promise<CloudRuntimeSession> } | null =
    null;
  let initialized: { readonly of: SessionGeneration; readonly result: Promise<boolean> } | null = null;
  let saveTimer: NodeJS.Timeout | null = null;
  const unfinished = new Set<Promise<unknown>>();

  function getState(): CloudAuthState {
    return { status, session: session && describeSession(session, generation.id, status) };
  }

  function change(next: CloudAuthStatus): void {
    if (next === status) return;
    status = next;
    dependencies.onChanged(getState());
  }

  /** The status comes with it, so that nobody sees one without the other. */
  function replace(next: CloudRuntimeSession | null, nextStatus: CloudAuthStatus): void {
    session = next;
    status = nextStatus;
    dependencies.onChanged(getState());
  }

  function startGeneration(): SessionGeneration {
    generation.end();
    generation = createGeneration();
    return generation;
  }

  async function load(): Promise<void> {
    if (isLoaded) return;
    loading ??= store
      .read()
      .then((record) => {
        if (isLoaded) return; // signed in or out, while the keyring was asking
        isLoaded = true;
        if (record) replace(restoreStoredSession(record), status === 'signed-out' ? 'restoring' : status);
      })
      .finally(() => (loading = null));
    const message = 'Secure credential storage does not answer.';
    await waitAtMost(loading, KEYRING_PATIENCE_MS, message, 'SECURE_STORAGE_UNAVAILABLE');
  }

  async function restore(apiBase: string | null): Promise<void> {
    await load();
    if (!session || status === 'signing-out' || (apiBase !== null && session.api_origin !== apiBase)) return;
    if (isFreshSession(session)) change('authenticated');
    else await refresh().catch(() => {}); // the status tells
  }

  async function open(apiBase: string): Promise<OpenSession> {
    if (isDisposed) throw new Error('Cloud authentication service is shutting down.');
    if (status === 'signing-out') {
      throw codedError('SESSION_SIGNING_OUT', 'Cloud sign-out is in progress.');
    }
    await load();
    if (session?.api_origin !== apiBase) throw signedOut(apiBase);
    const usable = isFreshSession(session) ? session : await refresh();
    if (session !== usable || getState().status === 'signing-out') throw sessionChanged();
    const opened = { session: usable, generation };
    await initialize(opened);
    return opened;
  }

  /** All who need a new session at the same time share one request: the key for it is good for one. */
  function refresh(): Promise<CloudRuntimeSession> {
    const old = session;
    if (old === null) return Promise.reject(signedOut(null));
    if (refreshing?.of !== old) {
      const result = finishLater(requestRefresh(old)).finally(() => {
        if (refreshing?.of === old) refreshing = null;
      });
      refreshing = { of: old, result };
    }
    return refreshing.result;
  }

  async function requestRefresh(old: CloudRuntimeSession): Promise<CloudRuntimeSession> {
    const started = generation;
    change('refreshing');
    try {
      const next = buildSessionFromAuth(await post(old, '/auth/refresh'), old.api_origin, old);
      if (generation !== started) {
        await revoke(next);
        throw sessionChanged();
      }
      if (old.user_id !== null && old.user_id !== next.user_id) startGeneration();
      replace(next, 'authenticated');
      await save();
      return next;
    } catch (error) {
      if (generation !== started) throw sessionChanged();
      if (statusOf(error) === 401) await forget();
      else change('offline-authenticated');
      throw error;
    }
  }

  /** The file holds a spent key until this succeeds, so a failure is no reason to give the session up. */
  async function save(): Promise<void> {
    if (saveTimer) clearTimeout(saveTimer);
    saveTimer = null;
    if (session === null || status === 'signing-out') return;
    await store.write(session).catch((error: unknown) => {
      console.warn('The renewed cloud session could not be stored yet:', safeErrorMessage(error));
      saveTimer = setTimeout(() => void save(), SAVE_AGAIN_MS).unref();
    });
  }

  /** The service no longer knows the session. */
  async function forget(): Promise<void> {
    startGeneration();
    replace(null, 'signed-out');
    await store.clear().catch((error: unknown) => {
      console.error('Unable to clear MarroVek credential store:', safeErrorMessage(error));
    });
  }

  /** The service makes what a new account needs. Once for each session is enough, but it may fail. */
  async function initialize({
    session: { api_origin, access_token },
    generation: of,
  }: OpenSession): Promise<void> {
    if (initialized?.of !== of) {
      const headers = { Authorization: `Bearer ${access_token}` };
      const result = requestCloudApi(api_origin, '/auth/initialize', { method: 'POST', headers }).then(
        () => true,
        (error: unknown) => {
          const message = safeErrorMessage(error);
          console.warn('MarroVek account initialization is still unavailable.', message);
          return false;
        },
      );
      initialized = { of, result };
    }
    const asked = initialized;
    if (!(await asked.result) && initialized === asked) initialized = null;
  }

  async function adopt(answer: unknown, apiBase: string): Promise<void> {
    const next = buildSessionFromAuth(answer, apiBase);
    const started = generation;
    const before = session;
    try {
      await store.write(next);
      if (generation !== started) throw sessionChanged();
    } catch (error) {
      await revoke(next); // nobody would ever end it
      throw error;
    }
    isLoaded = true;
    const wasRenewed = session !== before;
    const opened = { session: next, generation: startGeneration() };
    replace(next, 'authenticated');
    if (wasRenewed) await save(); // the earlier one has just been stored once more
    void initialize(opened);
  }

  async function endSession(): Promise<void> {
    const ended = session;
    const own = startGeneration();
    isLoaded = true; // whatever is stored goes, also unread
    change('signing-out');
    const removed = store.clear();
    await Promise.allSettled([removed, ended && revoke(ended)]);
    // Somebody may have signed in again meanwhile, or is in the browser.
    if (generation === own) replace(null, status === 'signing-out' ? 'signed-out' : status);
    await removed;
  }

  async function revoke(ended: CloudRuntimeSession): Promise<void> {
    const { access_token } = ended;
    const headers = access_token === null ? {} : { Authorization: `Bearer ${access_token}` };
    const signal = AbortSignal.timeout(LOGOUT_TIMEOUT_MS);
    await post(ended, '/auth/logout', { headers, signal }).catch((error: unknown) => {
      const reason = statusOf(error) ?? '';
      console.warn('MarroVek remote logout was unavailable; local logout will continue.', reason);
    });
  }

  function post(
    { api_origin, refresh_token }: CloudRuntimeSession,
    apiPath: string,
    { headers = {}, ...init }: { readonly headers?: object; readonly signal?: AbortSignal } = {},
  ): Promise<unknown> {
    return requestCloudApi(api_origin, apiPath, {
      ...init,
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...headers },
      body: JSON.stringify({ refresh_token }),
    });
  }

  function finishLater<Result>(work: Promise<Result>): Promise<Result> {
    unfinished.add(work);
    work.catch(() => {}).finally(() => unfinished.delete(work));
    return work;
  }

  return Object.freeze({
    getState,
    load,
    restore,
    open,
    renew: async (refused: CloudRuntimeSession) =>
      session && session !== refused && isFreshSession(session) ? session : refresh(),
    noteReached(isReached: boolean) {
      if (status === 'authenticated' || status === 'offline-authenticated' || status === 'restoring') {
        change(isReached ? 'authenticated' : 'offline-authenticated');
      }
    },
    retry() {
      const isUnproved = status === 'offline-authenticated' || status === 'restoring';
      if (isUnproved) void refresh().catch(() => {}); // the status tells
    },
    beginSignIn() {
      const before = status;
      change('signing-in');
      return () => {
        if (status !== 'signing-in') return;
        if (session === null) change('signed-out');
        else if (session.access_token !== null) change('authenticated');
        else change(before === 'offline-authenticated' ? before : 'restoring');
      };
    },
    adopt: (answer: unknown, apiBase: string) => finishLater(adopt(answer, apiBase)),
    signOut: () => finishLater(endSession()),
    async flush() {
      await Promise.allSettled(unfinished);
      if (saveTimer) await save();
    },
    dispose() {
      isDisposed = true;
      generation.end();
    },
  });
}

export function sessionChanged(): Error {
  return codedError('SESSION_CHANGED', 'Cloud session changed while the request was in flight.');
}

function signedOut(apiBase: string | null): Error {
  const message = `Sign in to ${formatCloudApiHost(apiBase)} to load this Cloud workspace.`;
  return Object.assign(codedError('SIGNED_OUT', message), { status: 401 });
}

function createGeneration(): SessionGeneration {
  const controller = new AbortController();
  return {
    id: randomBytes(18).toString('base64url'),
    ended: controller.signal,
    end: () => controller.abort(),
  };
}
