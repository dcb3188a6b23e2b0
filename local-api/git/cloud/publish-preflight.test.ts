/*
 * Runs the preflight against real repositories in temporary folders, once for each kind of tip and
 * once for a project below the top of its repository. The helpers work on the shared root, which
 * is made anew with one empty commit before each test.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import { resolveGitRepositoryIdentity, type GitRepository } from '../repository-identity.ts';
import { runTestGit } from '../test-git.ts';
import { assertPublishable } from './publish-preflight.ts';

/**
 * Read at each call of git, so the shallow case can point the helpers at its copy by assigning it.
 */
let root: string;
const git = (...args: readonly string[]) => runTestGit(root, args);
const commit = (message = 'Change') => git('commit', '--quiet', '--allow-empty', '--message', message);
beforeEach(() => {
  root = makeTestFolder();
  git('init', '--quiet');
  commit();
});

/**
 * 130 bytes long. Ten of them make 1300, more than the 512 that a pointer may have, so that file
 * counts as text.
 */
const POINTER = `version https://git-lfs.github.com/spec/v1\noid sha256:${'a'.repeat(64)}\nsize 12345\n`;
/**
 * The umlauts and brackets show that a name survives the way from the search to the reading of the
 * file.
 */
function add(text: string): void {
  mkdirSync(path.join(root, 'films'), { recursive: true });
  writeFileSync(path.join(root, 'films/Größe [1].mp4'), text);
  git('add', '--all');
  commit();
}
/**
 * Both branches get a commit of their own; otherwise git would only move main forward and make no
 * merge commit.
 */
function merge(): void {
  git('checkout', '--quiet', '-b', 'side');
  commit('Aside');
  git('checkout', '--quiet', 'main');
  commit();
  git('merge', '--quiet', '--no-edit', 'side');
}

test.each<[tip: string, code: string | null, prepare: () => void]>([
  ['with a merge in its history', null, () => (merge(), commit())],
  ['that is a merge', 'MERGE_TIP_UNSUPPORTED', merge],
  ['with a file that Git LFS keeps elsewhere', 'LFS_UNSUPPORTED', () => add(POINTER)],
  ['with a text about such files', null, () => add(POINTER.repeat(10))],
  ['with the beginning of one', null, () => add(POINTER.replace('oid', 'id'))],
  [
    'of a shallow clone',
    'SHALLOW_UNSUPPORTED',
    () => {
      commit();
      const copy = path.join(makeTestFolder(), 'copy');
      // Git ignores the depth for a plain local path, hence the file address.
      git('clone', '--quiet', '--depth=1', `file://${root}`, copy);
      root = copy;
    },
  ],
])('a commit %s is refused with %j before a project is created', async (_, code, prepare) => {
  prepare();
  const repository = (await resolveGitRepositoryIdentity(root)) as GitRepository;
  // Turns a refusal into a value. Success gives undefined, which becomes the null of the table.
  const refused = await assertPublishable(repository, git('rev-parse', 'HEAD'), null).catch(
    (error: unknown) => error,
  );
  expect((refused as { code?: string } | undefined)?.code ?? null).toBe(code);
});

test('more than the folder is published only when the user has agreed to the upper one', async () => {
  add('film');
  const repository = (await resolveGitRepositoryIdentity(path.join(root, 'films'))) as GitRepository;
  const head = git('rev-parse', 'HEAD');
  await expect(assertPublishable(repository, head, null)).rejects.toThrow(path.basename(root));
  await assertPublishable(repository, head, path.basename(root));
});
