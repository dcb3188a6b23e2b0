import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { SecretBox } from '#runtime/port.ts';
import type { Failure } from '#shared/coded-error.ts';
import { startCloudServer, type CloudServer } from '../../../e2e/cloud-server.ts';
import { createCloudAuthService } from './cloud-auth-service.ts';

type OrderedFailure = Parameters<CloudServer['fail']>[0];

const ADA = 'ada@example.test';
const SILENT = ['warn', 'error'] as const;
/** Nobody asks there; whatever comes was led astray. */
let elsewhere: CloudServer;
let cloud: CloudServer;

beforeEach(async () => {
  for (const method of SILENT) vi.spyOn(console, method).mockImplementation(() => {});
  [cloud, elsewhere] = await Promise.all([startCloudServer(), startCloudServer()]);
  return async () => {
    expect(elsewhere.calls).toEqual([]);
    await Promise.all([cloud[Symbol.asyncDispose](), elsewhere[Symbol.asyncDispose]()]);
    vi.restoreAllMocks();
  };
});

/** One life of the application with this data. */
function startLife({
  folder = makeTestFolder(),
  secrets = keyring(),
}: { folder?: string; secrets?: SecretBox } = {}) {
  const opened: string[] = [];
  const failures: Failure[] = [];
  const openInBrowser = vi.fn(async (address: string) => void opened.push(address));
  const revealWindow = vi.fn(async () => {});
  const account = createCloudAuthService({
    configuration: { apiBase: cloud.apiBase, webOrigin: cloud.webOrigin },
    userDataPath: folder,
    secrets,
    t: (id) => id,
    openInBrowser,
    revealWindow,
    onSignInFailed: (failure) => void failures.push(failure),
  });
  onTestFinished(account.dispose);
  const begin = () => account.startOAuth({ apiBase: cloud.apiBase });
  const request = (apiPath: string, init = {}) => account.requestSessionApi(cloud.apiBase, apiPath, init);
  const status = async () => (await account.readState()).status;
  return { ...account, folder, opened, openInBrowser, revealWindow, failures, begin, request, status };
}

async function signIn(life = startLife()) {
  await life.begin();
  const page = await cloud.signIn(life.opened.at(-1)!, ADA);
  expect(await page.text()).toContain('native.cloudSignIn.completed');
  return life;
}

/** Signed in at an earlier start. */
async function reopen(): Promise<ReturnType<typeof startLife>> {
  const { flush, dispose, folder } = await signIn();
  await flush();
  dispose();
  return startLife({ folder });
}

function keyring(store?: string | null): SecretBox {
  return createFakeRuntime(store === undefined ? {} : { secretStore: store }).runtime.secrets;
}

const sessionFiles = (folder: string) => readdirSync(folder).filter((name) => name.includes('session'));
const count = (call: string) => cloud.calls.filter((made) => made === call).length;

/** What a network, a proxy or the service itself can do to one call. */
const FAILURES: readonly (readonly [string, () => Omit<OrderedFailure, 'call'>])[] = [
  ['never arrives', () => ({ cut: 'before' })],
  ['is done, but its answer gets lost', () => ({ cut: 'after' })],
  ['is refused by a busy service', () => ({ status: 503 })],
  ['gets the page of a proxy', () => ({ page: 'Please accept our terms.' })],
  ['gets a page that asks for a password', () => ({ page: 'Log in to this network.', status: 401 })],
  ['is sent elsewhere', () => ({ redirect: `${elsewhere.apiBase}/auth/refresh` })],
];

describe.each(FAILURES)('when a call %s', (_, failure) => {
  test('a stored session stays, and holds again later', async () => {
    const life = await reopen();
    cloud.fail({ call: 'POST /auth/refresh', ...failure() });
    const session = await life.restoreSession(null);
    expect(session).toMatchObject({ user_email: ADA, status: 'offline-authenticated' });
    expect(sessionFiles(life.folder)).toHaveLength(1);
    expect(await life.restoreSession(null)).toMatchObject({ status: 'authenticated' });
    expect(await life.request('/organizations/')).toHaveLength(2);
  });

  test.each(['start', 'exchange'])('a sign-in says so, and the next one succeeds (%s)', async (step) => {
    const life = startLife();
    cloud.fail({ call: `POST /auth/desktop/${step}`, ...failure() });
    if (step === 'start') await expect(life.begin()).rejects.toThrow(/Unable to reach|503/);
    else {
      await life.begin();
      const page = await cloud.signIn(life.opened[0]!, ADA);
      expect(await page.text()).toContain('native.cloudSignIn.failed');
      expect(life.failures).toHaveLength(1);
    }
    expect(await life.status()).toBe('signed-out');
    await signIn(life);
    expect(await life.status()).toBe('authenticated');
  });

  test('signing out succeeds all the same', async () => {
    const life = await signIn();
    cloud.fail({ call: 'POST /auth/logout', ...failure() });
    await life.clearSession();
    expect([await life.status(), sessionFiles(life.folder)]).toEqual(['signed-out', []]);
  });

  test('a change is not believed to be done', async () => {
    const life = await signIn();
    cloud.fail({ call: 'DELETE /projects/none', times: 2, ...failure() });
    await expect(life.request('/projects/none', { method: 'DELETE' })).rejects.toThrow();
    expect(await life.readSession()).toMatchObject({ user_email: ADA });
  });
});

test('a session that the service has ended is gone, also here', async () => {
  const life = await reopen();
  cloud.endSessions();
  expect(await life.restoreSession(null)).toBeNull();
  expect([await life.status(), sessionFiles(life.folder)]).toEqual(['signed-out', []]);
  await expect(life.request('/organizations/')).rejects.toMatchObject({ code: 'SIGNED_OUT', status: 401 });
});

test('keys that end in the middle are renewed once for all who wait', async () => {
  const life = await signIn();
  cloud.expireAccess();
  const answers = await Promise.all([life.request('/organizations/'), life.request('/organizations/')]);
  expect(answers[0]).toEqual(answers[1]);
  expect(count('POST /auth/refresh')).toBe(1);
});

test('a session that comes after signing out is ended, too', async () => {
  const life = await reopen();
  const { promise, resolve } = Promise.withResolvers<void>();
  cloud.fail({ call: 'POST /auth/refresh', until: promise });
  cloud.fail({ call: 'POST /auth/logout', cut: 'before' });
  const restored = life.restoreSession(null);
  await vi.waitUntil(() => count('POST /auth/refresh') === 1);
  await life.clearSession();
  resolve();
  expect(await restored).toBeNull();
  await life.flush();
  expect([await life.status(), sessionFiles(life.folder)]).toEqual(['signed-out', []]);
  expect(count('POST /auth/logout')).toBe(2);
});

test.each([
  ['an answer without end', 'Meadow'.repeat(12 * 2 ** 20), 'CLOUD_ANSWER_UNREADABLE'],
  ['the page of a proxy', 'Blocked.', 'CLOUD_UNREACHABLE'],
])('%s to one request says nothing about the others', async (_, page, code) => {
  const life = await signIn();
  cloud.fail({ call: '/organizations/', page });
  await expect(life.request('/organizations/')).rejects.toMatchObject({ code });
  expect(await life.status()).toBe('authenticated');
});

test('two windows share one sign-in, and a closed page opens again', async () => {
  const life = startLife();
  await Promise.all([life.begin(), life.begin()]);
  expect(life.opened).toHaveLength(1);
  expect(await life.begin()).toEqual({ ok: true, pending: true });
  expect(life.opened).toEqual([life.opened[0], life.opened[0]]);
  await signIn(life);
  expect(count('POST /auth/desktop/start')).toBe(1);
});

test('a browser that does not open, or a user who refuses, leaves nothing behind', async () => {
  const life = startLife();
  life.openInBrowser.mockRejectedValueOnce(new Error('There is no browser.'));
  await expect(life.begin()).rejects.toThrow('There is no browser.');
  expect(await life.status()).toBe('signed-out');
  await life.begin();
  await cloud.signIn(life.opened[0]!, null);
  expect(life.failures).toEqual([{ message: 'The sign-in was cancelled in the browser.' }]);
  expect(count('POST /auth/desktop/start')).toBe(2);
  expect(await life.status()).toBe('signed-out');
});

test('a browser that never comes back takes nobody away from other work', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const life = startLife();
  await life.begin();
  vi.advanceTimersByTime(600_000);
  expect(life.failures).toMatchObject([{ code: 'CLOUD_SIGN_IN_EXPIRED' }]);
  expect(life.revealWindow).not.toHaveBeenCalled();
  await signIn(life);
  expect(life.revealWindow).toHaveBeenCalledOnce();
});

test('a sign-in that comes back after the computer has slept is refused, and its user hears why', async () => {
  const life = startLife();
  await life.begin();
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 600_000);
  await cloud.signIn(life.opened[0]!, ADA);
  expect(life.failures).toMatchObject([{ code: 'CLOUD_SIGN_IN_EXPIRED' }]);
  expect(count('POST /auth/desktop/exchange')).toBe(0);
});

test('only the service of this application signs people in', async () => {
  const life = startLife();
  await expect(life.startOAuth({ apiBase: elsewhere.apiBase })).rejects.toThrow('API base URL is invalid');
  await expect(life.request('https://elsewhere.test')).rejects.toThrow();
});

test.each([null, 'basic_text'])('with the keyring %j nobody is sent to the browser', async (store) => {
  const life = startLife({ secrets: keyring(store) });
  await expect(life.begin()).rejects.toMatchObject({ code: 'SECURE_STORAGE_UNAVAILABLE' });
  expect([life.opened, cloud.calls, await life.status()]).toEqual([[], [], 'signed-out']);
});

test('a locked keyring costs no session, and does not hinder signing out', async () => {
  const { folder } = await reopen();
  const locked = startLife({ folder, secrets: keyring(null) });
  await expect(locked.restoreSession(null)).rejects.toMatchObject({ code: 'SECURE_STORAGE_UNAVAILABLE' });
  const unlocked = startLife({ folder });
  expect(await unlocked.restoreSession(null)).toMatchObject({ user_email: ADA });
  await locked.clearSession();
  expect(sessionFiles(folder)).toEqual([]);
});

test('whoever signs out while the keyring still asks is signed out', async () => {
  const { folder } = await reopen();
  const secrets = keyring();
  const { promise: unlocked, resolve: unlock } = Promise.withResolvers<void>();
  const decrypt = vi.fn(async (bytes: Uint8Array) => {
    await unlocked;
    return secrets.decrypt(bytes);
  });
  const life = startLife({ folder, secrets: { ...secrets, decrypt } });
  const restored = life.restoreSession(null);
  await vi.waitUntil(() => decrypt.mock.calls.length === 1);
  await life.clearSession();
  unlock();
  expect([await restored, await life.status(), sessionFiles(folder)]).toEqual([null, 'signed-out', []]);
});

test('what is no session is set aside', async () => {
  const folder = makeTestFolder();
  writeFileSync(path.join(folder, 'desktop-cloud-session.json'), '{"refresh_token": "in the clear"}');
  const life = startLife({ folder });
  expect(await life.status()).toBe('signed-out');
  expect(sessionFiles(folder)).toEqual([expect.stringMatching(/\.corrupt\.\d+$/)]);
});

test('a full disk signs nobody out', async () => {
  const life = await reopen();
  const file = path.join(life.folder, 'desktop-cloud-session.json');
  await life.readState();
  rmSync(file);
  mkdirSync(path.join(file, 'in the way'), { recursive: true });
  expect(await life.restoreSession(null)).toMatchObject({ status: 'authenticated' });
  await life.request('/organizations/'); // from now on the first key is spent
  rmSync(file, { recursive: true });
  await life.flush();
  expect(await startLife({ folder: life.folder }).restoreSession(null)).toMatchObject({ user_email: ADA });
  expect(readFileSync(file, 'utf8')).not.toMatch(/refresh-|ada/);
});

test('a request is never repeated for somebody else, and only where that does no harm', async () => {
  const life = await signIn();
  const ask = async (apiPath: string, init: object, email: string) => {
    const { promise, resolve } = Promise.withResolvers<void>();
    cloud.fail({ call: apiPath, until: promise });
    const asked = life.request(apiPath, init).catch((error: Failure) => error.code);
    const before = cloud.calls.length;
    await vi.waitUntil(() => cloud.calls.slice(before - 1).some((call) => call.includes(apiPath)));
    await life.begin();
    await cloud.signIn(life.opened.at(-1)!, email);
    resolve();
    return asked;
  };
  const key = { 'idempotency-key': '3F2504E0-4F89-41D3-9A0C-0305E82C3301' };
  const project = { method: 'POST', body: '{"name":"Garden"}' };
  expect(await ask('/organizations/', {}, ADA)).toHaveLength(2);
  expect(await ask('/projects/', project, ADA)).toBe('SESSION_CHANGED');
  expect(await ask('/projects/', { ...project, headers: key }, ADA)).not.toBe('SESSION_CHANGED');
  expect(await ask('/organizations/', {}, 'ben@example.test')).toBe('SESSION_CHANGED');
});

test('a conversation with a model streams, and ends with the session', async () => {
  const life = await signIn();
  const body = JSON.stringify({ model: 'echo', messages: [{ role: 'user', content: 'Hello meadow' }] });
  const ask = () => life.openAgentStream(cloud.apiBase, body, { requestId: 'one' });
  expect(await (await ask()).response.text()).toContain('meadow');
  const { response } = await ask();
  await life.clearSession();
  await expect(response.text()).rejects.toThrow();
  await expect(ask()).rejects.toMatchObject({ code: 'SIGNED_OUT' });
});
