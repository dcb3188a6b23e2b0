import path from 'node:path';
import type { SecretBox } from '#runtime/port.ts';
import type { CloudAuthState, CloudConfiguration } from '#shared/cloud/cloud-account-bridge.ts';
import type { CloudPublicSession } from '#shared/cloud/cloud-session.ts';
import { failureOf, type Failure } from '#shared/coded-error.ts';
import type { Unsubscribe } from '#shared/unsubscribe.ts';
import type { NativeTranslator } from '../../localization/native-catalog-loader.ts';
import { createBrowserSignIn, normalizeOAuthProvider } from './browser-sign-in.ts';
import { requestCloudApi, type RequestCloudApi } from './cloud-api.ts';
import { acceptCloudApiBase } from './cloud-configuration.ts';
import { createCredentialStore } from './credential-store.ts';
import { safeErrorMessage } from './safe-error-message.ts';
import { createSessionKeeper } from './session-keeper.ts';
import { createSessionRequests, type SessionRequests } from './session-requests.ts';

/** The user's account with the cloud. Its keys stay in here, and go to the service alone. */
export interface CloudAuthService extends SessionRequests {
  readonly configuration: CloudConfiguration;
  /** Null for an address that is none of the cloud's. */
  acceptApiBase(value: unknown): string | null;
  /** Without an account. */
  readonly requestCloudApi: RequestCloudApi;
  readSession(): Promise<CloudPublicSession | null>;
  readState(): Promise<CloudAuthState>;
  /** Makes sure that a stored session still holds; null when there is none for this service, or for any without one. */
  restoreSession(apiBase: string | null): Promise<CloudPublicSession | null>;
  /** Opens the browser. The session comes later, to all who have subscribed. */
  startOAuth(request: {
    readonly apiBase: string;
    readonly provider?: unknown;
  }): Promise<{ readonly ok: true; readonly pending?: true }>;
  clearSession(): Promise<void>;
  /** The user is back, and so may be the network. */
  retry(): void;
  subscribe(listener: (state: CloudAuthState) => void): Unsubscribe;
  /** Completes when the present session is stored. */
  flush(): Promise<void>;
  dispose(): void;
}

interface CloudAuthDependencies {
  readonly configuration: CloudConfiguration;
  readonly userDataPath: string;
  readonly secrets: SecretBox;
  readonly t: NativeTranslator;
  openInBrowser(address: string): Promise<unknown>;
  /** The user comes back from the browser. */
  revealWindow(): Promise<unknown>;
  /** Of a sign-in that nobody waits for any more. */
  onSignInFailed(failure: Failure): void;
}

const DEFAULT_SESSION_STATE_FILENAME = 'desktop-cloud-session.json';

export function createCloudAuthService(dependencies: CloudAuthDependencies): CloudAuthService {
  const { configuration, userDataPath } = dependencies;
  const listeners = new Set<(state: CloudAuthState) => void>();
  const store = createCredentialStore(
    path.join(userDataPath, DEFAULT_SESSION_STATE_FILENAME),
    dependencies.secrets,
  );
  const acceptApiBase = (value: unknown) => acceptCloudApiBase(value, configuration);

  /** Also an address from a file, or from another part of the application, gets no key unless it is the cloud's. */
  const request: RequestCloudApi = async (apiBase, apiPath, init) => {
    if (acceptApiBase(apiBase) !== apiBase) throw new Error('Cloud API base URL is invalid.');
    return requestCloudApi(apiBase, apiPath, init);
  };

  const keeper = createSessionKeeper({
    requestCloudApi: request,
    store,
    onChanged(state) {
      for (const listener of listeners) listener(state);
    },
  });

  const signIn = createBrowserSignIn({
    configuration,
    requestCloudApi: request,
    t: dependencies.t,
    open: dependencies.openInBrowser,
    assertUsable: store.assertUsable,
    onStarted: keeper.beginSignIn,
    onSignedIn: (answer) => keeper.adopt(answer, configuration.apiBase),
    onFailed(error) {
      const message = safeErrorMessage(error, 'Cloud sign-in failed.');
      console.error('Cloud OAuth callback failed:', message);
      dependencies.onSignInFailed({ ...failureOf(error), message });
    },
    revealWindow: dependencies.revealWindow,
  });

  async function readState(): Promise<CloudAuthState> {
    await keeper.load();
    return keeper.getState();
  }

  return Object.freeze({
    configuration,
    acceptApiBase,
    requestCloudApi: request,
    ...createSessionRequests(keeper, request),
    readState,
    readSession: async () => (await readState()).session,
    async restoreSession(apiBase: string | null) {
      await keeper.restore(apiBase);
      const { session } = keeper.getState();
      return apiBase === null || session?.api_base_url === apiBase ? session : null;
    },
    async startOAuth({ apiBase, provider }: { readonly apiBase: string; readonly provider?: unknown }) {
      // A project names its own service; it must not choose who learns the user's password.
      if (apiBase !== configuration.apiBase) throw new Error('Cloud API base URL is invalid.');
      return signIn.start(normalizeOAuthProvider(provider));
    },
    clearSession: keeper.signOut,
    retry: keeper.retry,
    subscribe(listener: (state: CloudAuthState) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    flush: keeper.flush,
    dispose() {
      listeners.clear();
      signIn.dispose();
      keeper.dispose();
    },
  });
}
