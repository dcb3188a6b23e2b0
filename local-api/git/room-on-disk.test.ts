import { execFileSync, spawnSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { readFileSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { discardAllWorkspaceGitChanges } from './changes/discard-changes.ts';
import { runTestGit } from './test-git.ts';
import { restoreWorkspaceGitStash, stashWorkspaceGitChanges } from './stash/stash-changes.ts';
import { checkoutWorkspaceGitBranch } from './changes/switch-branch.ts';

test('on a full disk, git takes no file away that it could not write anew', async ({ skip }) => {
  const disk = makeTestFolder();
  const mounting = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=6m', 'tmpfs', disk]);
  skip(mounting.status !== 0, 'this user or system may not mount a disk of its own');
  onTestFinished(() => void execFileSync('umount', [disk]));
  const git = (...args: readonly string[]) => runTestGit(disk, args);
  const at = (name: string) => path.join(disk, name);
  const write = (name: string) => writeFileSync(at(name), randomBytes(300_000).toString('hex'));
  git('init', '--quiet');
  git('config', 'user.name', 'Ada');
  git('config', 'user.email', 'ada@example.org');
  writeFileSync(at('.gitignore'), 'film');
  write('plan.md');
  write('list.md');
  git('add', '--all');
  git('commit', '--quiet', '--message=First');
  git('switch', '--quiet', '--create=other');
  write('list.md');
  git('commit', '--quiet', '--all', '--message=Other');
  git('switch', '--quiet', 'main');
  writeFileSync(at('plan.md'), 'Sow the beans');
  const fill = () => {
    const { bavail, bsize } = statfsSync(disk);
    writeFileSync(at('film'), Buffer.alloc(bavail * bsize - 500_000));
  };
  fill();

  const list = readFileSync(at('list.md'), 'utf8');
  const full = /no space left/;
  await expect(stashWorkspaceGitChanges(disk)).rejects.toThrow(full);
  await expect(discardAllWorkspaceGitChanges(disk)).rejects.toThrow(full);
  await expect(checkoutWorkspaceGitBranch(disk, { branchName: 'other' })).rejects.toThrow(full);
  await expect(checkoutWorkspaceGitBranch(disk, { branchName: 'nowhere' })).rejects.toThrow('Cannot find');
  expect(readFileSync(at('plan.md'), 'utf8')).toBe('Sow the beans');
  expect(readFileSync(at('list.md'), 'utf8')).toBe(list);

  rmSync(at('film'));
  write('list.md');
  await stashWorkspaceGitChanges(disk);
  expect(git('status', '--short')).toBe('');
  fill();
  await expect(restoreWorkspaceGitStash(disk)).rejects.toThrow(full);
  expect(git('status', '--short')).toBe('');
  rmSync(at('film'));
  expect(await restoreWorkspaceGitStash(disk)).toBe(false);
  expect(readFileSync(at('plan.md'), 'utf8')).toBe('Sow the beans');
});
