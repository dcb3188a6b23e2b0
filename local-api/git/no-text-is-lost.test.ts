/*
 * Puts a checkout through a run of random steps and checks that no text written in it gets lost.
 * In each step some texts may be added and a colleague may push; then a change runs, perhaps
 * beside an agent that commits, or it runs in a process that gets killed. A change may fail, but a
 * missing text may not: `written` holds what must be found again, `collectTexts` gathers the
 * places where it may lie, and `story` tells what happened. One seed drives the choices, so
 * another call of `random` alters the story of every seed.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { beforeEach, expect, test } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { commitWorkspaceGit } from './changes/commit-changes.ts';
import { discardAllWorkspaceGitChanges } from './changes/discard-changes.ts';
import { restoreDiscardedGitChanges } from './changes/discarded-changes.ts';
import { abortWorkspaceGitOperation, continueWorkspaceGitOperation } from './unfinished/git-operation.ts';
import { pullWorkspaceGit } from './sync/pull-changes.ts';
import { pushWorkspaceGit } from './sync/push-changes.ts';
import { recoverChangesAside } from './stash/put-aside.ts';
import { resolveGitRepositoryIdentity } from './repository-identity.ts';
import { runTestGit } from './test-git.ts';
import { restoreWorkspaceGitStash, stashWorkspaceGitChanges } from './stash/stash-changes.ts';
import {
  commitAndCheckoutWorkspaceGitBranch,
  stashAndCheckoutWorkspaceGitBranch,
} from './changes/switch-branch.ts';
import { syncWorkspaceGit } from './sync/sync-changes.ts';

/**
 * The same seed repeats the choices, but not the timing of killed processes and agents.
 */
const SEED = Number(process.env['TEST_SEED'] ?? Date.now() % 100_000);
const STEPS = 16;

let root: string;
let colleague: string;
const git = (...args: readonly string[]) => runTestGit(root, args);

// The colleague clones last, when there is a pushed `main` to start from. `other` exists in `root`
// alone at first.
beforeEach(() => {
  const server = makeTestFolder();
  [root, colleague] = [makeTestFolder(), makeTestFolder()];
  runTestGit(server, ['init', '--quiet', '--bare']);
  git('clone', '--quiet', server, '.');
  for (const name of ['a', 'b']) writeFileSync(path.join(root, name), '0\n1\n2\n3\n4\n5\n6\n7\n8\n9\n');
  git('config', 'user.name', 'Ada');
  git('config', 'user.email', 'ada@example.org');
  git('add', '--all');
  git('commit', '--quiet', '-m', 'First');
  git('push', '--quiet');
  git('branch', 'other');
  runTestGit(colleague, ['clone', '--quiet', server, '.']);
});

/** A sequence that can be had again by its seed. */
function createRandom(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    // With seed 1 the state becomes 1,103,527,590, about 0.51 of 2 ** 31, so `random(3)` gives 1.
    // As the state stays below 2 ** 31, the answer stays below `below`.
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return Math.floor((state / 2 ** 31) * below);
  };
}

/**
 * Each entry has to answer with a promise. Where git is called directly, `async` turns what
 * `runTestGit` throws into a rejection, which the loop can note as a result.
 */
const CHANGES = {
  stage: async () => git('add', '--all'),
  commit: () => commitWorkspaceGit(root, ''),
  stash: () => stashWorkspaceGitChanges(root),
  restoreStash: () => restoreWorkspaceGitStash(root),
  discard: () => discardAllWorkspaceGitChanges(root),
  restoreDiscarded: () => restoreDiscardedGitChanges(root),
  stashAndSwitch: () => stashAndCheckoutWorkspaceGitBranch(root, { branchName: otherBranch() }),
  commitAndSwitch: () => commitAndCheckoutWorkspaceGitBranch(root, { branchName: otherBranch() }),
  merge: async () => git('merge', '--quiet', otherBranch()), // as in a terminal
  pull: () => pullWorkspaceGit(root),
  push: () => pushWorkspaceGit(root),
  sync: () => syncWorkspaceGit(root),
  continue: () => continueWorkspaceGitOperation(root),
  abort: () => abortWorkspaceGitOperation(root),
};
const KILLED = {
  pull: ['pull-changes.ts', 'pullWorkspaceGit'],
  stash: ['stash-changes.ts', 'stashWorkspaceGitChanges'],
  stageAll: ['stage-changes.ts', 'stageAllWorkspaceGitChanges'],
  commit: ['commit-changes.ts', 'commitWorkspaceGit'],
} as const;

function otherBranch(): string {
  return git('branch', '--show-current') === 'main' ? 'other' : 'main';
}

/** Runs a change in a process that is killed, with git or without. */
async function runKilled([file, name]: readonly [string, string], afterMs: number, withGit: boolean) {
  const script = `const changes = await import(${JSON.stringify(path.join(import.meta.dirname, file))});
    console.log('ready'); await changes.${name}(${JSON.stringify(root)}).catch(() => {});`;
  const args = ['--input-type=module', '--eval', script];
  const child = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'ignore'] });
  // The child prints just before it starts the change, so `afterMs` leaves out the time that Node
  // takes to start. A child that ends without a word must not block the test.
  await Promise.race([once(child.stdout, 'data'), once(child, 'exit')]);
  await delay(afterMs);
  // Has to come before the kill: once the child is dead, its own children get another parent and
  // can't be found through it.
  const running = listDescendants(child.pid!);
  child.kill('SIGKILL');
  // Without `withGit`, the git processes outlive their parent and finish their work.
  for (const id of withGit ? running : []) {
    try {
      process.kill(id, 'SIGKILL');
    } catch {
      // It has ended by itself.
    }
  }
  // Whatever is still running would write into the repository during the next step.
  await expect.poll(() => running.filter(isRunning)).toEqual([]);
  // The next start of the system finds what git has left.
  if (withGit) for (const lock of findLocks()) execFileSync('touch', ['-d', '2001-01-01', lock]);
}

function findLocks(): readonly string[] {
  const folder = path.join(root, '.git');
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  return names.filter((name) => name.endsWith('.lock')).map((name) => path.join(folder, name));
}

function listDescendants(id: number): readonly number[] {
  const processes = execFileSync('ps', ['-A', '-o', 'pid=,ppid='], { encoding: 'utf8' }).trim().split('\n');
  const pairs = processes.map((line) => line.trim().split(/\s+/).map(Number));
  // With the pairs 11 10 and 12 11, the children of 10 are 11 and then 12, so grandchildren are
  // found too.
  const childrenOf = (parent: number): readonly number[] =>
    pairs.flatMap(([child = 0, itsParent]) => (itsParent === parent ? [child, ...childrenOf(child)] : []));
  return childrenOf(id);
}

/**
 * A process in state Z has ended, but stays in `/proc` until its parent collects it. Counted as
 * running, it could keep the poll waiting.
 */
function isRunning(id: number): boolean {
  return existsSync(`/proc/${id}`) && !/^State:\s+Z/m.test(readFileSync(`/proc/${id}/status`, 'utf8'));
}

/** Commits at the same time, or tries to. */
function startAgent(): Promise<unknown> {
  const agent = spawn('sh', ['-c', 'git add --all; git commit --quiet --message Agent'], {
    cwd: root,
    stdio: 'ignore',
  });
  // The exit code doesn't matter: the agent may find nothing to commit, or the index locked.
  return once(agent, 'exit');
}

/** Every text in a file, a commit or the stash, what was discarded, and what git gives back at the end of a rebase. */
function collectTexts(): string {
  // Only the names come from the index. A text that is staged but in no file, commit or stash
  // entry counts as lost.
  const files = git('ls-files', '-z', '--cached', '--others').split('\0').filter(Boolean);
  const inFiles = files.map((name) => {
    const place = path.join(root, name);
    return existsSync(place) ? readFileSync(place, 'utf8') : '';
  });
  const discarded = git('for-each-ref', '--format=%(refname)', 'refs/worktree');
  // The refs lead to the newest entry only; older ones are found through the reflog.
  const entries = [
    git('stash', 'list', '--format=%H'),
    discarded && git('log', '--walk-reflogs', '--format=%H', discarded),
  ].flatMap((list) => list.split('\n').filter(Boolean));
  const autostash = path.join(root, '.git/rebase-merge/autostash');
  if (existsSync(autostash)) entries.push(readFileSync(autostash, 'utf8').trim());
  const objects = git('rev-list', '--objects', '--all', 'HEAD', ...entries).split('\n');
  // Trees are binary, and latin1 takes any byte while it leaves the plain texts readable. The
  // output can outgrow the 1 MiB that Node allows by default.
  const blobs = execFileSync('git', ['cat-file', '--batch'], {
    cwd: root,
    input: objects.map((line) => line.slice(0, 40)).join('\n'),
    maxBuffer: 2 ** 28,
    encoding: 'latin1',
  });
  return [...inFiles, blobs].join('\n');
}

test.runIf(process.platform === 'linux')(
  `no text is lost, whatever happens (TEST_SEED=${SEED})`,
  async () => {
    const random = createRandom(SEED);
    const pick = <Item>(list: readonly Item[]) => list[random(list.length)]!;
    const written: string[] = [];
    const story: string[] = [];

    /** Adds a line somewhere, as somebody who writes would. */
    function edit(folder: string): void {
      // The full stop keeps "text 1." from being found within "text 12.".
      const text = `text ${written.length}.`;
      // Half of the edits go to `a`, which makes conflicts likely.
      const file = path.join(folder, pick(['a', 'a', 'b', `new ${random(5)}`]));
      const lines = existsSync(file) ? readFileSync(file, 'utf8').split('\n') : [''];
      // The place is always before an existing piece, so the empty one after the last line break
      // stays last. A new file becomes the text and a line break.
      lines.splice(random(lines.length), 0, text);
      writeFileSync(file, lines.join('\n'));
      if (folder === root) written.push(text);
    }
    function receive(): void {
      const run = (...args: readonly string[]) => runTestGit(colleague, args);
      run('fetch', '--quiet');
      // Starts from what the server has now, so that the push is not refused for being behind.
      run('reset', '--quiet', '--hard', 'origin/main');
      edit(colleague);
      run('add', '--all');
      run('commit', '--quiet', '-m', 'Theirs');
      run('push', '--quiet');
    }

    for (let step = 0; step < STEPS; step += 1) {
      for (let count = random(3); count > 0; count -= 1) edit(root);
      if (random(3) === 0) receive();
      if (random(3) === 0) {
        const name = pick(Object.keys(KILLED) as (keyof typeof KILLED)[]);
        const withGit = random(2) === 0;
        story.push(`killed ${name}${withGit ? ' with git' : ''}`);
        await runKilled(KILLED[name], random(900), withGit);
        const repository = await resolveGitRepositoryIdentity(root);
        // The killed process could not clean up after itself, so this one does. If that fails, the
        // search for the texts still decides.
        if (repository.repository) await recoverChangesAside(repository).catch(() => {});
      } else {
        const name = pick(Object.keys(CHANGES) as (keyof typeof CHANGES)[]);
        const agent = random(3) === 0 ? startAgent() : null;
        // A refusal is a fair outcome, so its first line only goes into the story.
        const result = await CHANGES[name]().then(
          () => 'done',
          (error: Error) => error.message.split('\n')[0],
        );
        // A commit still under way would disturb the next step or the search for texts.
        await agent;
        story.push(`${name}${agent ? ' beside an agent' : ''}: ${result}`);
      }
      // Looks after steps 4, 9 and 14, counted from 0, which narrows down where a text went
      // missing.
      if (step % 5 === 4) {
        const texts = collectTexts();
        const lost = written.filter((text) => !texts.includes(text));
        expect(lost, story.join('\n')).toEqual([]);
      }
    }
    // Giving up an operation can lose text as well, so the last search comes after it. It may
    // fail, as when nothing is unfinished.
    await abortWorkspaceGitOperation(root).catch(() => {});
    const texts = collectTexts();
    expect(
      written.filter((text) => !texts.includes(text)),
      story.join('\n'),
    ).toEqual([]);
    if (process.env['TEST_SEED']) console.log(story.join('\n'));
  },
);
