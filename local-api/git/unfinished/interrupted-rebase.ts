import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { replaceFile } from '../../files/replace-file.ts';
import { doesGitList } from '../ask-git.ts';
import { isGitAtWork } from '../git-processes.ts';
import { readMark } from './read-mark.ts';

/** How long others may take to end, such as reads of the user's terminal. */
const PATIENCE_MS = 2_000;

/** What a rebase does with one of its commits. */
const COMMIT_COMMAND = /^(?:pick|reword|edit|squash|fixup|merge|[prefsm]) /;

/** Fails while a rebase runs, in a terminal for instance: only one that waits can go on or be given up. */
export async function assertRebaseWaits(rootPath: string, gitDir: string): Promise<void> {
  if (!existsSync(path.join(gitDir, 'rebase-merge')) || isStopped(gitDir)) return;
  for (const end = performance.now() + PATIENCE_MS; await isGitAtWork(rootPath); await delay(100)) {
    if (performance.now() > end)
      throw new Error('Another git process seems to be running in this repository.');
  }
}

/** Git has stopped for the user, and knows at which commit. */
function isStopped(gitDir: string): boolean {
  return existsSync(path.join(gitDir, 'rebase-merge/stopped-sha'));
}

/**
 * Git notes a commit as done before it begins with it. If it was killed just then, or has lost the application that
 * listened to it, it would go on without that commit, which therefore has its turn again.
 */
export async function repeatInterruptedCommit(topLevel: string, gitDir: string): Promise<void> {
  const [todo, done] = ['git-rebase-todo', 'done'].map((name) => path.join(gitDir, 'rebase-merge', name));
  const commands = (await readMark(done!)).trimEnd().split('\n');
  const last = commands.pop() ?? '';
  if (isStopped(gitDir) || !COMMIT_COMMAND.test(last)) return;
  if (await doesGitList(topLevel, ['diff', '--name-only', '--ignore-submodules', '-z', 'HEAD'])) {
    throw new Error('Git was interrupted in the middle of a commit.'); // nobody knows how much of it is there
  }
  // In one step each: on a full disk, the commits that are still to come would go with the old list.
  const write = (file: string, text: string) => replaceFile(file, Buffer.from(text), 0o644);
  await write(todo!, `${last}\n${await readFile(todo!, 'utf8')}`);
  await write(done!, commands.map((command) => `${command}\n`).join(''));
}
