/*
 * Checks the status of a workspace against real repositories, from a folder without git to merges,
 * remotes, worktrees, submodules and shallow clones. Each test brings a temporary folder into a
 * certain state with git, reads the status, and compares entries, groups, counts and possible
 * actions. Some states are staged by damaging files inside ".git", others by putting a script
 * named "git" in front of the real one on the PATH, which makes timing problems happen on purpose.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { GitStatusEntry, WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import { makeTestFolder } from '../../test-folder.ts';
import { normalizeCommitMessage } from '../changes/commit-message.ts';
import { repairIndex } from '../unfinished/repair-index.ts';
import { resolveGitRepositoryIdentity } from '../repository-identity.ts';
import { runTestGit } from '../test-git.ts';
import { stageAllWorkspaceGitChanges } from '../changes/stage-changes.ts';
import { getWorkspaceGitStatus } from './workspace-git-status.ts';

let root: string;
beforeEach(() => void (root = makeTestFolder()));

/**
 * Reads the status only after staging has succeeded; a refusal rejects before that.
 */
async function stageAll(folder: string) {
  await stageAllWorkspaceGitChanges(folder);
  return getWorkspaceGitStatus(folder);
}

const git = (...args: readonly string[]) => runTestGit(root, args);

/**
 * The name doubles as the text unless another is given, so that different files also differ in
 * content.
 */
function write(name: string, text = name): void {
  const file = path.join(root, name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, text);
}

/**
 * Takes along everything else that was written before, not just the named file. Several tests
 * prepare many files and let one call commit them.
 */
function commit(name: string, text = name): void {
  write(name, text);
  git('add', '--all');
  git('commit', '--quiet', '-m', `Change ${name}`);
}

/**
 * One short row for each entry, with "." for a side without change as git prints it. A rename has
 * four parts, the old name before the new.
 */
const show = (entries: readonly GitStatusEntry[]) =>
  entries.map(({ staged, unstaged, status, path: name, oldPath }) => [
    `${staged ?? '.'}${unstaged ?? '.'}`,
    status,
    ...(oldPath === null ? [name] : [oldPath, name]),
  ]);
/**
 * A group that is not shown has no key at all, so comparing the whole object also proves which
 * groups are absent.
 */
const groups = ({ sourceControl }: WorkspaceGitStatus) =>
  Object.fromEntries(
    sourceControl.groups.map(({ id, resources }) => [id, resources.map(({ path: p }) => p)]),
  );

test('a folder without a repository says so', async () => {
  const status = await getWorkspaceGitStatus(root);
  expect(status).toMatchObject({ isRepo: false, branch: null, syncTarget: null, entries: [] });
  expect(status.effectiveHosting).toMatchObject({ ready: false, reason: 'no-repository' });
  expect(status.sourceControl.remote.state).toBe('no-repository');
  await expect(stageAllWorkspaceGitChanges(root)).rejects.toThrow(
    /^Unable to stage all changes: fatal: not a git repository/,
  );
});

test('a repository that a power cut has damaged is mended, or there all the same', async () => {
  git('init', '--quiet');
  commit('a');
  write('a', 'changed');
  // Git cannot read an empty index. The status has to fail then, since an empty list would look
  // like a project without changes.
  write('.git/index', '');
  await expect(getWorkspaceGitStatus(root)).rejects.toThrow('Unable to read git status');
  const repository = await resolveGitRepositoryIdentity(root);
  if (repository.repository) await repairIndex(repository);
  // The edit made before the damage is still found, and as an unstaged one.
  expect(show((await getWorkspaceGitStatus(root)).entries)).toEqual([['.M', 'modified', 'a']]);
  // Without a valid HEAD git no longer sees a repository here. That must be an error and not the
  // answer for a plain folder.
  write('.git/HEAD', '');
  await expect(getWorkspaceGitStatus(root)).rejects.toThrow('Unable to read git status');
});

test('before the first commit there is a branch, and everything can be staged', async () => {
  git('init', '--quiet');
  write('über uns.md');
  const before = await getWorkspaceGitStatus(root);
  expect(before).toMatchObject({ branch: 'main', headCommitId: null, totalCommits: 0 });
  // Git lists no branch before the first commit; this entry is added from the name in HEAD.
  expect(before.branches).toMatchObject([{ name: 'main', current: true, lastCommitId: null }]);
  expect(before.effectiveHosting).toMatchObject({ kind: 'local-only', ready: true, branchName: 'main' });
  expect(groups(before)).toEqual({ index: [], workingTree: [], untracked: ['über uns.md'] });

  const after = await stageAll(root);
  // "untracked" is gone because an empty group is left out, whereas "workingTree" is shown even
  // when empty.
  expect(groups(after)).toEqual({ index: ['über uns.md'], workingTree: [] });
  expect(after.sourceControl.actions).toMatchObject({ canCommit: true, canStageAll: false });
  expect(after.sourceControl.input.defaultMessage).toBe('Update über uns.md');
  // A blank message is replaced by the same text that the input offers as its default.
  expect(await normalizeCommitMessage(root, ' ')).toBe('Update über uns.md');
});

test('every kind of change is told, by its exact name', async () => {
  git('init', '--quiet');
  // Git quotes names with a tab or a line feed in its usual output, so these show that the names
  // arrive unquoted.
  for (const name of ['old\tname.md', 'both', 'gone', 'line\nfeed']) write(name, name.repeat(20));
  commit('plain');
  git('mv', 'old\tname.md', 'new\tname.md');
  write('both', 'staged');
  git('add', 'both');
  // Staged with one text and now holding another, the file is "MM" and appears in two groups.
  write('both', 'and changed again');
  rmSync(path.join(root, 'gone'));
  write('line\nfeed', 'x');
  // Begins like git's own record for an untracked file, and has quotes and a space at its end that
  // must not get lost.
  write('? new "file" ');
  const status = await getWorkspaceGitStatus(root);
  expect(show(status.entries)).toEqual([
    ['MM', 'modified', 'both'],
    ['.D', 'deleted', 'gone'],
    ['.M', 'modified', 'line\nfeed'],
    ['R.', 'renamed', 'old\tname.md', 'new\tname.md'],
    ['??', 'untracked', '? new "file" '],
  ]);
  expect(groups(status)).toEqual({
    index: ['both', 'new\tname.md'],
    workingTree: ['both', 'gone', 'line\nfeed'],
    untracked: ['? new "file" '],
  });
  // "both" is counted in each list: with the rename it makes two, with "gone" and the line feed
  // three.
  expect(status.stagedEntries).toHaveLength(2);
  expect(status.unstagedEntries).toHaveLength(3);
});

test('a merge waits for its conflicts', async () => {
  git('init', '--quiet');
  commit('shared', 'base');
  git('switch', '--quiet', '-c', 'other');
  commit('shared', 'theirs');
  git('switch', '--quiet', 'main');
  commit('shared', 'ours');
  // Git exits with an error when a merge ends in conflicts, so the throw shows that the setup has
  // worked.
  expect(() => git('merge', 'other')).toThrow();
  const torn = await getWorkspaceGitStatus(root);
  expect(torn.entries).toMatchObject([{ path: 'shared', staged: 'U', status: 'conflict', conflict: true }]);
  expect(torn.sourceControl.operation).toMatchObject({ kind: 'merge', canContinue: false, canAbort: true });
  expect(torn.sourceControl.groups[0]?.resources).toMatchObject([{ letter: '!', conflict: true }]);

  await expect(stageAll(root)).rejects.toThrow('while merge is in progress'); // the marks are still there
  write('shared', 'both');
  // Adding the file settles the conflict for git, but the merge is still open: it can be
  // continued, and an ordinary commit stays unavailable.
  git('add', '--all');
  const { sourceControl } = await getWorkspaceGitStatus(root);
  expect(sourceControl.operation?.canContinue).toBe(true);
  expect(sourceControl.actions.canCommit).toBe(false);
});

test('a folder inside a repository sees its own files, by its own paths', async () => {
  git('init', '--quiet');
  commit('docs/notes');
  write('docs/notes', 'changed');
  write('docs/new');
  // The same name once inside the folder and once outside, so that a path cut off wrongly would be
  // noticed.
  write('new');
  const folder = path.join(root, 'docs');
  expect(show((await getWorkspaceGitStatus(folder)).entries)).toEqual([
    ['.M', 'modified', 'notes'],
    ['??', 'untracked', 'new'],
  ]);
  expect(groups(await stageAll(folder))).toEqual({
    index: ['new', 'notes'],
    workingTree: [],
  });
  // Staging from "docs" has left the file outside it alone.
  expect((await getWorkspaceGitStatus(root)).untrackedEntries).toMatchObject([{ path: 'new' }]);
});

test('the remote is compared as git last heard of it', async () => {
  const server = makeTestFolder();
  runTestGit(server, ['init', '--quiet', '--bare']);
  git('init', '--quiet');
  commit('a', 'first\n'.repeat(20));
  git('remote', 'add', 'origin', server);
  // The remote is known but has no such branch yet, so the only step is to publish.
  expect((await getWorkspaceGitStatus(root)).sourceControl.remote).toMatchObject({
    state: 'publish',
    canPublish: true,
  });
  git('push', '--quiet', '--set-upstream', 'origin', 'main');
  // Creates "origin/HEAD", which only points to "origin/main". The list of branches below must not
  // contain it.
  git('remote', 'set-head', 'origin', 'main');
  // Together with the rename of "a" and the new "c", these twenty files make 22 changes, 21 of
  // them added.
  for (let index = 0; index < 20; index += 1) write(`in/${index}`);
  git('mv', 'a', 'b');
  commit('c');
  git('push', '--quiet');
  // Goes back behind what was just pushed. With the next commit the branch is one ahead and one
  // behind.
  git('reset', '--quiet', '--hard', 'HEAD~1');
  commit('out');

  const { remotes, branches, syncTarget, sourceControl, effectiveHosting } =
    await getWorkspaceGitStatus(root);
  expect(remotes).toEqual([{ name: 'origin', fetchUrl: server, pushUrl: server, branches: ['origin/main'] }]);
  expect(branches.map(({ name, ahead, behind }) => [name, ahead, behind])).toEqual([
    ['main', 1, 1],
    ['origin/main', 0, 0],
  ]);
  expect(syncTarget).toMatchObject({ ref: 'origin/main', exists: true, ahead: 1, behind: 1 });
  expect(syncTarget?.incomingFileSummary).toMatchObject({ total: 22, added: 21, renamed: 1 });
  // The preview ends after 12 files, while the summary counts all 22.
  expect(syncTarget?.incomingPreview).toHaveLength(12);
  expect(syncTarget?.incomingPreview[0]).toMatchObject({ id: 'remote:a:b:renamed', letter: 'R' });
  expect(syncTarget?.outgoingPreview).toMatchObject([{ id: 'committed::out:added', path: 'out' }]);
  expect(sourceControl.remote).toMatchObject({
    state: 'diverged',
    canPull: true,
    canPush: false,
    canSync: true,
  });
  expect(effectiveHosting).toMatchObject({ kind: 'generic-git', ref: 'origin/main', identity: null });

  // A repository that has fetched but has no commit of its own. There is nothing to compare with,
  // so both commits of the server are incoming and all 22 files of its newest state count as
  // added, the renamed one too.
  const begun = makeTestFolder();
  for (const args of [
    ['init', '--quiet'],
    ['remote', 'add', 'origin', server],
    ['fetch', '--quiet'],
  ]) {
    runTestGit(begun, args);
  }
  const { remote } = (await getWorkspaceGitStatus(begun)).sourceControl;
  expect(remote).toMatchObject({ behind: 2, canPull: true, incomingFileSummary: { total: 22, added: 22 } });
});

test('a worktree off any branch has a state of its own', async () => {
  git('init', '--quiet');
  commit('a');
  const worktree = path.join(makeTestFolder(), 'tree');
  git('worktree', 'add', '--quiet', '--detach', worktree);
  writeFileSync(path.join(worktree, 'b'), '');
  // This file is how git marks a revert under way. It goes into the worktree's own git folder, and
  // the last check shows that the main folder reports no operation.
  writeFileSync(path.join(git('-C', worktree, 'rev-parse', '--absolute-git-dir'), 'REVERT_HEAD'), '');
  const status = await getWorkspaceGitStatus(worktree);
  expect(status).toMatchObject({
    branch: 'detached',
    headCommitId: git('rev-parse', 'HEAD'),
    totalCommits: 1,
  });
  expect(groups(status)['untracked']).toEqual(['b']);
  expect(status.sourceControl).toMatchObject({
    operation: { kind: 'revert' },
    remote: { state: 'no-branch' },
  });
  expect((await getWorkspaceGitStatus(root)).sourceControl.operation).toBeNull();
});

test('the commits are counted, wherever the branch goes', async () => {
  git('init', '--quiet');
  const count = async () => (await getWorkspaceGitStatus(root)).totalCommits;
  for (const name of ['a', 'b', 'c']) commit(name);
  expect(await count()).toBe(3);
  // Branches off at "a", so with "d" there are two commits.
  git('switch', '--quiet', '--create', 'side', 'HEAD~2');
  commit('d');
  expect(await count()).toBe(2);
  // The merge brings "b" and "c" and is a commit itself: two and three make five.
  git('merge', '--quiet', '--no-edit', 'main');
  expect(await count()).toBe(5);
  // A branch without any past. The old commits are then deleted for good, so a count that builds
  // on an earlier one can no longer ask git about them.
  git('checkout', '--quiet', '--orphan', 'new');
  commit('e');
  git('branch', '--quiet', '-D', 'main', 'side');
  git('reflog', 'expire', '--expire=now', '--all');
  git('gc', '--quiet', '--prune=now');
  expect(await count()).toBe(1);
});

test('the commits of a shallow clone are counted anew when it gets the older ones', async () => {
  git('init', '--quiet');
  for (const name of ['a', 'b', 'c']) commit(name);
  const clone = makeTestFolder();
  runTestGit(clone, ['clone', '--quiet', '--depth=1', `file://${root}`, '.']);
  const count = async () => (await getWorkspaceGitStatus(clone)).totalCommits;
  expect(await count()).toBe(1);
  // HEAD is the same commit before and after, yet the count goes from 1 to 3. A count remembered
  // by that id alone would be out of date.
  runTestGit(clone, ['fetch', '--quiet', '--unshallow']);
  expect(await count()).toBe(3);
});

test('a submodule has changed when another commit is checked out in it', async () => {
  const library = makeTestFolder();
  runTestGit(library, ['init', '--quiet']);
  runTestGit(library, ['commit', '--quiet', '--allow-empty', '-m', 'First']);
  git('init', '--quiet');
  git('submodule', '--quiet', 'add', library, 'library');
  commit('a');
  expect((await getWorkspaceGitStatus(root)).entries).toEqual([]);
  // Only the commit checked out in the submodule moves; no file differs. The outer repository sees
  // that as a change of "library".
  git('-C', 'library', 'commit', '--quiet', '--allow-empty', '-m', 'Second');
  const { entries, sourceControl } = await getWorkspaceGitStatus(root);
  expect(show(entries)).toEqual([['.M', 'modified', 'library']]);
  const resources = sourceControl.groups.flatMap((group) => group.resources);
  expect(resources).toMatchObject([{ path: 'library', submodule: true }]);
});

test('of very many changes the first ones are told', async () => {
  git('init', '--quiet');
  // Writes 10,001 files, one more than the limit.
  for (let index = 0; index <= 10_000; index += 1) write(`${index}`, '');
  const status = await getWorkspaceGitStatus(root);
  expect(status).toMatchObject({ statusLimit: 10_000, didHitStatusLimit: true });
  expect(status.untrackedEntries).toHaveLength(10_000);
  const few = await getWorkspaceGitStatus(root, { statusEntryLimit: 3 }); // git is stopped long before its end
  // The order is by text and not by number, so "10" follows "1".
  expect(show(few.entries).map(([, , name]) => name)).toEqual(['0', '1', '10']);
  expect(few.didHitStatusLimit).toBe(true);
});

test('a commit in the middle of reading is seen whole', async () => {
  git('init', '--quiet');
  commit('a');
  write('b');
  // Git that commits as soon as it has told the first status.
  const program = execFileSync('which', ['git'], { encoding: 'utf8' }).trim();
  const bin = makeTestFolder();
  const commits = `"${program}" add --all && "${program}" -c user.name=A -c user.email=a@b commit -qm Meanwhile`;
  // Passes each call on to the real git. After the first "status" it also commits the new file;
  // the file "done" keeps this from happening a second time.
  writeFileSync(
    path.join(bin, 'git'),
    `#!/bin/sh
     "${program}" "$@"
     case " $* " in *" status "*) [ -e "${bin}/done" ] || { touch "${bin}/done"; cd "${root}"; ${commits}; } ;; esac`,
    { mode: 0o755 },
  );
  vi.stubEnv('PATH', `${bin}:${process.env['PATH']}`);
  const status = await getWorkspaceGitStatus(root);
  vi.unstubAllEnvs();
  // Had the first status been joined with the later HEAD, "b" would be listed as untracked
  // although it is already in the second commit.
  expect(status).toMatchObject({ headCommitId: git('rev-parse', 'HEAD'), totalCommits: 2, entries: [] });
});

test.each(['--is-inside-work-tree', '--show-scope'])('a disk may wake up before "%s"', async (question) => {
  git('init', '--quiet');
  commit('a');
  const program = execFileSync('which', ['git'], { encoding: 'utf8' }).trim();
  const bin = makeTestFolder();
  // Reports through "asked" that the question has come, then holds the answer back until "awake"
  // exists.
  writeFileSync(
    path.join(bin, 'git'),
    `#!/bin/sh
     case " $* " in *" ${question} "*) touch "${bin}/asked"; until [ -e "${bin}/awake" ]; do sleep 0.05; done ;; esac
     exec "${program}" "$@"`,
    { mode: 0o755 },
  );
  vi.stubEnv('PATH', `${bin}:${process.env['PATH']}`);
  // Only these two are faked, so the processes and their files go on in real time while a timeout
  // can be made to pass at once.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
  });
  const reading = getWorkspaceGitStatus(root);
  reading.catch(() => {}); // until somebody looks
  await vi.waitUntil(() => existsSync(path.join(bin, 'asked')));
  // Half a minute goes by without an answer. The reading must neither give up nor take the silence
  // for a missing repository.
  await vi.advanceTimersByTimeAsync(30_000);
  writeFileSync(path.join(bin, 'awake'), '');
  expect(await reading).toMatchObject({ isRepo: true, totalCommits: 1 });
});

test('reading ends when it is cancelled', async () => {
  git('init', '--quiet');
  const abort = new AbortController();
  const reading = getWorkspaceGitStatus(root, { signal: abort.signal });
  // Cancels while the reading has only just begun. Callers can tell this from a failure of git by
  // its name and code.
  abort.abort();
  await expect(reading).rejects.toMatchObject({
    message: 'Git status request was cancelled.',
    name: 'AbortError',
    code: 'ABORT_ERR',
  });
});
