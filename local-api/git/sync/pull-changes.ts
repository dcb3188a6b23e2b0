import { setTimeout as delay } from 'node:timers/promises';
import { askGit, findHead } from '../ask-git.ts';
import { changeGit, findLock } from '../change-git.ts';
import { readCurrentSyncTarget } from './current-sync-target.ts';
import { fetchRemote } from './fetch-remotes.ts';
import { assertNothingInTheWay } from '../stash/files-in-the-way.ts';
import { explainedByGit, getGitErrorOutput, GitFailure } from '../git-failure.ts';
import {
  giveUpGitOperation,
  assertNoInProgressGitOperation,
  readGitOperation,
} from '../unfinished/git-operation.ts';
import { recoverChangesAside, withChangesAside } from '../stash/put-aside.ts';
import { resolveGitRepositoryIdentity, type GitRepository } from '../repository-identity.ts';
import { assertRoomFor } from '../room-on-disk.ts';
import { withSubmodules } from './submodules.ts';
import { readGitAheadBehindCounts } from './sync-target.ts';

interface PullOptions {
  readonly signal?: AbortSignal;
  /** The news of the remote have just been fetched. */
  readonly isFetched?: boolean;
}

/**
 * Brings in what the remote branch has. Everything that takes long comes first, while the files are as they were; what
 * has changed here is moved as little as possible. Answers whether text that was put aside stays in the stash.
 */
export async function pullWorkspaceGit(rootPath: string, options: PullOptions = {}): Promise<boolean> {
  await assertNoInProgressGitOperation(rootPath, 'pull');
  return explainedByGit('Unable to pull changes', pull(rootPath, options));
}

async function pull(rootPath: string, { signal, isFetched = false }: PullOptions): Promise<boolean> {
  const repository = await resolveGitRepositoryIdentity(rootPath);
  if (!repository.repository) throw new Error('Current workspace is not a Git repository.');
  const hasRecovered = await recoverChangesAside(repository);
  const target = await readCurrentSyncTarget(rootPath);
  if (!target) throw new Error('no Git remote is configured.');
  const { remote, branch } = target;
  if (!isFetched) await fetchRemote(rootPath, remote, { signal });

  const theirs = `refs/remotes/${remote}/${branch}`;
  if (!(await askGit(rootPath, ['rev-parse', '--verify', '--quiet', theirs]))) {
    throw new Error(`'${remote}' has no branch '${branch}'.`);
  }
  const hasCommits = Boolean(await findHead(rootPath));
  const { ahead, behind } = hasCommits
    ? await readGitAheadBehindCounts(rootPath, theirs)
    : { ahead: 0, behind: 1 };
  if (behind === 0) return !hasRecovered;
  await assertNothingInTheWay(repository.topLevel, theirs);
  await assertRoomFor(repository.topLevel, { target: theirs });
  const fits = await withSubmodules(repository.topLevel, () =>
    ahead > 0 ? join(repository, theirs) : fastForward(repository, theirs),
  );
  return !(hasRecovered && fits);
}

/** A rebase would take merges apart, and forget how their conflicts were resolved. */
async function join(repository: GitRepository, theirs: string): Promise<boolean> {
  await changeGit(repository.topLevel, ['var', 'GIT_COMMITTER_IDENT']); // fails before anything has changed
  const ownMerge = await askGit(repository.topLevel, ['rev-list', '--merges', '-1', `${theirs}..HEAD`]);
  const message = `Merge remote-tracking branch '${theirs.replace('refs/remotes/', '')}'`;
  const args = ownMerge
    ? ['merge', '--allow-unrelated-histories', '-m', message]
    : ['rebase', '--no-fork-point'];
  return withChangesAside(repository, () =>
    begin(repository, [...args, '--no-autostash', theirs]).catch((error: unknown) =>
      hasArrived(repository, theirs, error),
    ),
  );
}

/** Git leaves changed files alone unless new text comes for them. */
async function fastForward(repository: GitRepository, theirs: string): Promise<boolean> {
  const merge = () =>
    changeGit(repository.topLevel, ['merge', '--ff-only', '--no-autostash', '--progress', theirs], {
      endsWhenSilent: true,
    });
  try {
    await merge();
    return true;
  } catch (error) {
    const isInTheWay = /local changes to the following files would be overwritten/i.test(
      getGitErrorOutput(error),
    );
    if (!isInTheWay) return hasArrived(repository, theirs, error);
  }
  return withChangesAside(repository, () =>
    merge().catch((error: unknown) => hasArrived(repository, theirs, error)),
  );
}

/** A hook that runs afterwards may never end. The files are there all the same. */
async function hasArrived({ topLevel }: GitRepository, theirs: string, error: unknown): Promise<true> {
  if (!(error instanceof GitFailure && error.killed)) throw error;
  const [{ behind }, { kind }] = await Promise.all([
    readGitAheadBehindCounts(topLevel, theirs),
    readGitOperation(topLevel),
  ]);
  if (behind === 0 && kind === null) return true;
  throw error;
}

/** How often it begins again when somebody works in the repository at the same time. */
const ATTEMPTS = 3;

/** Joins the commits made here with those that came. */
async function begin({ topLevel }: GitRepository, args: readonly string[]): Promise<void> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      await changeGit(topLevel, args, { endsWhenSilent: true, isOneStep: false });
      return;
    } catch (error) {
      // A conflict waits for the user. For anything else, such as a missing name, there is nothing to resolve.
      const isOurs = !getGitErrorOutput(error).includes('already a rebase-');
      const { kind, hasConflicts } = await readGitOperation(topLevel);
      if (!isOurs || hasConflicts) throw error;
      if (kind === args[0]) await giveUpGitOperation(topLevel);
      if (findLock(error) === null || attempt === ATTEMPTS) throw error;
      await delay(500);
    }
  }
}
