/*
 * Resolves the folder to its repository, acquires the lease for that repository and hands the
 * resolved repository to the callback, whose result is returned.
 */
import { createPublishError } from '#shared/cloud/publish-error.ts';
import { acquireRepositoryLease } from '../journals/operation-lease.ts';
import { resolveGitRepositoryIdentity, type GitRepository } from '../repository-identity.ts';

/** Nobody else, in whatever process, ties the repository to the cloud or unties it meanwhile. */
export async function withCloudGitLease<Result>(
  rootPath: string,
  run: (repository: GitRepository) => Promise<Result>,
): Promise<Result> {
  const repository = await resolveGitRepositoryIdentity(rootPath);
  if (!repository.repository) {
    throw createPublishError('REPOSITORY_REQUIRED', 'Current workspace is not a Git repository.');
  }
  const lease = await acquireRepositoryLease(repository, 'cloud-git-operation.lease.json');
  // Without the lease the callback does not run at all.
  if (!lease) {
    throw createPublishError(
      'PUBLISHING_ELSEWHERE',
      "Another Desktop process is already updating this worktree's Cloud Git operation.",
      true,
    );
  }
  try {
    return await run(repository);
  } finally {
    // Runs after a failure of the callback too, so a failed operation does not keep the repository
    // leased.
    await lease.release();
  }
}
