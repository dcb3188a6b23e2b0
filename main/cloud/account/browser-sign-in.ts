import { createHash, randomBytes } from 'node:crypto';
import type { CloudConfiguration } from '#shared/cloud/cloud-account-bridge.ts';
import { isLocalCloudAddress } from '#shared/cloud/cloud-address.ts';
import type { NativeTranslator } from '../../localization/native-catalog-loader.ts';
import { codedError } from '#shared/coded-error.ts';
import { describeError } from '#shared/describe-error.ts';
import { fieldsOf, usableText } from '#shared/fields.ts';
import type { RequestCloudApi } from './cloud-api.ts';
import { startLoopbackCallbackServer, type LoopbackCallbackServer } from './loopback-callback-server.ts';

export interface BrowserSignIn {
  /** Opens the browser. While a sign-in waits for its user, its page is opened once more. */
  start(provider: OAuthProvider | null): Promise<{ readonly ok: true; readonly pending?: true }>;
  dispose(): void;
}

export type OAuthProvider = 'google' | 'github';

interface BrowserSignInDependencies {
  readonly configuration: CloudConfiguration;
  readonly requestCloudApi: RequestCloudApi;
  readonly t: NativeTranslator;
  /** Shows an address in the browser. */
  open(address: string): Promise<unknown>;
  /** Fails where a session could not be stored. */
  assertUsable(): Promise<void>;
  /** What it returns is called when the sign-in has ended without a session. */
  onStarted(): () => void;
  /** Takes the answer of the service, which holds the new session. */
  onSignedIn(answer: unknown): Promise<void>;
  /** The browser has been opened, and nobody waits for an answer any more. */
  onFailed(error: unknown): void;
  /** The user comes back from the browser. */
  revealWindow(): Promise<unknown>;
}

/** A sign-in whose user is in the browser. */
interface PendingSignIn {
  readonly provider: OAuthProvider | null;
  readonly state: string;
  readonly loginUrl: string;
  /** Proves at the end that whoever began gets the session. */
  readonly verifier: string;
  readonly expiresAt: number;
  readonly server: LoopbackCallbackServer;
  readonly timer: NodeJS.Timeout;
  readonly onEnded: () => void;
}

const OAUTH_STATE_TTL_MS = 600_000;
const LOGIN_PAGE_TIMEOUT_MS = 5_000;

export function normalizeOAuthProvider(value: unknown): OAuthProvider | null {
  if (value === undefined || value === null || value === '') return null;
  if (value === 'google' || value === 'github') return value;
  throw new Error('Unsupported Cloud sign-in provider.');
}

/**
 *     start ──> a server waits on this computer ──> the service names its page ──> the browser shows it
 *                                                                                          │
 *     signed in <── the service takes the code <── the server is given a code <── its user has signed in
 */
export function createBrowserSignIn(dependencies: BrowserSignInDependencies): BrowserSignIn {
  const { apiBase, webOrigin } = dependencies.configuration;
  let starting: Promise<{ readonly ok: true }> | null = null;
  let pending: PendingSignIn | null = null;

  async function start(provider: OAuthProvider | null) {
    if (starting) return starting; // another window was faster
    if (pending?.provider === provider && Date.now() < pending.expiresAt) {
      await show(pending);
      return { ok: true, pending: true } as const;
    }
    if (pending) forget(pending);
    starting = begin(provider).finally(() => (starting = null));
    return starting;
  }

  async function begin(provider: OAuthProvider | null): Promise<{ readonly ok: true }> {
    const onEnded = dependencies.onStarted();
    let server: LoopbackCallbackServer | null = null;
    try {
      await dependencies.assertUsable(); // not after the user has done all that the browser asks
      server = await startLoopbackCallbackServer({
        isExpectedCallback: ({ searchParams }) => pending?.state === searchParams.get('state'),
        t: dependencies.t,
        onCallback: ({ searchParams }) => finish(searchParams),
      });
      const verifier = randomBytes(32).toString('base64url');
      const answer = await post('/auth/desktop/start', {
        ...(provider !== null && { provider }),
        callback_url: server.redirectUri,
        code_challenge: createHash('sha256').update(verifier).digest('base64url'),
        code_challenge_method: 'S256',
      });
      const { state, loginUrl } = parseStart(answer);
      if (isLocalCloudAddress(loginUrl)) await assertLocalLoginPageReachable(loginUrl, webOrigin);
      const expiresAt = Date.now() + OAUTH_STATE_TTL_MS;
      const timer = setTimeout(expire, OAUTH_STATE_TTL_MS).unref();
      pending = { provider, state, loginUrl, verifier, expiresAt, server, timer, onEnded };
      await show(pending);
      return { ok: true };
    } catch (error) {
      server?.close();
      onEnded();
      throw error;
    }
  }

  async function show(signIn: PendingSignIn): Promise<void> {
    try {
      await dependencies.open(signIn.loginUrl);
    } catch (error) {
      forget(signIn);
      signIn.onEnded();
      throw error;
    }
  }

  function forget(signIn: PendingSignIn): void {
    if (pending === signIn) pending = null;
    clearTimeout(signIn.timer);
    signIn.server.close();
  }

  function expire(): void {
    if (!pending) return;
    const { onEnded } = pending;
    forget(pending);
    onEnded();
    dependencies.onFailed(expired());
  }

  /** The browser has come back. */
  async function finish(query: URLSearchParams): Promise<boolean> {
    const { state, verifier, expiresAt, server, onEnded } = pending!;
    forget(pending!); // first: its code is good for one exchange
    try {
      if (Date.now() >= expiresAt) throw expired(); // no timer runs while the computer sleeps
      const refusal = query.get('error_description') || query.get('error');
      if (refusal) throw new Error(refusal);
      const code = usableText(query.get('code'));
      if (code === null) throw new Error('Cloud sign-in callback is missing a code.');
      const proof = { code, state, code_verifier: verifier, redirect_uri: server.redirectUri };
      await dependencies.onSignedIn(await post('/auth/desktop/exchange', proof));
      if (pending) forget(pending); // begun while this one came to its end
      return true;
    } catch (error) {
      onEnded();
      dependencies.onFailed(error);
      return false;
    } finally {
      void dependencies.revealWindow();
    }
  }

  function post(apiPath: string, body: object): Promise<unknown> {
    return dependencies.requestCloudApi(apiBase, apiPath, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    });
  }

  return Object.freeze({
    start,
    dispose() {
      if (pending) forget(pending);
    },
  });
}

function expired(): Error {
  return codedError('CLOUD_SIGN_IN_EXPIRED', 'Cloud sign-in expired. Please try again.');
}

function parseStart(answer: unknown): { readonly state: string; readonly loginUrl: string } {
  const { state, login_url } = fieldsOf(answer);
  const parsedState = usableText(state);
  if (parsedState === null) throw new Error('Cloud sign-in start did not return state.');
  const url = URL.parse(usableText(login_url) ?? '');
  const isSecure = url?.protocol === 'https:' || (url?.protocol === 'http:' && isLocalCloudAddress(url.href));
  if (!url || !isSecure || url.username || url.password) {
    throw new Error('Cloud sign-in start did not return a secure browser URL.');
  }
  return { state: parsedState, loginUrl: url.href };
}

/** A service on this computer has its pages in a program of their own, which may not run. */
async function assertLocalLoginPageReachable(loginUrl: string, webOrigin: string): Promise<void> {
  const { origin } = new URL(loginUrl);
  if (origin !== webOrigin) {
    throw new Error('Local Cloud login URL does not match DESKTOP_CLOUD_WEB_URL.');
  }
  try {
    const response = await fetch(loginUrl, {
      cache: 'no-store',
      signal: AbortSignal.timeout(LOGIN_PAGE_TIMEOUT_MS),
    });
    const page = await response.text();
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    if (!['Marrovek', 'Sign in'].every((text) => page.includes(text))) {
      throw new Error('Marrovek login page marker is missing');
    }
  } catch (error) {
    throw new Error(`Local Cloud login page is unavailable at ${origin}. ${describeError(error)}`, {
      cause: error,
    });
  }
}
