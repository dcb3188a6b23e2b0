import type { GitDiffDetail } from '#shared/git/workspace-git-history.ts';
import { explained } from '../../files/explained-failure.ts';
import { UNASKED } from '../ask-git.ts';
import { GIT_MUTATION_TIMEOUT_MS } from '../git-command.ts';
import { assertSafeCommitId } from '../git-texts.ts';
import { readGitPatch } from './read-patch.ts';

/** What a commit has changed in the folder, line by line. A partial clone may have to fetch that. */
export async function getWorkspaceGitCommitDetail(
  rootPath: string,
  commitId: unknown,
  mayFetch = false,
): Promise<GitDiffDetail> {
  if (typeof commitId !== 'string' || commitId.trim() === '') throw new Error('Commit id is required.');
  assertSafeCommitId(commitId);
  const showing = readGitPatch(
    rootPath,
    ['show', '--format=', '--no-show-signature', `${commitId}^{commit}`, '--'],
    { ...UNASKED, mayFetch, timeout: GIT_MUTATION_TIMEOUT_MS },
  );
  return { commit_id: commitId, files: await explained('Unable to read git commit detail', showing) };
}
