/*
 * Checks what a commit or a pull leaves behind when a hook never returns. Each test works with
 * real git in a fresh clone, one commit behind its server because a colleague has pushed
 * meanwhile. The hook really loops, while the timeout that ends it is reached by moving a fake
 * clock.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { commitWorkspaceGit } from './changes/commit-changes.ts';
import { GIT_MUTATION_TIMEOUT_MS } from './git-command.ts';
import { pullWorkspaceGit } from './sync/pull-changes.ts';
import { runTestGit } from './test-git.ts';

let root: string;
const git = (...args: readonly string[]) => runTestGit(root, args);
const at = (name: string) => path.join(root, name);
const write = (name: string, text: string) => writeFileSync(at(name), text);

beforeEach(() => {
  const server = makeTestFolder();
  const colleague = makeTestFolder();
  root = makeTestFolder();
  runTestGit(server, ['init', '--quiet', '--bare']);
  runTestGit(root, ['clone', '--quiet', server, '.']);
  git('config', 'user.name', 'Ada');
  git('config', 'user.email', 'ada@example.org');
  write('a', 'a\nb\nc\nd\n');
  write('b', '');
  git('add', '--all');
  git('commit', '--quiet', '-m', 'First');
  git('push', '--quiet');
  runTestGit(colleague, ['clone', '--quiet', server, '.']);
  // The colleague adds a line at the top and the pull tests one at the bottom, so both merge
  // without a conflict.
  writeFileSync(path.join(colleague, 'a'), 'theirs\na\nb\nc\nd\n');
  runTestGit(colleague, ['commit', '--quiet', '--all', '-m', 'Theirs']);
  runTestGit(colleague, ['push', '--quiet']);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});
afterEach(() => {
  vi.useRealTimers();
});

/** Lets the patience of the application run out as soon as the hook runs, which does not listen to reason. */
async function withEndlessHook<Result>(name: string, change: () => Promise<Result>): Promise<Result> {
  const [hook, mark] = [at(`.git/hooks/${name}`), at('.git/hook-runs')];
  // The mark tells the test that the hook is running; the trap makes the shell ignore a polite
  // request to end.
  const script = `#!/bin/sh\ntouch '${mark}'\ntrap '' TERM\nwhile :; do sleep 0.1; done\n`;
  writeFileSync(hook, script, { mode: 0o755 });
  const result = change();
  let hasEnded = false;
  const end = () => void (hasEnded = true);
  // Handles a rejection at once, so that it does not count as unhandled while the clock moves; the
  // caller still gets it from the returned promise.
  result.then(end, end);
  await vi.waitUntil(() => existsSync(mark));
  // Later git commands must not run into the same hook, and a leftover mark would make the next
  // call move the clock too early.
  rmSync(hook);
  rmSync(mark);
  await vi.advanceTimersByTimeAsync(GIT_MUTATION_TIMEOUT_MS);
  // In small steps: what it asks git after that needs time of its own.
  await vi.waitUntil(async () => {
    await vi.advanceTimersByTimeAsync(100);
    return hasEnded;
  });
  return result;
}

test('a commit that a hook holds up was made or was not, and the next one works', async () => {
  write('b', 'one');
  git('add', '--all');
  // This hook runs when the commit already exists, so the call has to succeed despite the timeout.
  await withEndlessHook('post-commit', () => commitWorkspaceGit(root, 'Made'));
  expect(git('log', '-1', '--format=%s')).toBe('Made');
  write('b', 'two');
  git('add', '--all');
  const commit = withEndlessHook('pre-commit', () => commitWorkspaceGit(root, 'Refused'));
  await expect(commit).rejects.toThrow('timed out after 120s');
  // A lock on the index left by the ended git would make this fail.
  await commitWorkspaceGit(root, 'Again');
  expect(git('log', '-2', '--format=%s')).toBe('Again\nMade');
});

// Without a commit of its own the branch can fast-forward, and the colleague's line stays. With
// one the branches have diverged, and the expected text lacks that line.
test.each([
  ['post-merge', false, 'theirs\na\nb\nc\nd\nopen'],
  ['post-checkout', true, 'a\nb\nc\nd\nopen'],
])('open work is back after a pull that the hook %s holds up', async (hook, hasCommits, expected) => {
  if (hasCommits) git('commit', '--quiet', '--allow-empty', '-m', 'Mine');
  write('a', 'a\nb\nc\nd\nopen');
  // Either outcome is fine here; only the state afterwards counts.
  await withEndlessHook(hook, () => pullWorkspaceGit(root)).catch(() => {});
  expect(readFileSync(at('a'), 'utf8')).toBe(expected);
  expect(git('stash', 'list')).toBe('');
  expect(git('status')).not.toContain('in progress');
});
