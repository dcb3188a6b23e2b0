import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { configureWorkspaceCloudRemote, removeWorkspaceGitRemote } from './cloud-remote-actions.ts';
import { normalizeGitRemoteName, normalizeGitRemoteUrl } from './cloud-remote-address.ts';
import { runTestGit } from './run-test-git.ts';
import { getWorkspaceGitStatus } from './workspace-git-status.ts';

let root: string;
let vault: string;
let userConfig: string;
beforeEach(() => {
  root = makeTestFolder();
  const home = makeTestFolder();
  vault = path.join(home, 'vault');
  userConfig = path.join(home, 'config');
  vi.stubEnv('GIT_CONFIG_GLOBAL', userConfig);
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1');
  const keep = `!f() { case $1 in store) cat >${vault};; get) cat ${vault};; erase) rm -f ${vault};; esac; }; f`;
  writeFileSync(userConfig, `[credential]\n\thelper = "${keep}"\n`);
});
afterEach(() => {
  vi.unstubAllEnvs();
});

/** Opens for one password only. Gives the address of a project there. */
async function startServer(password: string): Promise<string> {
  const server = createServer((request, response) => {
    const [, secret] = atob(request.headers.authorization?.slice('Basic '.length) ?? '').split(':');
    response.writeHead(secret === password ? 200 : 401, { 'WWW-Authenticate': 'Basic realm="cloud"' }).end();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  return `http://127.0.0.1:${port}/git/p1.git`;
}

const address = () => runTestGit(root, ['remote', 'get-url', 'marrovek']);

test('a folder is tied to its project on the cloud, and untied', async () => {
  const url = await startServer('secret');
  await configureWorkspaceCloudRemote(root, url, ' marrovek ', 'secret');
  const tied = await getWorkspaceGitStatus(root);
  expect(tied.remotes).toMatchObject([{ name: 'marrovek', fetchUrl: url }]);
  expect(tied.effectiveHosting).toMatchObject({ kind: 'marrovek-cloud', identity: { label: 'p1' } });
  expect(readFileSync(vault, 'utf8')).toContain(
    'path=git/p1.git\nusername=f-bhhprela-fxnuv\npassword=secret\n',
  );

  await removeWorkspaceGitRemote(root);
  expect(address).toThrow('No such remote');
  expect(existsSync(vault)).toBe(false);
  await removeWorkspaceGitRemote(root);
});

test('the credentials of other servers are found as before', async () => {
  const store = path.join(path.dirname(vault), 'store');
  writeFileSync(store, 'https://ada:hub@github.com\n');
  const keep = readFileSync(userConfig, 'utf8');
  writeFileSync(userConfig, `${keep}\n[credential]\n\thelper = store --file=${store}\n`);
  await configureWorkspaceCloudRemote(root, await startServer('secret'), 'marrovek', 'secret');
  expect(readFileSync(store, 'utf8')).toBe('https://ada:hub@github.com\n');
  rmSync(vault);
  const input = 'protocol=https\nhost=github.com\npath=ada/notes.git\n\n';
  const found = execFileSync('git', ['credential', 'fill'], { cwd: root, input, encoding: 'utf8' });
  expect(found).toContain('password=hub');
});

test('a refused credential is forgotten, and the remote leads where it did', async () => {
  const url = await startServer('secret');
  runTestGit(root, ['init', '--quiet']);
  await expect(configureWorkspaceCloudRemote(root, url, 'marrovek', 'wrong')).rejects.toThrow(
    /^Unable to configure Cloud remote: (?!.*wrong)/s,
  );
  expect(existsSync(vault)).toBe(false);
  expect(address).toThrow('No such remote');
  runTestGit(root, ['remote', 'add', 'marrovek', 'https://example.org/before']);
  await expect(configureWorkspaceCloudRemote(root, url, 'marrovek', 'wrong')).rejects.toThrow();
  expect(address()).toBe('https://example.org/before');
});

test('a credential is not kept in plain text', async () => {
  writeFileSync(userConfig, `[credential]\n\thelper = store --file=${vault}\n`);
  vi.spyOn(process, 'platform', 'get').mockReturnValue('linux');
  const tying = configureWorkspaceCloudRemote(root, 'https://cloud.example/git/p1.git', 'marrovek', 'secret');
  await expect(tying).rejects.toThrow(
    'Unable to configure Cloud remote: No secure Git credential helper is configured.',
  );
  vi.restoreAllMocks();
  expect(existsSync(vault)).toBe(false);
  expect(address).toThrow('No such remote');
  const split = 'secret\nhost=other.example';
  await expect(
    configureWorkspaceCloudRemote(root, 'https://cloud.example/git/p1.git', 'marrovek', split),
  ).rejects.toThrow('single line');
});

test.each([
  [undefined, 'Remote URL is required.'],
  ['cloud', 'Remote URL is invalid.'],
  ['ssh://cloud.example/git/p1.git', 'Remote URL must use http or https.'],
  ['https://ada@cloud.example/git/p1.git', 'Remote URL must not contain credentials or query data.'],
  ['https://cloud.example/git/p1.git?a', 'Remote URL must not contain credentials or query data.'],
  ['https://cloud.example/git/a/b.git', 'Remote URL is not a MarroVek Git endpoint.'],
  ['https://cloud.example/git/ap/key.git', 'Remote URL is not a MarroVek Git endpoint.'],
])('the address %j is refused', (url, message) => {
  expect(() => normalizeGitRemoteUrl(url)).toThrow(message);
});

test('a remote has a name that git cannot misread', () => {
  for (const name of ['-x', '', 'a b', 'a'.repeat(41)]) {
    expect(() => normalizeGitRemoteName(name), name).toThrow('Remote name is invalid.');
  }
});
