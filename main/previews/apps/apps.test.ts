import { renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { Page } from '#runtime/port.ts';
import { loadAppPreviewContext } from './app-context.ts';
import { createAppPreviewRuntime, type AppRequest } from './app-preview-runtime.ts';
import { createAppTrust, type AppTrust } from './app-trust.ts';

let rootPath: string;
beforeEach(() => {
  rootPath = makeTestFolder();
  write('server.js', "require('http').createServer((_, answer) => answer.end()).listen(process.env.PORT);");
  write('shop.marrovekapp', describeApp(['node', 'server.js']));
});
const write = (name: string, text: string) => writeFileSync(path.join(rootPath, name), text);
const describeApp = (command: readonly string[]) =>
  JSON.stringify({
    type: 'marrovek.app',
    version: 1,
    launch: { kind: 'local-server', command, url: 'http://localhost:${port}/' },
  });

function startApps(ensureTrusted: AppTrust['ensureTrusted']) {
  const apps = createAppPreviewRuntime({
    trust: { ensureTrusted },
    scriptRuntime: { program: process.execPath, variable: null },
    readEnvironment: async () => process.env,
    openAddress: async () => {},
    onStateChange() {},
  });
  onTestFinished(apps.closeAll);
  return apps;
}
const one = { id: 1 } as Page;
const other = { id: 2 } as Page;

test('two windows show the same app, which ends with the last of them and comes back to its port', async () => {
  const ensureTrusted = vi.fn(async () => false);
  const apps = startApps(ensureTrusted);
  const request = { rootPath, path: './shop.marrovekapp' };
  const states = await Promise.all([apps.start(one, request), apps.start(other, request)]);
  expect(states.map(({ runtimeId }) => runtimeId)).toEqual([states[0].runtimeId, states[0].runtimeId]);
  expect(ensureTrusted).toHaveBeenCalledOnce();

  const answers = () => fetch(`http://127.0.0.1:${states[0].port}`).then(({ ok }) => ok);
  await apps.closeSessionsForWindow(one.id);
  expect(await answers()).toBe(true);
  expect(() => apps.getLogs(one, request)).toThrow('belongs to another window');
  await apps.closeSessionsForWorkspaceRoot(other.id, rootPath);
  await expect(answers()).rejects.toThrow();
  // What its pages have stored in the browser belongs to its port.
  expect((await apps.start(one, request)).port).toBe(states[0].port);
});

test('an app that writes in colours can be read', async () => {
  write(
    'server.js',
    String.raw`require('http').createServer((_, answer) => answer.end())
    .listen(process.env.PORT, () => console.log('\x1b[32mready\x1b[0m'));`,
  );
  const apps = startApps(async () => false);
  const request = { rootPath, path: 'shop.marrovekapp' };
  await apps.start(one, request);
  await expect.poll(() => apps.getLogs(one, request)).toContain('\nready\n');
});

test('an app ends when its file is renamed, since nobody could find it again', async () => {
  const apps = startApps(async () => false);
  const { port } = await apps.start(one, { rootPath, path: 'shop.marrovekapp' });
  renameSync(path.join(rootPath, 'shop.marrovekapp'), path.join(rootPath, 'store.marrovekapp'));
  await expect.poll(() => fetch(`http://127.0.0.1:${port}`).catch(() => null)).toBeNull();
});

test.each([
  ['stops the app', (apps, request) => apps.stop(one, request)],
  ['closes', (apps) => apps.closeSessionsForWindow(one.id)],
] satisfies [string, (apps: ReturnType<typeof startApps>, request: AppRequest) => Promise<unknown>][])(
  'a window that %s does not wait for the answer to its question, and then nothing starts',
  async (_, leave) => {
    const question = Promise.withResolvers<boolean>();
    const ensureTrusted = vi.fn(() => question.promise);
    const apps = startApps(ensureTrusted);
    const request = { rootPath, path: 'shop.marrovekapp' };
    const starting = apps.start(one, request);
    await vi.waitFor(() => expect(ensureTrusted).toHaveBeenCalled());
    await leave(apps, request);
    question.resolve(false);
    await expect(starting).rejects.toThrow('cancelled');
    expect(apps.getLogs(other, request)).toBe('');
  },
);

test('the user is asked again when something else would run, and only then', async () => {
  const { runtime, user } = createFakeRuntime();
  const trustFile = path.join(makeTestFolder(), 'trust.json');
  const packageWith = (scripts: object) => write('package.json', JSON.stringify({ scripts }));
  /** Each time as after a new start of the application. */
  const isAsked = async () => {
    const trust = createAppTrust(trustFile, { dialogs: runtime.dialogs, windowOf: () => null }, (id) => id);
    return trust.ensureTrusted(one, await loadAppPreviewContext(rootPath, 'shop.marrovekapp'));
  };
  write('shop.marrovekapp', describeApp(['npm', 'start']));
  packageWith({ start: 'node a.js' });
  user.answerNext(1);
  await expect(isAsked()).rejects.toThrow('cancelled');
  expect(user.boxes[0]?.default).toBe(1); // a key that was meant for something else runs nothing
  for (const change of [
    () => {},
    () => packageWith({ start: 'node b.js' }),
    () => packageWith({ start: 'node b.js', prestart: 'node c.js' }),
    () => write('shop.marrovekapp', `${describeApp(['npm', 'start'])}\n`),
  ]) {
    change();
    user.answerNext(0);
    expect(await isAsked()).toBe(true);
    expect(await isAsked()).toBe(false);
  }
  packageWith({ start: 'node b.js', prestart: 'node c.js', test: 'node d.js' });
  expect(await isAsked()).toBe(false);
});
