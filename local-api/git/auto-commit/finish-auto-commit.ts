import type { AutoCommitOutcome } from '#shared/git/auto-commit.ts';
import { replaceFile } from '../../files/replace-file.ts';
import { askGit, findHead } from '../ask-git.ts';
import { changeGit } from '../change-git.ts';
import { GIT_MUTATION_TIMEOUT_MS } from '../git-command.ts';
import { acquireRepositoryLease } from '../journals/operation-lease.ts';
import type { GitRepository } from '../repository-identity.ts';
import { listCommittedFiles, listStagedFiles } from './index-files.ts';
import { autoCommitJournal, type AutoCommitEntry } from './journal.ts';
import { removeTemporaryIndex, temporaryIndexPath, trailerOf } from './temporary-index.ts';

/** Finishes what an application that was killed has left halfway; null when the way is free. */
export async function recoverWorkspaceGitAutoCommit(
  repository: GitRepository,
): Promise<AutoCommitOutcome | null> {
  if (!(await autoCommitJournal.read(repository))) return null; // most folders have no reason to hold the lease
  return alone(repository, () => recoverAlone(repository));
}

/** One application at a time: two releases may run side by side, each with the folder open. */
export async function alone<Result>(
  repository: GitRepository,
  run: () => Promise<Result>,
): Promise<Result | AutoCommitOutcome> {
  const lease = await acquireRepositoryLease(repository, 'auto-commit.lease.json');
  if (!lease) return { commitId: null, reason: 'busy' };
  try {
    return await run();
  } finally {
    await lease.release();
  }
}

/** The same for whoever holds the lease. */
export async function recoverAlone(repository: GitRepository): Promise<AutoCommitOutcome | null> {
  const entry = await autoCommitJournal.read(repository);
  if (!entry) return null;
  const age = Date.now() - Date.parse(entry.created_at);
  if (await findCommit(repository, entry)) {
    const outcome = await finishAutoCommit(repository, entry);
    await removeTemporaryIndex(repository, entry);
    return outcome;
  }
  // Git outlives the application while a hook runs. Without its index it would commit that all files are gone; with one
  // that it cannot read it commits nothing. So these few bytes stay, and replace what lies there: in a repository from
  // somebody else, that may be a link to any file.
  await replaceFile(temporaryIndexPath(repository, entry), Buffer.from('ended'), 0o600);
  const isYoung = age >= 0 && age < GIT_MUTATION_TIMEOUT_MS; // somebody may have set the clock back
  if (isYoung) return { commitId: null, reason: 'busy' };
  return finishAutoCommit(repository, entry);
}

/** Brings the checkout in line with what has become of the commit. Answers null when there is none. */
export async function finishAutoCommit(
  repository: GitRepository,
  entry: AutoCommitEntry,
): Promise<AutoCommitOutcome | null> {
  const [commitId, head] = await Promise.all([findCommit(repository, entry), findHead(repository.topLevel)]);
  await updateIndex(repository, entry, commitId, head || null);
  await autoCommitJournal.clear(repository);
  return commitId ? { commitId, pathCount: entry.paths.length } : null;
}

/**
 * The new files are as the commit has them, or no longer staged if there is none. A hook may have changed them, and have
 * added others, of which the checkout's index has not heard. What the user has staged meanwhile stays.
 */
async function updateIndex(
  { topLevel }: GitRepository,
  { paths, expected_head: before }: AutoCommitEntry,
  commitId: string,
  head: string | null,
): Promise<void> {
  const unlikeHead = await listStagedFiles(topLevel, head);
  if (unlikeHead.length === 0) return;
  const [unlikeBefore, committed] = await Promise.all([
    listStagedFiles(topLevel, before),
    commitId ? listCommittedFiles(topLevel, commitId) : [],
  ]);
  const touched = new Set(committed);
  for (const { path } of unlikeBefore) touched.delete(path);
  for (const path of paths) touched.add(path);
  const behind = unlikeHead.map(({ path }) => path).filter((path) => touched.has(path));
  if (behind.length > 0) await changeGit(topLevel, ['reset', '--quiet'], { paths: behind, isUnasked: true });
}

/** Also when others have committed on top of it, or the user has gone to another branch. */
function findCommit({ topLevel }: GitRepository, entry: AutoCommitEntry): Promise<string> {
  const earlier = entry.expected_head ? [`^${entry.expected_head}`] : [];
  const search = ['--max-count=1', '--fixed-strings', `--grep=${trailerOf(entry)}`];
  return askGit(topLevel, ['rev-list', ...search, entry.branch_ref, ...earlier, '--']);
}
