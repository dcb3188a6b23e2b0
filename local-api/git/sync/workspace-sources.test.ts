import { existsSync } from 'node:fs';
import { mkdir, readdir, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import { getWorkspaceCommitCount } from '../status/commit-count.ts';
import { readWorkspaceMarrovekRemote } from './marrovek-remote.ts';
import { runTestGit } from '../test-git.ts';
import {
  readConfigError,
  readMarrovekWorkspaceConfig,
  writeMarrovekWorkspaceConfig,
} from './workspace-config.ts';

let root: string;
beforeEach(() => void (root = makeTestFolder()));

const git = (...args: readonly string[]) => runTestGit(root, args);
const commit = () => git('commit', '--quiet', '--allow-empty', '-m', 'Change');

test('commits are counted where there are some', async () => {
  expect(await getWorkspaceCommitCount(root)).toBe(0);
  git('init', '--quiet');
  expect(await getWorkspaceCommitCount(root)).toBe(0);
  commit();
  commit();
  expect(await getWorkspaceCommitCount(root)).toBe(2);
  expect(await getWorkspaceCommitCount(path.join(root, 'missing'))).toBe(0);
});

test('looking at a folder from elsewhere runs no program that it names', async () => {
  git('init', '--quiet');
  commit();
  const first = git('rev-parse', 'HEAD');
  commit();
  await rm(path.join(root, '.git/objects', first.slice(0, 2), first.slice(2)));
  git('config', 'core.repositoryFormatVersion', '1');
  git('config', 'extensions.partialClone', 'origin');
  git('config', 'remote.origin.url', root);
  git('config', 'remote.origin.uploadPack', `touch ${root}/pwned;`);
  git('config', 'protocol.allow', 'always');
  expect(await getWorkspaceCommitCount(root)).toBe(0);
  expect(existsSync(path.join(root, 'pwned'))).toBe(false);
});

test.each([
  [[], null],
  [['https://github.com/ada/notes.git'], null],
  [['https://git.example/git/notes.git'], null],
  [['https://LocalHost:8443/git/p1.git'], ['https://localhost:8443', 'p1', null]],
  [['http://localhost/git/p1/scopes/s_1.git'], ['http://localhost', 'p1', 's_1']],
  [
    ['http://localhost/git/ap/secret-key.git', 'http://localhost/git/p1.git'],
    ['http://localhost', 'p1', null],
  ],
  [['http://localhost/git/p1.git', 'http://localhost/git/p2.git'], null],
  [['http://ada:secret@localhost/git/p1.git'], null],
])('remotes %j lead to the cloud project %j', async (addresses, project) => {
  git('init', '--quiet');
  for (const [index, address] of addresses.entries()) git('remote', 'add', `remote${index}`, address);
  const [origin, projectId, scopeId] = project ?? [];
  expect(await readWorkspaceMarrovekRemote(root)).toEqual(project && { origin, projectId, scopeId });
});

test('a configuration of an old version fills the places of the new one', async () => {
  expect(await readConfigError(root)).toBeNull();
  await mkdir(path.join(root, '.marrovek'));
  const write = (text: string) => writeFile(path.join(root, '.marrovek/config.json'), text);
  await write('');
  expect(await readMarrovekWorkspaceConfig(root)).toEqual({
    version: 3,
    sync: { sourceOfTruth: { service: 'github', remote: null, branch: null } },
    git: { primaryRemote: null, watchedBranch: null },
    backup: { enabled: false, service: 'github', remote: null, branch: null },
  });
  await write(
    JSON.stringify({
      version: '2',
      git: { primaryRemote: ' a ', own: 1 },
      backup: { service: 'marrovek', branch: 'b' },
    }),
  );
  expect(await readMarrovekWorkspaceConfig(root)).toEqual({
    version: 3,
    sync: { sourceOfTruth: { service: 'marrovek', remote: 'a', branch: null } },
    git: { primaryRemote: 'a', watchedBranch: null, own: 1 },
    backup: { enabled: false, service: 'marrovek', remote: 'a', branch: 'b' },
  });
  await write('{"version":4}');
  expect(await readConfigError(root)).toBe(
    'Unable to parse MarroVek config: Unsupported MarroVek config version: 4',
  );
  await rm(path.join(root, '.marrovek'), { recursive: true });
  await symlink(tmpdir(), path.join(root, '.marrovek'));
  expect(await readConfigError(root)).toContain('must be a real directory');
});

test('the configuration is written whole, and only into the folder itself', async () => {
  const file = path.join(root, '.marrovek/config.json');
  const config = { git: { primaryRemote: ' up ', own: 1 }, other: 2 };
  const written = await writeMarrovekWorkspaceConfig(root, config);
  expect(written).toMatchObject({
    version: 3,
    git: { primaryRemote: 'up', own: 1 },
    backup: { remote: 'up' },
  });
  expect(await readMarrovekWorkspaceConfig(root)).toEqual(written);
  await writeFile(file, 'damaged');
  await writeMarrovekWorkspaceConfig(root, config);
  expect((await stat(file)).mode & 0o777).toBe(0o600);
  await expect(writeMarrovekWorkspaceConfig(root, { version: 4 })).rejects.toThrow('Unsupported');

  const elsewhere = makeTestFolder();
  await rm(path.join(root, '.marrovek'), { recursive: true });
  await symlink(elsewhere, path.join(root, '.marrovek'));
  await expect(writeMarrovekWorkspaceConfig(root, config)).rejects.toThrow('must be a real directory');
  expect(await readdir(elsewhere)).toEqual([]);
});
