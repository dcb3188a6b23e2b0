import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import type { GitOperationKind, GitOperationState } from '#shared/git/workspace-git-status.ts';
import { askGit, doesGitList } from '../ask-git.ts';
import { changeGit } from '../change-git.ts';
import { readChangedFiles } from '../status/changed-files.ts';
import type { GitOutput } from '../git-command.ts';
import { explainedByGit } from '../git-failure.ts';
import { assertRoomFor } from '../room-on-disk.ts';
import { sparingHiddenFiles } from './hidden-files.ts';
import { assertRebaseWaits, repeatInterruptedCommit } from './interrupted-rebase.ts';
import { keepUnfinishedWork } from './keep-unfinished-work.ts';
import { readMark } from './read-mark.ts';

const OPERATION_MARKS: readonly (readonly [name: string, kind: GitOperationKind])[] = [
  ['rebase-apply/applying', 'am'],
  ['rebase-merge', 'rebase'],
  ['rebase-apply', 'rebase'],
  ['MERGE_HEAD', 'merge'],
  ['CHERRY_PICK_HEAD', 'cherry-pick'],
  ['REVERT_HEAD', 'revert'],
];

/** What git has begun in a checkout and not finished. */
export async function readGitOperationKind(gitDir: string): Promise<GitOperationKind | null> {
  const marks = await Promise.all(
    OPERATION_MARKS.map(([name, kind]) =>
      stat(path.join(gitDir, name)).then(
        () => kind,
        () => null,
      ),
    ),
  );
  return marks.find((kind) => kind !== null) ?? (await readMarkInTable(gitDir)) ?? readRestOfSeries(gitDir);
}

/** Newer repositories keep some marks in a table with their branches, which only git can read. */
async function readMarkInTable(gitDir: string): Promise<GitOperationKind | null> {
  if (!existsSync(path.join(gitDir, 'reftable'))) return null;
  const list = [
    'for-each-ref',
    '--include-root-refs',
    '--format=%(refname)',
    'CHERRY_PICK_HEAD',
    'REVERT_HEAD',
  ];
  const mark = await askGit(gitDir, ['--git-dir=.', ...list]);
  return OPERATION_MARKS.find(([name]) => name === mark)?.[1] ?? null;
}

/** Of several commits, one was committed in a terminal: git waits before the next, and leaves no mark of its own. */
async function readRestOfSeries(gitDir: string): Promise<GitOperationKind | null> {
  const rest = await readMark(path.join(gitDir, 'sequencer/todo'));
  if (rest === '') return null;
  return rest.startsWith('revert ') ? 'revert' : 'cherry-pick';
}

/** What people want to know of what git has begun and not finished. */
export async function readGitOperationState(gitDir: string): Promise<GitOperationState | null> {
  const kind = await readGitOperationKind(gitDir);
  if (kind === null) return null;
  const readFirst = async (...names: readonly string[]): Promise<string> => {
    const texts = names.map((name) => readMark(path.join(gitDir, name)));
    return (await Promise.all(texts)).join('').trim();
  };
  const [head, aside] = await Promise.all([
    readFirst('rebase-merge/head-name', 'rebase-apply/head-name'),
    kind === 'merge'
      ? askGit(gitDir, ['--git-dir=.', 'rev-parse', '--verify', '--quiet', 'MERGE_AUTOSTASH'])
      : readFirst('rebase-merge/autostash', 'rebase-apply/autostash'),
  ]);
  const [, branch = null] = /^refs\/heads\/(.+)$/.exec(head) ?? [];
  return { kind, branch, hasChangesAside: aside !== '' };
}

/** Files with conflicts would go into the next commit as they are, marks and all. */
export async function assertNoInProgressGitOperation(rootPath: string, requested: string): Promise<void> {
  const { kind, hasConflicts } = await readGitOperation(rootPath);
  if (kind) {
    throw new Error(
      `Unable to ${requested} changes while ${kind} is in progress. Resolve and continue it, or abort it first.`,
    );
  }
  if (hasConflicts) {
    throw new Error(
      `Unable to ${requested} changes while unresolved file conflicts remain. Resolve and stage them first.`,
    );
  }
}

/** Answers whether text that was put aside meanwhile is still in the stash. */
export async function continueWorkspaceGitOperation(rootPath: string): Promise<boolean> {
  const { kind, hasConflicts } = await readGitOperation(rootPath);
  if (!kind) {
    throw new Error(
      'Unable to continue Git operation: no merge, rebase, cherry-pick, or revert is in progress.',
    );
  }
  if (hasConflicts) {
    throw new Error('Unable to continue Git operation: resolve and stage all conflicted files first.');
  }
  const { stderr } = await explainedByGit(`Unable to continue ${kind}`, proceed(rootPath, kind));
  return hasLeftInStash(stderr);
}

async function proceed(rootPath: string, kind: GitOperationKind): Promise<GitOutput> {
  const ask = (...args: string[]) => askGit(rootPath, args);
  if (kind === 'rebase' || kind === 'am') {
    const topLevel = await ask('rev-parse', '--show-toplevel');
    const gitDir = await ask('rev-parse', '--absolute-git-dir');
    await assertRebaseWaits(topLevel, gitDir);
    await repeatInterruptedCommit(topLevel, gitDir);
    // They refuse to go on without what somebody has written since all conflicts were resolved.
    const changed = await readChangedFiles(topLevel, '--ignore-submodules', undefined);
    const paths = changed.map((file) => file.path);
    if (paths.length > 0) await changeGit(topLevel, ['add', '--all'], { paths });
  } else if (kind !== 'merge') {
    // When nothing of a commit is left, these stop again and again.
    const mark = kind === 'revert' ? 'REVERT_HEAD' : 'CHERRY_PICK_HEAD';
    const [isStopped, staged, committed] = await Promise.all([
      ask('rev-parse', '--verify', '--quiet', mark),
      ask('write-tree'),
      ask('rev-parse', 'HEAD^{tree}'),
    ]);
    if (isStopped !== '' && staged !== '' && staged === committed)
      return changeGit(rootPath, [kind, '--skip']);
  }
  return changeGit(rootPath, [kind, '--continue']);
}

/** Answers whether text is in the stash: what somebody has written since the operation stopped goes there too. */
export async function abortWorkspaceGitOperation(rootPath: string): Promise<boolean> {
  await assertRebaseWaits(rootPath, await askGit(rootPath, ['rev-parse', '--absolute-git-dir']));
  return giveUpGitOperation(rootPath);
}

/** For an operation that we have begun ourselves, and that has failed. */
export async function giveUpGitOperation(rootPath: string): Promise<boolean> {
  const { kind } = await readGitOperation(rootPath);
  if (!kind) {
    throw new Error(
      'Unable to abort Git operation: no merge, rebase, cherry-pick, or revert is in progress.',
    );
  }
  const aborting = async () => {
    const topLevel = await askGit(rootPath, ['rev-parse', '--show-toplevel']);
    await assertRoomFor(topLevel, { target: kind === 'rebase' ? 'ORIG_HEAD' : 'HEAD' });
    const hasKept = await keepUnfinishedWork(rootPath, kind);
    const { stderr } = await sparingHiddenFiles(topLevel, () => changeGit(rootPath, [kind, '--abort']));
    return hasKept || hasLeftInStash(stderr);
  };
  return explainedByGit(`Unable to abort ${kind}`, aborting());
}

/** Git reports success when only the text that it had put aside does not fit any more. */
function hasLeftInStash(stderr: string): boolean {
  return stderr.includes('Your changes are safe in the stash');
}

/** What git has begun in the folder's checkout, and whether files still hold both sides. */
export async function readGitOperation(
  rootPath: string,
): Promise<{ kind: GitOperationKind | null; hasConflicts: boolean }> {
  const [gitDir, hasConflicts] = await Promise.all([
    askGit(rootPath, ['rev-parse', '--absolute-git-dir']),
    doesGitList(rootPath, ['ls-files', '--unmerged', '-z', '--', ':/']),
  ]);
  return { kind: await readGitOperationKind(gitDir), hasConflicts };
}
