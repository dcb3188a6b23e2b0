import { randomUUID } from 'node:crypto';
import { copyFile } from 'node:fs/promises';
import path from 'node:path';
import type { AutoCommitObstacle, AutoCommitOutcome } from '#shared/git/auto-commit.ts';
import { allowMissing } from '../../files/allow-missing.ts';
import { askGit, findHead } from '../ask-git.ts';
import { changeGit } from '../change-git.ts';
import { getGitErrorOutput, GitFailure } from '../git-failure.ts';
import { readGitOperationKind } from '../unfinished/git-operation.ts';
import type { GitRepository } from '../repository-identity.ts';
import { alone, finishAutoCommit, recoverAlone } from './finish-auto-commit.ts';
import { listStagedFiles } from './index-files.ts';
import { autoCommitJournal, type AutoCommitEntry } from './journal.ts';
import { findNewFiles } from './new-files.ts';
import { removeTemporaryIndex, temporaryIndexPath, trailerOf } from './temporary-index.ts';

/**
 * Commits the folder's new files, and nothing else: what the user has changed or staged stays as it is. The commit
 * comes from an index of its own, and a journal tells how to go on if the application ends in the middle:
 *
 *     journal ──> index of its own ──> the checkout's index ──> commit, with the user's hooks ──> journal cleared
 */
export async function runWorkspaceGitAutoCommit(
  repository: GitRepository,
  /** Asked at the last moment before the commit. */
  isStillWanted: () => boolean | Promise<boolean>,
): Promise<AutoCommitOutcome> {
  return alone(repository, () => runAlone(repository, isStillWanted));
}

async function runAlone(
  repository: GitRepository,
  isStillWanted: () => boolean | Promise<boolean>,
): Promise<AutoCommitOutcome> {
  const recovered = await recoverAlone(repository);
  if (recovered) return recovered;
  const { branch, head } = await readHead(repository);
  const [obstacle, newFiles] = await Promise.all([
    findObstacle(repository, branch, head),
    findNewFiles(repository),
  ]);
  if (obstacle) return notDone(obstacle);
  if ('commitId' in newFiles) return newFiles;

  const entry: AutoCommitEntry = {
    schema_version: 1,
    operation_id: randomUUID(),
    branch_ref: branch,
    expected_head: head,
    paths: newFiles,
    created_at: new Date().toISOString(),
  };
  await autoCommitJournal.create(repository, entry);
  const failure = await commit(repository, entry, isStillWanted);
  await removeTemporaryIndex(repository, entry);
  return (await finishAutoCommit(repository, entry)) ?? notDone(failure ?? 'failed');
}

/** What the user has begun or has not set up yet. */
async function findObstacle(
  { topLevel, gitDir }: GitRepository,
  branch: string,
  head: string | null,
): Promise<AutoCommitObstacle | null> {
  const [staged, operation, settings] = await Promise.all([
    listStagedFiles(topLevel, head), // and those with conflicts
    readGitOperationKind(gitDir),
    askGit(topLevel, ['config', '-z', '--get-regexp', String.raw`^(user\.(name|email)|commit\.gpgsign)$`]),
  ]);
  // "user.name", a line break, "Ada". The last one counts, and a name alone means yes.
  const valueOf = new Map(
    settings.split('\0').map((setting) => {
      const [name = '', value = 'yes'] = setting.split('\n');
      return [name, value];
    }),
  );
  if (operation) return 'operation-in-progress';
  if (!branch.startsWith('refs/heads/')) return 'named-branch-required';
  if (!valueOf.get('user.name') || !valueOf.get('user.email')) return 'author-identity-required';
  if (/^(?:yes|true|on|\d*[1-9])$/i.test(valueOf.get('commit.gpgsign') ?? ''))
    return 'commit-signing-required';
  return staged.length > 0 ? 'user-staged-changes' : null;
}

async function readHead({ topLevel }: GitRepository): Promise<{ branch: string; head: string | null }> {
  const [branch, head] = await Promise.all([
    askGit(topLevel, ['symbolic-ref', '--quiet', 'HEAD']),
    findHead(topLevel),
  ]);
  return { branch, head: head || null };
}

/** Answers why there may be no commit, though a hook can fail after it. */
async function commit(
  repository: GitRepository,
  entry: AutoCommitEntry,
  isStillWanted: () => boolean | Promise<boolean>,
): Promise<AutoCommitObstacle | null> {
  const { topLevel, gitDir } = repository;
  const { paths, expected_head: expectedHead } = entry;
  const indexFile = temporaryIndexPath(repository, entry);
  let isCommitting = false;
  try {
    // A copy knows the times of all files; from an empty one, git would read the whole project again.
    await copyFile(path.join(gitDir, 'index'), indexFile).catch(allowMissing);
    await changeGit(topLevel, ['add'], { paths, indexFile });
    const staged = await listStagedFiles(topLevel, expectedHead, indexFile);
    const isExact =
      staged.length === paths.length &&
      staged.every(({ path: file, status }) => status === 'added' && paths.includes(file));
    if (!isExact || !(await isStillWanted())) return 'content-changed';

    // Before the commit: an index that did not know the files yet would look as if the user had staged their removal, and
    // whoever commits while a hook still runs would remove them.
    await changeGit(topLevel, ['add'], { paths });
    // At the very last: on top of another commit, this one would take back what that has changed.
    const { branch, head } = await readHead(repository);
    if (branch !== entry.branch_ref || head !== expectedHead) return 'content-changed';
    isCommitting = true;
    const title = `Marrovek autosave: add ${paths.length} ${paths.length === 1 ? 'file' : 'files'}`;
    await changeGit(topLevel, ['commit', '--quiet', '-m', title, '-m', trailerOf(entry)], { indexFile });
    return null;
  } catch (error) {
    console.warn('An automatic commit failed:', getGitErrorOutput(error));
    return isCommitting && error instanceof GitFailure && !error.killed ? 'commit-rejected' : 'failed';
  }
}

function notDone(reason: AutoCommitObstacle): AutoCommitOutcome {
  return { commitId: null, reason };
}
