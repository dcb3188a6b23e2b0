import { afterEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { isCloudRepository } from '#shared/cloud/cloud-address.ts';
import { startCloudServer } from '../../../e2e/cloud-server.ts';
import { createExternalNavigationService } from '../../platform/external-navigation.ts';
import { createTrustedIpcMain } from '../../trusted-ipc.ts';
import { startCloudAccount } from './account.ts';

afterEach(() => void vi.unstubAllEnvs());

async function openPage(cloud: { readonly apiBase: string; readonly webOrigin: string } | null) {
  vi.stubEnv('DESKTOP_CLOUD_API_URL', cloud?.apiBase);
  vi.stubEnv('DESKTOP_CLOUD_WEB_URL', cloud?.webOrigin);
  const fake = createFakeRuntime({ folder: makeTestFolder(), started: true });
  const { runtime } = fake;
  const ipc = createTrustedIpcMain(runtime.requests, runtime.pageAddress('index.html'));
  const account = startCloudAccount({
    runtime,
    ipc,
    userDataPath: makeTestFolder(),
    locale: { t: (id: string) => id } as never,
    platform: { externalNavigation: createExternalNavigationService(runtime.system) },
    windows: {
      createOrRevealWindow: async () => runtime.windows()[0]!,
      join() {},
      quitting: { join() {} } as never,
    },
  });
  return { ...fake, account, ipc, page: await fake.openPage() };
}

test('on this computer, only the service that was set is the cloud', async () => {
  await using cloud = await startCloudServer();
  const [own, other] = [`${new URL(cloud.apiBase).origin}/git/p1.git`, 'http://localhost/git/notes.git'];
  await openPage(cloud);
  expect([own, other].map((address) => isCloudRepository(address))).toEqual([true, false]);
  await openPage(null);
  expect([own, other].map((address) => isCloudRepository(address))).toEqual([false, false]);
});

test('without a service pages are told of none', async () => {
  const { account, ipc } = await openPage(null);
  expect([account, ipc.isAnswered('cloud:read-configuration')]).toEqual([null, false]);
});

test('a page asks in the name of its user, and never chooses another host', async () => {
  await using cloud = await startCloudServer();
  const { page, opened } = await openPage(cloud);
  const { apiBase: apiBaseUrl } = cloud;
  await page.request('cloud-session:start-oauth', { apiBaseUrl });
  await cloud.signIn(opened[0]!.target, 'ada@example.test');
  expect(page.received.map(({ channel }) => channel)).toContain('cloud-session:changed');
  expect(JSON.stringify(page.received)).not.toMatch(/refresh-|eyJ/);

  const ask = (change: object) =>
    page.request('cloud:session-api-request', { apiBaseUrl, path: '/organizations/', ...change });
  const headers = { Authorization: 'Bearer mine', 'X-Try': 1, Range: null };
  expect(await ask({ method: ' get ', headers, body: {} })).toMatchObject({ ok: true });
  expect(await ask({ path: '/none' })).toMatchObject({
    ok: false,
    error: { status: 404, code: 'not_found', message: 'Request failed (404): There is no GET /none.' },
  });
  const made = cloud.calls.length;
  for (const change of [
    { path: '//elsewhere.test/' },
    { path: 'none' },
    { apiBaseUrl: 'https://elsewhere.test' },
  ]) {
    expect(await ask(change)).toMatchObject({ ok: false });
  }
  await expect(page.request('cloud:access-point-semantics', { accessKey: ' ' })).rejects.toThrow(
    'key is required',
  );
  expect(cloud.calls).toHaveLength(made);
});

test('the key of a remote is tried where the remote is, and then at our service', async () => {
  await using cloud = await startCloudServer();
  await using other = await startCloudServer();
  const { page } = await openPage(cloud);
  const failing = page.request('cloud:access-point-list-directory', {
    accessKey: 'garden',
    path: '///notes',
    remoteUrl: `${other.webOrigin}/git/ap/garden.git`,
    apiBaseUrl: cloud.apiBase,
  });
  await expect(failing).rejects.toThrow(/^Unable to load Cloud contents from the Git remote. Tried .+ ; .+/);
  const call = 'GET /ap-fs/ls?path=notes&include_hidden=true&include_size=true';
  expect([other.calls, cloud.calls]).toEqual([[call], [call]]);
});
