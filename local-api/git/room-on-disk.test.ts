/*
 * Checks on a small disk of its own that git operations refuse to start when their files would not
 * fit, and that they work once there is room. `openRepository` mounts the disk and hands out the
 * helpers; each test prepares its changes first, then calls `fill`, expects refusals and unchanged
 * files, and goes on after `makeRoom`.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { readFileSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, type TestContext } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { discardAllWorkspaceGitChanges } from './changes/discard-changes.ts';
import { runTestGit } from './test-git.ts';
import { restoreWorkspaceGitStash, stashWorkspaceGitChanges } from './stash/stash-changes.ts';
import { checkoutWorkspaceGitBranch } from './changes/switch-branch.ts';
import { abortWorkspaceGitOperation } from './unfinished/git-operation.ts';

/** A repository on a disk of its own, with two long texts. */
function openRepository({ skip }: TestContext) {
  const disk = makeTestFolder();
  const mounting = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=6m', 'tmpfs', disk]);
  // The status is null when there is no `mount` to start, which skips the test as well.
  skip(mounting.status !== 0, 'this user or system may not mount a disk of its own');
  onTestFinished(() => void execFileSync('umount', [disk]));
  const git = (...args: readonly string[]) => runTestGit(disk, args);
  const at = (name: string) => path.join(disk, name);
  const read = (name: string) => readFileSync(at(name), 'utf8');
  // Makes 600,000 characters. Being random, they still take about half of that when git compresses
  // them.
  const write = (name: string, text = randomBytes(300_000).toString('hex')) => writeFileSync(at(name), text);
  git('init', '--quiet');
  git('config', 'user.name', 'Ada');
  git('config', 'user.email', 'ada@example.org');
  // Keeps the file that fills the disk out of commits, stashes and the status.
  write('.gitignore', 'film');
  write('plan.md');
  write('list.md');
  git('add', '--all');
  git('commit', '--quiet', '--message=First');
  const fill = () => {
    const { bavail, bsize } = statfsSync(disk);
    // The 500,000 bytes left are too few for one long text, but enough for git's small notes.
    writeFileSync(at('film'), Buffer.alloc(bavail * bsize - 500_000));
  };
  return { disk, git, read, write, fill, makeRoom: () => rmSync(at('film')) };
}
const FULL = /no space left/;

test('on a full disk, git takes no file away that it could not write anew', async (context) => {
  const { disk, git, read, write, fill, makeRoom } = openRepository(context);
  git('switch', '--quiet', '--create=other');
  write('list.md');
  git('commit', '--quiet', '--all', '--message=Other');
  git('switch', '--quiet', 'main');
  write('plan.md', 'Sow the beans');
  fill();

  const list = read('list.md');
  const switchTo = (branchName: string) => checkoutWorkspaceGitBranch(disk, { branchName });
  await expect(stashWorkspaceGitChanges(disk)).rejects.toThrow(FULL);
  await expect(discardAllWorkspaceGitChanges(disk)).rejects.toThrow(FULL);
  await expect(switchTo('other')).rejects.toThrow(FULL);
  // A wrong name must not pass for a lack of room. `assertRoomFor` counts no files when git can't
  // compare, and its 262,144 bytes for notes fit into what is left.
  await expect(switchTo('nowhere')).rejects.toThrow('Cannot find that branch');
  expect(read('plan.md')).toBe('Sow the beans');
  expect(read('list.md')).toBe(list);

  makeRoom();
  // Makes the entry large. With the short plan alone, restoring it would fit on the full disk.
  write('list.md');
  await stashWorkspaceGitChanges(disk);
  expect(git('status', '--short')).toBe('');
  fill();
  await expect(restoreWorkspaceGitStash(disk)).rejects.toThrow(FULL);
  expect(git('status', '--short')).toBe('');
  makeRoom();
  // False means that the entry has left the stash.
  expect(await restoreWorkspaceGitStash(disk)).toBe(false);
  expect(read('plan.md')).toBe('Sow the beans');
});

test('a merge can be given up once there is room, also after it was tried on a full disk', async (context) => {
  const { disk, git, read, write, fill, makeRoom } = openRepository(context);
  const [plan, list] = [read('plan.md'), read('list.md')];
  git('switch', '--quiet', '--create=other');
  write('list.md', 'Beans');
  write('plan.md', 'Theirs');
  git('commit', '--quiet', '--all', '--message=Other');
  git('switch', '--quiet', 'main');
  // Both branches now change the only line of the plan, so the merge stops for a conflict, while
  // the short list is taken over without one.
  write('plan.md', `Mine\n${plan}`);
  git('commit', '--quiet', '--all', '--message=Mine');
  expect(() => git('merge', 'other')).toThrow();
  fill();
  // Giving up has to write both long texts again, far more than the room left.
  await expect(abortWorkspaceGitOperation(disk)).rejects.toThrow(FULL);
  makeRoom();
  await abortWorkspaceGitOperation(disk);
  expect(read('list.md')).toBe(list);
  expect(git('status', '--short')).toBe('');
});
