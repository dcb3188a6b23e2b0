import { pullWorkspaceGit } from './pull-changes.ts';
import { pushWorkspaceGit } from './push-changes.ts';
import { askGit } from '../ask-git.ts';
import { readCurrentSyncTarget } from './current-sync-target.ts';
import { assertNoInProgressGitOperation } from '../unfinished/git-operation.ts';
import { readGitAheadBehindCounts } from './sync-target.ts';

/** Brings in what the remote has, then sends what it lacks. Answers whether text stays in the stash. */
export async function syncWorkspaceGit(rootPath: string, signal?: AbortSignal): Promise<boolean> {
  await assertNoInProgressGitOperation(rootPath, 'sync');
  const target = await readCurrentSyncTarget(rootPath);
  const theirs = target && `refs/remotes/${target.remote}/${target.branch}`;
  const isPublished =
    theirs !== null && (await askGit(rootPath, ['rev-parse', '--verify', '--quiet', theirs])) !== '';
  const leftInStash = isPublished && (await pullWorkspaceGit(rootPath, { ...(signal && { signal }) }));
  const { ahead } = isPublished ? await readGitAheadBehindCounts(rootPath, theirs) : { ahead: 1 };
  if (ahead > 0) await pushWorkspaceGit(rootPath, signal);
  return leftInStash;
}
