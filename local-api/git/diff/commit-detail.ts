import type { GitDiffDetail } from '#shared/git/workspace-git-history.ts';
import { explained } from '../../files/explained-failure.ts';
import { UNASKED } from '../ask-git.ts';
import { GIT_MUTATION_TIMEOUT_MS } from '../git-command.ts';
import { assertSafeCommitId } from '../git-texts.ts';
import { readGitPatch } from './read-patch.ts';

/**
 * What a commit has changed in the folder, line by line. A clone may lack old contents; git fetches them only where the
 * user trusts the remote.
 */
export async function getWorkspaceGitCommitDetail(
  rootPath: string,
  commitId: unknown,
  trustsRemote = false,
): Promise<GitDiffDetail> {
  if (typeof commitId !== 'string' || commitId.trim() === '') throw new Error('Commit id is required.');
  assertSafeCommitId(commitId);
  const showing = readGitPatch(
    rootPath,
    ['show', '--format=', '--no-show-signature', `${commitId}^{commit}`, '--'],
    trustsRemote ? { ...UNASKED, isolated: false, timeout: GIT_MUTATION_TIMEOUT_MS } : UNASKED,
  );
  return { commit_id: commitId, files: await explained('Unable to read git commit detail', showing) };
}
