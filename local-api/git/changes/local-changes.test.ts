/*
 * Runs the git operations on local changes (staging, discarding, stashing, committing, switching
 * branches, going through conflicts) against real repositories on disk, and checks the result with
 * plain git commands and by reading the files. Before each test a repository is set up in a test
 * folder, and the shared `root` points to it for the helpers. A test then builds its state step by
 * step, so the order of writes, `git add` and commits decides what counts as committed, staged or
 * merely changed. Some tests plant locks or hooks inside `.git`, so that another program seems to
 * step in at a chosen moment.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import { commitWorkspaceGit } from './commit-changes.ts';
import { readGitConflict } from './conflicted-file.ts';
import { restoreDiscardedGitChanges } from './discarded-changes.ts';
import { discardAllWorkspaceGitChanges, discardWorkspaceGitPaths } from './discard-changes.ts';
import { abortWorkspaceGitOperation, continueWorkspaceGitOperation } from '../unfinished/git-operation.ts';
import { recoverHalfStash } from '../stash/half-stash.ts';
import { resolveGitRepositoryIdentity, type GitRepository } from '../repository-identity.ts';
import { runTestGit } from '../test-git.ts';
import {
  stageAllWorkspaceGitChanges,
  stageWorkspaceGitPaths,
  unstageAllWorkspaceGitChanges,
  unstageWorkspaceGitPaths,
} from './stage-changes.ts';
import { getWorkspaceGitStatus } from '../status/workspace-git-status.ts';
import { restoreWorkspaceGitStash, stashWorkspaceGitChanges } from '../stash/stash-changes.ts';
import {
  checkoutWorkspaceGitBranch,
  commitAndCheckoutWorkspaceGitBranch,
  createWorkspaceGitBranch,
  stashAndCheckoutWorkspaceGitBranch,
} from './switch-branch.ts';

let root: string;
const git = (...args: readonly string[]) => runTestGit(root, args);
const read = (name: string) => readFileSync(path.join(root, name), 'utf8');
/**
 * Without a text, a file holds its own name. So `read(name)` being equal to `name` means that the
 * first version is there, and any other text means that a change survived.
 */
function write(name: string, text = name): void {
  mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
  writeFileSync(path.join(root, name), text);
}
/**
 * Writes the named files with their default text, which undoes earlier changes to them, and then
 * commits everything else that is open as well. Called without names, it commits the working tree
 * as it stands, and `--allow-empty` lets that succeed when nothing has changed.
 */
function commit(...names: readonly string[]): void {
  for (const name of names) write(name);
  git('add', '--all');
  git('commit', '--quiet', '--allow-empty', '-m', names.join() || 'Next');
}
/**
 * Lists new files one by one instead of by folder. The expectations count on output without white
 * space at its ends: the first line loses a leading space, so ` M a` is compared as `M a`, while
 * later lines keep theirs.
 */
const status = () => git('status', '--porcelain', '--untracked-files=all').split('\n').filter(Boolean);

beforeEach(() => {
  root = makeTestFolder();
  git('init', '--quiet');
  // The identity belongs to the repository itself, and a later test expects this name as the
  // author where the caller gives an incomplete one.
  git('config', 'user.name', 'Ada');
  git('config', 'user.email', 'ada@example.org');
});

/**
 * Git could read these as something other than a file name: a pattern (`*.md`), a pathspec with
 * special meaning (`:x.md`) or an option (`-rf`). A lone space gets lost when output is trimmed,
 * and a quote is escaped in output without `-z`.
 */
const STRANGE_NAMES = ['Notes [1].md', ':x.md', '-rf', 'What now?.md', '*.md', 'a\\b', ' ', '"'];

test.each(STRANGE_NAMES)('the name %j means that file alone', async (name) => {
  // Neighbours that a wrong reading would hit. As patterns, `Notes [1].md` matches `Notes 1.md`,
  // and `What now?.md` matches `What now!.md`.
  const others = ['Notes 1.md', 'x.md', 'What now!.md', 'a', 'b'];
  commit(name, ...others);
  for (const each of [name, ...others]) appendFileSync(path.join(root, each), 'more');
  await stageWorkspaceGitPaths(root, [name]);
  // Trimmed like the output it is compared with. For the name that is a single space, only the NUL
  // character is left on both sides, since `trim` does not take NUL for white space.
  expect(git('diff', '--cached', '--name-only', '-z')).toBe(`${name}\0`.trim());
  await unstageWorkspaceGitPaths(root, [name]);
  expect(git('diff', '--cached', '--name-only')).toBe('');
  await discardWorkspaceGitPaths(root, [name]);
  expect(read(name)).toBe(name);
  for (const each of others) expect(read(each)).toBe(`${each}more`);

  // Out of the index but still on disk, the file now counts as new, so the same call that gave its
  // text back above has to delete it here. `:(literal)` keeps this command itself from reading the
  // name as a pattern.
  git('rm', '--quiet', '--cached', '--', `:(literal)${name}`);
  await discardWorkspaceGitPaths(root, [name]);
  expect(existsSync(path.join(root, name))).toBe(false);
  for (const each of others) expect(read(each)).toBe(`${each}more`);
});

// Each row is a list of arguments, hence the extra brackets: `[[]]` passes an empty list and
// `[['']]` a list with an empty path. The last row, `['a']`, passes a bare string where a list is
// wanted.
test.each([[[]], [['']], [['../x']], [['/etc/passwd']], [['a/./b']], ['a']])(
  'the paths %j are refused',
  async (paths) => {
    await expect(stageWorkspaceGitPaths(root, paths)).rejects.toThrow(/path/);
    await expect(discardWorkspaceGitPaths(root, paths)).rejects.toThrow(/path/);
  },
);

test('a deletion that is staged twice is no failure, and takes nothing else along', async () => {
  commit('gone', 'other');
  rmSync(path.join(root, 'gone'));
  write('other', 'changed');
  await stageWorkspaceGitPaths(root, ['gone']);
  // After the first call the path is neither on disk nor in the index, so a plain `git add` would
  // find nothing that matches it.
  await stageWorkspaceGitPaths(root, ['gone']);
  expect(status()).toEqual(['D  gone', ' M other']);
  // Leniency towards a deletion that is already staged must not extend to a path that git has
  // never known.
  await expect(stageWorkspaceGitPaths(root, ['gone', 'unknown'])).rejects.toThrow("'unknown' did not match");
  write('gone', 'back');
  await stageWorkspaceGitPaths(root, ['gone']);
  expect(status()).toEqual(['M  gone', ' M other']);
});

test('repositories and worktrees inside the project are neither committed nor deleted', async () => {
  commit('a');
  git('worktree', 'add', '--quiet', '.worktrees/feature', '-b', 'feature');
  // `clone` gets a commit below and `empty` never does, because git treats them differently: a
  // plain `git add` takes the first in as an embedded repository and fails on the second.
  for (const name of ['clone', 'empty'])
    runTestGit(makeTestFolder(), ['init', '--quiet', path.join(root, name)]);
  write('clone/text');
  runTestGit(path.join(root, 'clone'), ['add', '--all']);
  runTestGit(path.join(root, 'clone'), ['commit', '--quiet', '-m', 'Inner']);
  const inner = ['.worktrees/feature/open', 'clone/open', 'empty/open'];
  for (const name of [...inner, 'new']) write(name);

  await stageAllWorkspaceGitChanges(root);
  expect(git('diff', '--cached', '--name-only')).toBe('new');
  await expect(stageWorkspaceGitPaths(root, ['clone'])).rejects.toThrow('a repository of its own');
  await unstageAllWorkspaceGitChanges(root);
  await discardAllWorkspaceGitChanges(root);
  await discardWorkspaceGitPaths(root, ['clone']).catch(() => {});
  expect(existsSync(path.join(root, 'new'))).toBe(false);
  write('new');
  await stashWorkspaceGitChanges(root);
  await commitAndCheckoutWorkspaceGitBranch(root, { branchName: 'main' });
  // Checked once, after staging, unstaging, discarding, stashing and committing have all run, so
  // harm done by any of them shows up here.
  for (const name of inner) expect(read(name)).toBe(name);
});

test('what was put aside comes back, and stays aside where it does not fit', async () => {
  commit('a', 'b');
  for (const text of ['first', 'second']) {
    write('a', text);
    write(`new ${text}`);
    await stashWorkspaceGitChanges(root);
  }
  expect(await getWorkspaceGitStatus(root)).toMatchObject({ entries: [], stashed: 2 });
  expect(await restoreWorkspaceGitStash(root)).toBe(false);
  expect([read('a'), read('new second')]).toEqual(['second', 'new second']);
  // Commits `second` as the text of `a`. The older entry changes the same line from `a` to
  // `first`, so it can no longer be applied cleanly: the answer turns to true, and the entry stays
  // in the stash.
  commit();
  expect(await restoreWorkspaceGitStash(root)).toBe(true);
  expect(await getWorkspaceGitStatus(root)).toMatchObject({ stashed: 1 });

  git('reset', '--quiet', '--hard');
  const lock = path.join(root, '.git/index.lock');
  writeFileSync(lock, '');
  await expect(restoreWorkspaceGitStash(root)).rejects.toThrow('Another git process');
  rmSync(lock);
  write('.env', 'aside');
  git('add', '.env');
  await stashWorkspaceGitChanges(root);
  // From here on git ignores `.env`, so the local file no longer shows up as untracked. It still
  // has to be noticed as being in the way of the stashed one, and must keep its text.
  write('.git/info/exclude', '.env');
  write('.env', 'of this computer');
  expect(await restoreWorkspaceGitStash(root)).toBe(true);
  expect(read('.env')).toBe('of this computer');
});

test('what was put aside on several branches comes back on its own', async () => {
  commit('a');
  git('branch', 'other');
  write('a', 'of main');
  await stashAndCheckoutWorkspaceGitBranch(root, { branchName: 'other' });
  write('a', 'of other');
  await stashAndCheckoutWorkspaceGitBranch(root, { branchName: 'main' });
  // The newest entry was made on `other`, so simply taking the top of the stash would bring `of
  // other`. The entry from the current branch goes first, and only when there is none does one
  // from elsewhere follow.
  await restoreWorkspaceGitStash(root);
  expect(read('a')).toBe('of main');
  git('restore', 'a');
  await restoreWorkspaceGitStash(root); // people also carry work to another branch
  expect(read('a')).toBe('of other');
});

test('what did not fit after a pull on one branch hides nothing that was put aside on another', async () => {
  commit('a');
  git('branch', 'other');
  write('a', 'of main');
  await stashAndCheckoutWorkspaceGitBranch(root, { branchName: 'other' });
  write('a', 'of the pull');
  // Imitates what git leaves behind when the automatic stash of a pull cannot be applied again: an
  // entry with the bare message `autostash`, here on top of the one that belongs to `main`.
  git('stash', 'store', '--message', 'autostash', git('stash', 'create'));
  git('restore', 'a');
  git('switch', '--quiet', 'main');
  await restoreWorkspaceGitStash(root);
  expect(read('a')).toBe('of main');
});

test('discarding everything leaves what is staged, conflicts and other folders alone', async () => {
  commit('in/a', 'in/b', 'in/conflict', 'out');
  git('switch', '--quiet', '-c', 'other');
  write('in/conflict', 'theirs');
  commit();
  git('switch', '--quiet', 'main');
  write('in/conflict', 'ours');
  commit();
  expect(() => git('merge', 'other')).toThrow();
  // Both files end up with `staged` in the index and `later` on disk. `in/added` is in no commit,
  // but since it is staged, a discard has to give it the staged text and not delete it.
  for (const name of ['in/a', 'in/added']) {
    write(name, 'staged');
    git('add', name);
    write(name, 'later');
  }
  rmSync(path.join(root, 'in/b'));
  write('in/deep/er/new');
  write('out', 'changed');
  write('new');
  // The project is only the folder `in`, while the repository reaches further up. `out` and the
  // outer `new` are changed too and must not be touched.
  await discardAllWorkspaceGitChanges(path.join(root, 'in'));
  expect([read('in/a'), read('in/added')]).toEqual(['staged', 'staged']);
  expect(read('in/b')).toBe('in/b');
  expect(existsSync(path.join(root, 'in/deep'))).toBe(false);
  expect(read('in/conflict')).toContain('<<<<<<<');
  expect([read('out'), read('new')]).toEqual(['changed', 'new']);

  write('in/conflict', 'both');
  git('commit', '--quiet', '--all', '-m', 'Resolved');
  rmSync(path.join(root, 'new'));
  // The discard ran in `in` and is brought back from the top, so both share one record for the
  // worktree. The conflicted file was no part of it, which is why its resolution, `both`, is still
  // there afterwards.
  expect(await restoreDiscardedGitChanges(root)).toBe(false);
  expect([read('in/a'), read('in/added'), read('in/conflict')]).toEqual(['later', 'later', 'both']);
});

test('a file that comes back takes the place of a folder, and never of a repository', async () => {
  // Three tracked files whose places are taken: by an ordinary folder, by a repository, and by a
  // folder with a repository further down. Putting the last two files back would mean removing
  // somebody's repository.
  const names = ['folder', 'clone', 'around'];
  commit(...names);
  for (const name of names) rmSync(path.join(root, name));
  write('folder/new');
  for (const name of ['clone', 'around/clone']) {
    runTestGit(makeTestFolder(), ['init', '--quiet', path.join(root, name)]);
    write(`${name}/work`);
  }
  await expect(discardWorkspaceGitPaths(root, ['clone'])).rejects.toThrow('a repository of its own');
  await discardWorkspaceGitPaths(root, ['folder']);
  expect(read('folder')).toBe('folder');
  rmSync(path.join(root, 'folder'));
  write('folder/new');
  // Unlike the request for `clone` by name, which is refused, this one passes over the two places
  // with repositories and still gives `folder` back.
  await discardAllWorkspaceGitChanges(root);
  expect(read('folder')).toBe('folder');
  expect([read('clone/work'), read('around/clone/work')]).toEqual(['clone/work', 'around/clone/work']);
  rmSync(path.join(root, 'folder'));
  await restoreDiscardedGitChanges(root);
  expect(read('folder/new')).toBe('folder/new');
});

// Each row has a title, the tracked file, and what takes its place. The first puts a file where a
// folder is needed, the second a folder where a file is needed. The second blocker is also
// ignored, so a list of untracked files alone would miss it.
test.each([
  ['a new file where a folder was', 'folder/old', 'folder'],
  ['an ignored file where a file was', 'file', 'file/deep.log'],
])('%s can be had again when it makes way for what is discarded', async (_, old, inTheWay) => {
  write('.gitignore', '*.log');
  commit(old);
  // Both ways to discard go through the same steps in turn. The second round begins with what the
  // first has restored, which is then cleared away again.
  for (const discard of [
    () => discardWorkspaceGitPaths(root, [old]),
    () => discardAllWorkspaceGitChanges(root),
  ]) {
    // Only the top of the path is removed: `folder/old` gives `folder`, and `file` stays `file`.
    // It has to be recursive because in the second round `file` is a folder.
    rmSync(path.join(root, old.split('/')[0]!), { recursive: true });
    write(inTheWay, 'new');
    await discard();
    expect(read(old)).toBe(old);
    expect(await restoreDiscardedGitChanges(root)).toBe(false);
    expect(read(inTheWay)).toBe('new');
  }
});

test('every discard can be had again, the last one first, on top of what is staged', async () => {
  commit('a', 'b', 'in/c');
  write('a', 'staged');
  git('add', 'a');
  write('a', 'later');
  write('in/new');
  const listed = git('status', '--short');
  await discardAllWorkspaceGitChanges(root);
  expect([read('a'), existsSync(path.join(root, 'in/new'))]).toEqual(['staged', false]);
  write('b', 'mine');
  await discardWorkspaceGitPaths(root, ['b']);
  // Changes the line that the discarded version changed as well, so the two clash when that
  // version comes back.
  write('b', 'something else since');
  expect(await getWorkspaceGitStatus(root)).toMatchObject({ discarded: 2 });

  // Called from `in` although `b` lies outside it: an entry comes back as a whole, wherever the
  // call is made.
  expect(await restoreDiscardedGitChanges(path.join(root, 'in'))).toBe(true);
  expect(read('b')).toMatch(/<<<<<<< .*something else since.*=======.*mine.*>>>>>>> /s);
  // What did not fit is kept in the stash too, so that clearing the marks, as the next line does,
  // cannot lose it.
  expect(git('show', 'stash@{0}:b')).toBe('mine');
  git('restore', 'b');
  expect(await restoreDiscardedGitChanges(root)).toBe(false);
  // Comparing with the status from before the discard shows that the staged text of `a` is still
  // staged and the later one is again only in the file. The texts alone would not tell these
  // apart.
  expect([read('a'), read('in/new'), git('status', '--short')]).toEqual(['later', 'in/new', listed]);
  expect(await getWorkspaceGitStatus(root)).toMatchObject({ discarded: 0 });
  await expect(restoreDiscardedGitChanges(root)).rejects.toThrow('Nothing was discarded.');
});

test('"Discard all" means what the list shows, and nothing that is hidden or lies in a submodule', async () => {
  const library = makeTestFolder();
  runTestGit(library, ['init', '--quiet']);
  writeFileSync(path.join(library, 'text'), 'library');
  runTestGit(library, ['add', '--all']);
  runTestGit(library, ['commit', '--quiet', '-m', 'First']);
  git('submodule', '--quiet', 'add', library, 'library');
  // With this setting, git commands that rewrite the working tree also go into submodules unless
  // told otherwise, which would overwrite `library/text`.
  git('config', 'submodule.recurse', 'true');
  commit('a', 'settings');
  // Git no longer reports changes to this file, so the user does not see them in the list and must
  // not lose them.
  git('update-index', '--assume-unchanged', 'settings');
  for (const name of ['a', 'settings', 'library/text']) write(name, 'mine');
  write('announced');
  // The index now holds the path but no text for it. There is nothing to go back to, so the
  // discard has to treat the file as a new one and delete it.
  git('add', '--intent-to-add', 'announced');
  // The byte 0xe9 on its own is not valid UTF-8. A name read from git as text therefore no longer
  // leads back to this file, and it has to stay where it is without making the whole discard fail.
  const old = Buffer.concat([Buffer.from(`${root}/caf`), Buffer.from([0xe9])]); // as old archives have it
  if (process.platform === 'linux') writeFileSync(old, 'old');

  await discardAllWorkspaceGitChanges(root);
  expect([read('a'), read('settings'), read('library/text')]).toEqual(['a', 'mine', 'mine']);
  expect(existsSync(path.join(root, 'announced'))).toBe(false);
  expect(existsSync(old)).toBe(process.platform === 'linux');
  expect(await restoreDiscardedGitChanges(root)).toBe(false);
  expect([read('a'), read('announced')]).toEqual(['mine', 'announced']);
});

test('what was discarded counts as unchanged, also when its line ends are now written otherwise', async () => {
  commit('in/a', 'in/b');
  write('in/a', 'one\n');
  git('commit', '--quiet', '--all', '-m', 'With a line end');
  // Set only after the commit, so git writes CRLF from now on while the index still remembers the
  // file with LF. `one\n` was staged with 4 bytes, and the discard writes `one\r\n` with 5.
  git('config', 'core.autocrlf', 'true');
  write('in/a', 'one\ntwo\n');
  write('in/b', 'staged');
  git('add', 'in/b');
  write('in/b', 'later');
  await discardAllWorkspaceGitChanges(path.join(root, 'in'));
  expect([read('in/a'), read('in/b')]).toEqual(['one\r\n', 'staged']);
  // The differing length alone would make git list `in/a` as modified. It is missing here because
  // the discard clears the recorded lengths, which makes git compare the texts.
  expect(status()).toEqual(['M  in/b']);
});

test('what an agent writes during a discard can be had again too', async () => {
  commit('a');
  write('a', 'early');
  // No step here takes the lock away again, so the discard must not depend on getting it.
  write('.git/index.lock'); // it stages something
  // Runs whenever git has written its index, so also just before the files are taken back.
  const hook = '#!/bin/sh\n[ -e .git/called ] || echo " late" >>a\ntouch .git/called\n';
  // Git runs a hook only if it is executable. The marker file `.git/called` limits this one to a
  // single late write, so a further attempt finds the files at rest.
  writeFileSync(path.join(root, '.git/hooks/post-index-change'), hook, { mode: 0o755 });
  await discardAllWorkspaceGitChanges(root);
  expect(read('a')).toBe('a');
  expect(await restoreDiscardedGitChanges(root)).toBe(false);
  expect(read('a')).toBe('early late\n');
  // An attempt that gives up has to take its own entry out of the record again. Otherwise a
  // second, outdated version would still be on offer here.
  await expect(restoreDiscardedGitChanges(root)).rejects.toThrow('Nothing was discarded.');
});

test('a commit takes what is staged, under a message and name of its own', async () => {
  write('docs/readme.md');
  await stageAllWorkspaceGitChanges(root);
  // A blank message is replaced by one that names the staged file. An author without an address is
  // not used at all, so the commit carries the name from the configuration.
  await commitWorkspaceGit(root, '  ', { authorName: 'Bo' });
  expect(git('log', '--format=%s %an')).toBe('Update readme.md Ada');
  await expect(commitWorkspaceGit(root, 'Again')).rejects.toThrow('Unable to commit changes: ');
  const author = { authorName: 'Bo', authorEmail: 'bo@example.org' };
  git('config', 'commit.cleanup', 'strip'); // for the terminal, whose editor shows comments
  // With `strip`, git would drop the first line as a comment because it begins with `#`. The body
  // has about 171,000 characters, more than the 128 KiB that Linux allows for a single argument,
  // so the message cannot travel on the command line.
  await commitWorkspaceGit(root, `#1 again\n\n${'A log of a program\n'.repeat(9000)}`, {
    allowEmpty: true,
    ...author,
  });
  expect(git('log', '-1', '--format=%s %an %ae')).toBe('#1 again Bo bo@example.org');
  git('mv', 'docs/readme.md', 'moved');
  // Naming only the new path of a staged rename has to unstage the deletion of the old one as
  // well. Otherwise the index would be left with half a rename.
  await unstageWorkspaceGitPaths(root, ['moved']);
  expect(status()).toEqual(['D docs/readme.md', '?? moved']);
});

test('a commit waits for an agent that holds the index, and not for programs that a hook leaves behind', async () => {
  write('a');
  git('add', 'a');
  const lock = path.join(root, '.git/index.lock');
  writeFileSync(lock, '');
  // Not awaited: the lock disappears while the commit is already under way, so the commit succeeds
  // only if it waits or tries again.
  setTimeout(() => rmSync(lock), 500);
  // The `sleep` stays behind with the output streams it inherited from git. Waiting for those to
  // close would take 20 seconds, which the limit of 10 below tells apart from waiting for git
  // alone.
  writeFileSync(path.join(root, '.git/hooks/post-commit'), '#!/bin/sh\nsleep 20 &\n', { mode: 0o755 });
  const start = performance.now();
  await commitWorkspaceGit(root, 'First');
  expect(performance.now() - start).toBeLessThan(10_000);
  expect(git('log', '--format=%s')).toBe('First');
});

test.runIf(process.platform !== 'win32')(
  'a lock that killed git has left is in nobody’s way, and that of living git is left alone',
  async () => {
    write('a');
    const lock = path.join(root, '.git/index.lock');
    writeFileSync(lock, '');
    // `utimesSync` takes seconds, so this makes the lock one minute old.
    const past = Date.now() / 1000 - 60;
    utimesSync(lock, past, past);
    // With its input open, this command keeps running and does nothing. As long as such a git
    // process lives in the folder, even an old lock has to be respected.
    const living = spawn('git', ['cat-file', '--batch'], { cwd: root });
    await expect(stageAllWorkspaceGitChanges(root)).rejects.toThrow('index.lock');
    living.stdin.end();
    // Only when the process is really gone may the very same lock be treated as left behind.
    await once(living, 'exit');
    await stageAllWorkspaceGitChanges(root);
    expect(status()).toEqual(['A  a']);
  },
);

test('what cannot be stashed is no success, and leaves older entries where they are', async () => {
  const library = makeTestFolder();
  runTestGit(library, ['init', '--quiet']);
  runTestGit(library, ['commit', '--quiet', '--allow-empty', '-m', 'First']);
  git('submodule', '--quiet', 'add', library, 'library');
  commit('a');
  write('a', 'last week');
  await stashWorkspaceGitChanges(root);
  expect(status()).toEqual([]);
  // The submodule now points to another commit. Git shows that as a change, but a stash does not
  // take it, so no new entry comes about.
  git('-C', 'library', 'commit', '--quiet', '--allow-empty', '-m', 'Second');
  await expect(stashWorkspaceGitChanges(root)).rejects.toThrow('nothing that Git can stash');
  await expect(stashAndCheckoutWorkspaceGitBranch(root, { branchName: 'gone' })).rejects.toThrow(
    'Cannot find that branch.',
  );
  // The failed calls must not take the older entry for their own and bring it back. In that case
  // `a` would read `last week`.
  expect(read('a')).toBe('a');
  expect(git('stash', 'list')).toContain('MarroVek saved changes');
});

test('new files alone can be stashed, also those that an agent has only announced', async () => {
  git('commit', '--quiet', '--allow-empty', '-m', 'First');
  write('a');
  write(' b'); // also with space at its end
  git('add', '--intent-to-add', ' b');
  await stashWorkspaceGitChanges(root);
  expect(status()).toEqual([]);
  git('stash', 'pop', '--quiet');
  expect([read('a'), read(' b')]).toEqual(['a', ' b']);

  commit('old');
  // To git, `old` is now deleted and `new` is announced without any text, so one stash has to take
  // in a deletion and a new file together.
  renameSync(path.join(root, 'old'), path.join(root, 'new'));
  git('add', '--intent-to-add', 'new');
  await stashWorkspaceGitChanges(root);
  expect(status()).toEqual([]);
});

test('a stash leaves alone what somebody writes meanwhile, and takes it with the next attempt', async () => {
  commit('a', 'b');
  write('a', 'early\n');
  // Runs whenever git has written its index, so also just before the files are taken back.
  const hook = `#!/bin/sh
    echo . >>.git/calls
    [ $(wc -l <.git/calls) -gt 4 ] || echo "late $(wc -l <.git/calls)" >>a\n`;
  writeFileSync(path.join(root, '.git/hooks/post-index-change'), hook, { mode: 0o755 });
  await stashWorkspaceGitChanges(root);
  rmSync(path.join(root, '.git/hooks/post-index-change'));
  expect(status()).toEqual([]);
  expect(git('stash', 'list').split('\n')).toHaveLength(1);
  // The hook adds a line on its first four runs only, so the writing comes to an end. The single
  // entry has to hold all four lines: attempts that were overtaken leave neither an entry of their
  // own nor a gap in the text.
  expect(git('show', 'stash@{0}:a')).toBe('early\nlate 1\nlate 2\nlate 3\nlate 4');
});

test('a stash that the lock of an agent stops halfway begins anew', async () => {
  commit('a', 'b');
  write('b', 'staged');
  git('add', 'b');
  write('a', 'changed');
  // The lock appears when git has already put the changes into an entry.
  const lock = path.join(root, '.git/index.lock');
  const hook = `#!/bin/sh\n[ $(echo . | tee -a .git/calls | wc -l) ] && [ $(wc -l <.git/calls) = 1 ] && touch '${lock}'\n`;
  writeFileSync(path.join(root, '.git/hooks/post-index-change'), hook, { mode: 0o755 });
  // Not awaited yet, because the stash can finish only after the lock is removed below.
  const stashed = stashWorkspaceGitChanges(root);
  await vi.waitUntil(() => existsSync(lock));
  await delay(500);
  rmSync(lock);
  await stashed;
  expect(existsSync(path.join(root, '.git/calls'))).toBe(true);
  rmSync(path.join(root, '.git/hooks/post-index-change'));
  expect(git('stash', 'list').split('\n')).toHaveLength(1);
  // `--index` also restores what was staged, which shows that the attempt cut short did not mix
  // the staged `b` with the unstaged `a`.
  git('stash', 'pop', '--quiet', '--index');
  expect(status()).toEqual(['M a', 'M  b']);
});

test('a stash that cannot finish leaves the files as they were', async () => {
  write('.gitignore', '*.log');
  commit('a', 'b', 'm', 'z');
  rmSync(path.join(root, 'm'));
  // Taking the changes away means putting the file `m` back where this folder stands, and the
  // ignored file keeps the folder from going. `a` sorts before `m` and `z` after it, so files on
  // both sides of the obstacle are checked.
  write('m/kept.log'); // neither git nor the stash takes it away
  write('a', 'staged');
  git('add', 'a');
  write('a', 'later');
  write('z', 'changed');
  const before = status();
  await expect(stashWorkspaceGitChanges(root)).rejects.toThrow('Unable to stash changes');
  expect([read('a'), read('b'), read('m/kept.log'), read('z')]).toEqual([
    'later',
    'b',
    'm/kept.log',
    'changed',
  ]);
  expect(status()).toEqual(before);
  expect(git('stash', 'list')).toBe('');
});

test('what a power cut has stopped halfway comes back with the next start, as the filters of the repository want it', async () => {
  // The filters move each letter by one on the way in and back on the way out: `mine` is stored as
  // `njof`. Files that are brought back without the filter would show the stored form.
  git('config', 'filter.turned.clean', 'tr a-y b-z');
  git('config', 'filter.turned.smudge', 'tr b-z a-y');
  write('.git/info/attributes', '* filter=turned');
  commit('a', 'b', 'c');
  for (const name of ['a', 'b', 'new']) write(name, 'mine');
  await stashWorkspaceGitChanges(root);
  write('c', 'of an agent');
  // Puts a foreign entry on top of the one to be recovered, so recovery has to find its own by
  // more than its position and leave this one in place.
  git('stash', 'push', '--message', 'in the same moment');
  rmSync(path.join(root, 'a')); // git had come as far as here
  const note = '.git/marrovek/putting-aside';
  // Before the space goes the entry that was on top before the stash began. It is empty here
  // because there was none.
  write(note, ' MarroVek saved changes');
  const repository = (await resolveGitRepositoryIdentity(root)) as GitRepository;
  await recoverHalfStash(repository, true);
  expect([read('a'), read('b'), read('c'), read('new')]).toEqual(['mine', 'mine', 'c', 'mine']);
  expect(git('stash', 'list')).toMatch(/^stash@\{0\}: .*: in the same moment$/);

  // A stash that ran to its end leaves nothing to recover, so the call after it must not bring the
  // changes back.
  await stashWorkspaceGitChanges(root);
  await recoverHalfStash(repository, true);
  expect(status()).toEqual([]);
  rmSync(path.join(root, 'a')); // by its owner, and the power went before git had put anything aside
  // The note names the entry that is still on top, so nothing was put aside after it was written.
  // The missing `a` is then its owner's doing and has to stay missing.
  write(note, `${git('rev-parse', 'stash')} MarroVek saved changes`);
  await recoverHalfStash(repository, true);
  expect(existsSync(path.join(root, 'a'))).toBe(false);
});

test('a switch that does not come about leaves everything as it was, staged work too', async () => {
  commit('a', 'b');
  write('a', 'staged');
  git('add', 'a');
  write('a', 'later');
  write('new');
  const before = status();
  await expect(stashAndCheckoutWorkspaceGitBranch(root, { branchName: 'gone' })).rejects.toThrow();
  expect(status()).toEqual(before);
  expect(read('a')).toBe('later');
  expect(git('stash', 'list')).toBe('');
});

test('branches are switched with, without and around local changes', async () => {
  commit('a');
  await createWorkspaceGitBranch(root, ' feature/x ');
  write('a', 'feature');
  write('.env', 'tracked here');
  commit();
  await checkoutWorkspaceGitBranch(root, { branchName: 'main' });
  // When switching, git overwrites ignored files without asking. Here `feature/x` tracks `.env`,
  // so the switch has to be refused before git gets that far.
  write('.git/info/exclude', '.env');
  write('.env', 'of this computer');
  await expect(checkoutWorkspaceGitBranch(root, { branchName: 'feature/x' })).rejects.toThrow(
    'in the way of others with the same names: .env',
  );
  expect(read('.env')).toBe('of this computer');
  rmSync(path.join(root, '.env'));
  write('a', 'main');
  await expect(checkoutWorkspaceGitBranch(root, { branchName: 'feature/x' })).rejects.toThrow(
    'Commit or stash',
  );
  await commitAndCheckoutWorkspaceGitBranch(root, { branchName: 'feature/x' });
  expect(git('log', '-1', '--format=%s', 'main')).toBe('Commit before switching to feature/x');
  write('a', 'open');
  // Creates a remote branch whose short name reads like an option of `git switch`. Passed on as it
  // is, it could throw away the open change in `a`.
  git('update-ref', 'refs/remotes/origin/--discard-changes', 'main');
  await expect(
    checkoutWorkspaceGitBranch(root, { branchName: 'origin/--discard-changes', remote: true }),
  ).rejects.toThrow('Branch name is invalid.');
  expect(read('a')).toBe('open');
  await stashAndCheckoutWorkspaceGitBranch(root, { branchName: 'main' });
  expect(read('a')).toBe('main');
  expect(git('stash', 'list')).toContain('MarroVek: before switching to main');
  for (const name of ['', '-x', 'a..b', null]) {
    await expect(createWorkspaceGitBranch(root, name)).rejects.toThrow(/^Branch name is/);
  }
});

test('commits that were made on no branch stay within reach', async () => {
  commit('a');
  git('switch', '--quiet', '--detach');
  commit('b');
  await checkoutWorkspaceGitBranch(root, { branchName: 'main' });
  expect(existsSync(path.join(root, 'b'))).toBe(false);
  expect(git('for-each-ref', '--format=%(refname:short) %(subject)', 'refs/heads/kept-*')).toMatch(/ b$/);
  git('switch', '--quiet', '--detach');
  await checkoutWorkspaceGitBranch(root, { branchName: 'main' });
  // The second time, HEAD was detached without a new commit, so no further branch is made: `main`
  // and the one `kept-` branch are the two.
  expect(git('branch', '--format=%(refname:short)').split('\n')).toHaveLength(2);
});

test('marks are noticed at the end of a long file, and only those of the conflict', async () => {
  // The 1000 leading lines merge cleanly, since only `other` changes them, and the conflict arises
  // in the last line. Each version also has a line that looks like a mark, just before it.
  const text = (start: string, end: string) => `${`${start}\n`.repeat(1000)}<<<<<<< sample\n${end}\n`;
  const save = (start: string, end: string): void => {
    write('a', text(start, end));
    commit();
  };
  save('old', 'old');
  git('switch', '--quiet', '-c', 'other');
  save('new', 'theirs');
  git('switch', '--quiet', 'main');
  save('old', 'ours');
  expect(() => git('merge', 'other')).toThrow();
  expect(await readGitConflict(root, 'a')).toBe('marked');
  // The sample line is still there, but the own side has it too. Only marks that were added to the
  // own version count, so the file is decided.
  write('a', text('new', 'both'));
  expect(await readGitConflict(root, 'a')).toBe('decided');
});

test('conflicts are never committed with their marks, and a merge can go on or be given up', async () => {
  commit('a');
  git('switch', '--quiet', '-c', 'other');
  write('a', 'theirs');
  commit();
  git('switch', '--quiet', 'main');
  write('a', 'ours');
  commit();
  expect(() => git('merge', 'other')).toThrow();
  const refusal = 'while merge is in progress';
  await expect(commitAndCheckoutWorkspaceGitBranch(root, { branchName: 'other' })).rejects.toThrow(refusal);
  await expect(continueWorkspaceGitOperation(root)).rejects.toThrow('resolve and stage all conflicted files');
  await abortWorkspaceGitOperation(root);
  expect(read('a')).toBe('ours');
  await expect(abortWorkspaceGitOperation(root)).rejects.toThrow('no merge, rebase, cherry-pick, or revert');

  expect(() => git('merge', 'other')).toThrow();
  write('a', 'both');
  await stageWorkspaceGitPaths(root, ['a']);
  await continueWorkspaceGitOperation(root);
  expect(git('log', '-1', '--format=%s')).toBe("Merge branch 'other'");

  expect(() => git('revert', 'main~1')).toThrow();
  // The same text as in the last commit, so the revert has nothing left to commit. Continuing must
  // still bring it to an end.
  write('a', 'both'); // nothing is left of it
  await stageWorkspaceGitPaths(root, ['a']);
  await continueWorkspaceGitOperation(root);
  expect(git('status')).not.toContain('revert');

  for (const text of ['one', 'two', 'three']) {
    git('switch', '--quiet', 'other');
    write(text);
    write('a', text);
    commit();
  }
  git('switch', '--quiet', 'main');
  // The range leaves out its start, so it means the commits `two` and `three`, and git stops at
  // the first of them.
  expect(() => git('cherry-pick', 'other~2..other')).toThrow();
  // A commit made by hand settles the current pick while the rest of the sequence is still
  // waiting. The status has to go on reporting a cherry-pick, although no single pick is open.
  git('commit', '--quiet', '--all', '-m', 'In a terminal');
  expect((await getWorkspaceGitStatus(root)).sourceControl.operation).toMatchObject({ kind: 'cherry-pick' });
  await expect(continueWorkspaceGitOperation(root)).rejects.toThrow('could not apply'); // the next one
  await abortWorkspaceGitOperation(root);

  const patch = path.join(makeTestFolder(), 'patch');
  // The line end is added because the helper's output comes without the last one.
  writeFileSync(patch, `${git('format-patch', '-1', '--stdout', 'other')}\n`);
  expect(() => git('am', patch)).toThrow(); // there is other text now
  await abortWorkspaceGitOperation(root);
  expect(git('status')).not.toContain('am session');
});
