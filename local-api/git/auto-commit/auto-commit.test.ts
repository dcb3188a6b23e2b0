/*
 * Runs the automatic commit on real repositories and reads the result back with git: the commit,
 * the status and the journal's folder. Before each test, `root` becomes a fresh repository with
 * one commit of old.md, and the helpers work on whatever `root` holds at that moment. A test
 * prepares files, hooks or settings, calls `run`, and compares. For crashes, a second Node process
 * is killed by a hook in the middle of its commit, and this process then takes up the journal left
 * there.
 */
import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import { resolveGitRepositoryIdentity, type GitRepository } from '../repository-identity.ts';
import { runTestGit } from '../test-git.ts';
import { runWorkspaceGitAutoCommit } from './auto-commit.ts';
import { recoverWorkspaceGitAutoCommit } from './finish-auto-commit.ts';
import { autoCommitJournal } from './journal.ts';

let root: string;
const git = (...args: readonly string[]) => runTestGit(root, args);
const write = (name: string, text = name) => {
  mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
  writeFileSync(path.join(root, name), text);
};
const hook = (name: string, script: string) => {
  write(`.git/hooks/${name}`, `#!/bin/sh\n${script}\n`);
  chmodSync(path.join(root, '.git/hooks', name), 0o755);
};
const identify = async (folder = '') =>
  (await resolveGitRepositoryIdentity(path.join(root, folder))) as GitRepository;
const run = async (folder = '', isStillWanted = () => true) =>
  runWorkspaceGitAutoCommit(await identify(folder), isStillWanted);
const committed = () => git('show', '--format=', '--name-only', 'HEAD').split('\n');

beforeEach(() => {
  root = makeTestFolder();
  git('init', '--quiet');
  git('config', 'user.name', 'Ada');
  git('config', 'user.email', 'ada@example.org');
  write('old.md');
  git('add', '--all');
  git('commit', '--quiet', '--message', 'Start');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

test('new files are committed with a message that counts them; everything else stays as the user has it', async () => {
  write('old.md', 'changed');
  // As a pathspec, [1] is a pattern that matches "Notes 1.md", so this file is only found if paths
  // are taken literally.
  write('Notes [1].md');
  write('folder/:x.md');
  mkdirSync(path.join(root, 'agent'));
  runTestGit(path.join(root, 'agent'), ['init', '--quiet']);
  write('agent/work.md');
  write('gone/.git', 'gitdir: /nowhere');
  write('gone/work.md');

  expect(await run()).toMatchObject({ commitId: git('rev-parse', 'HEAD'), pathCount: 2 });
  expect(git('log', '-1', '--format=%s')).toBe('Marrovek autosave: add 2 files');
  expect(committed()).toEqual(['Notes [1].md', 'folder/:x.md']);
  // Porcelain status puts a space before the M of an unstaged change, which is trimmed here at the
  // start of the output. Staged, it would be an M with two spaces after it.
  expect(git('status', '--porcelain').split('\n')).toEqual(['M old.md', '?? agent/', '?? gone/']);
  expect(await run()).toEqual({ commitId: null, reason: 'no-new-files' });
  expect(readdirSync(path.join(root, '.git/marrovek'))).toEqual([]);
});

test('a folder below the top of its repository commits its own files, the first commit of a branch included', async () => {
  git('checkout', '--quiet', '--orphan', 'fresh');
  // An orphan branch keeps the old index, in which old.md would count as staged by the user and
  // stop the commit.
  git('rm', '--quiet', '--cached', '--', 'old.md');
  write('notes/a.md');
  write('b.md');
  expect(await run('notes')).toMatchObject({ pathCount: 1 });
  expect(committed()).toEqual(['notes/a.md']);
  expect(git('status', '--porcelain').split('\n')).toEqual(['?? b.md', '?? old.md']);
});

test('what a hook adds to the commit is not staged to be taken back; what the user has staged meanwhile stays', async () => {
  write('a.md');
  write('old.md', 'changed');
  // The hook inherits the temporary index, so the commit takes old.md as well while the checkout's
  // index still has both old versions. `updateIndex` must reset a.md and old.md, but not mine.md,
  // which the commit lacks.
  hook('pre-commit', 'echo formatted > a.md; git add --all');
  // Without the variable, git add writes to the checkout's index, as a user's terminal would.
  hook('post-commit', 'unset GIT_INDEX_FILE; echo mine > mine.md; git add mine.md');
  expect(await run()).toMatchObject({ pathCount: 1 });
  expect(git('show', 'HEAD:a.md')).toBe('formatted');
  expect(git('status', '--porcelain')).toBe('A  mine.md');
});

/**
 * The parent of the test process is still running, so the lease names a live owner.
 */
const ANOTHER_APPLICATION = JSON.stringify({ owner_token: crypto.randomUUID(), pid: process.ppid });

test.each<[obstacle: string, prepare: () => void]>([
  ['user-staged-changes', () => (write('old.md', 'staged'), git('add', 'old.md'))],
  ['operation-in-progress', () => write('.git/MERGE_HEAD', git('rev-parse', 'HEAD'))],
  ['named-branch-required', () => git('checkout', '--quiet', '--detach')],
  ['author-identity-required', () => git('config', 'user.email', '')],
  ['commit-signing-required', () => git('config', 'commit.gpgsign', 'yes')],
  ['sensitive-file', () => write('keys/Site.PEM')],
  ['unsupported-file', () => symlinkSync('old.md', path.join(root, 'link'))],
  ['too-many-new-files', () => Array.from({ length: 100 }, (_, index) => write(`many/${index}`))],
  ['too-many-new-files', () => write('film', 'x'.repeat(10 * 1024 * 1024))],
  ['commit-rejected', () => hook('pre-commit', 'exit 1')],
  ['busy', () => write('.git/marrovek/auto-commit.lease.json', ANOTHER_APPLICATION)],
])('%s: nothing is committed, staged or left behind', async (reason, prepare) => {
  // Keeps 'no-new-files' from being the answer, and tips both limits: 100 files and this one make
  // 101, and 10 MiB and its 6 bytes are too much.
  write('new.md');
  prepare();
  const before = [git('rev-parse', 'HEAD'), git('status', '--porcelain')];
  expect(await run()).toMatchObject({ commitId: null, reason });
  // A rejected commit gets furthest: new.md is already in the checkout's index when the hook
  // fails, and has to be taken out again.
  expect([git('rev-parse', 'HEAD'), git('status', '--porcelain')]).toEqual(before);
  expect(await autoCommitJournal.read(await identify())).toBeNull();
});

// The second callback answers true but moves HEAD, so only the comparison with `expected_head` can
// stop the commit.
test.each([
  ['the folder', () => false],
  ['the branch', () => git('commit', '--quiet', '--allow-empty', '--message', 'Of an agent') === ''],
])('%s changes at the last moment: nothing is committed', async (_, isStillWanted) => {
  write('new.md');
  expect(await run('', isStillWanted)).toEqual({ commitId: null, reason: 'content-changed' });
  expect(git('status', '--porcelain')).toBe('?? new.md');
});

/** Another process makes the commit, and is killed by the hook as soon as git has started that. */
function crashIn(name: string, rest = ''): void {
  // $PPID is git, and the parent of git is the application. The hook itself lives on and runs
  // `rest`.
  hook(name, `kill -9 $(ps -o ppid= -p $PPID)\n${rest}`);
  const script = `
    import { runWorkspaceGitAutoCommit } from '#local-api/git/auto-commit/auto-commit.ts';
    import { resolveGitRepositoryIdentity } from '#local-api/git/repository-identity.ts';
    await runWorkspaceGitAutoCommit(await resolveGitRepositoryIdentity(${JSON.stringify(root)}), () => true);`;
  const { signal } = spawnSync(process.execPath, ['--input-type=module', '--eval', script], {
    stdio: 'ignore',
  });
  // Any other end would mean that the script failed before git reached the hook.
  expect(signal).toBe('SIGKILL');
}

test('a commit whose application was killed is finished after the next start', async () => {
  write('new.md');
  crashIn('post-commit');
  // In a later commit, the hook would kill the test process itself.
  rmSync(path.join(root, '.git/hooks/post-commit'));
  expect(git('status', '--porcelain')).toBe(''); // else the next commit would remove it
  // The outcome comes from the journal and the commit found by its trailer; no second commit is
  // made.
  expect(await run()).toEqual({ commitId: git('rev-parse', 'HEAD'), pathCount: 1 });
  expect(git('status', '--porcelain')).toBe('');
  expect(readdirSync(path.join(root, '.git/marrovek'))).toEqual([]);
});

test.each([1, 130])(
  'git that outlives its application in a hook commits nothing after a start %i seconds later',
  async (seconds) => {
    write('new.md');
    const released = path.join(root, '.git/released');
    crashIn('pre-commit', `until [ -e '${released}' ]; do sleep 0.05; done; touch '${released}-2'`);
    // Only the date is faked: the entry looks older, while real timers go on for the waiting
    // below.
    vi.useFakeTimers({ now: Date.now() + seconds * 1000, toFake: ['Date'] });
    await recoverWorkspaceGitAutoCommit(await identify()).finally(vi.useRealTimers);
    writeFileSync(released, '');
    await vi.waitUntil(() => existsSync(`${released}-2`));
    // The second file appears before the hook has returned, so git still needs time to read the
    // index and give up.
    await delay(500); // git ends
    expect(git('log', '--format=%s')).toBe('Start');

    rmSync(path.join(root, '.git/hooks/pre-commit'));
    // After the start at 1 second the journal is still there and answers 'busy' until its age
    // reaches `GIT_MUTATION_TIMEOUT_MS`.
    vi.useFakeTimers({ now: Date.now() + 130_000, toFake: ['Date'] });
    expect(await run().finally(vi.useRealTimers)).toMatchObject({ pathCount: 1 });
    expect(git('status', '--porcelain')).toBe('');
  },
);
