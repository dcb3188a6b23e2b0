/*
 * Reads the message body and the patch of one commit for display. Two git commands run side by
 * side, and if either fails, the whole call fails.
 */
import type { GitCommitDetail } from '#shared/git/workspace-git-history.ts';
import { explained } from '../../files/explained-failure.ts';
import { askGit, UNASKED } from '../ask-git.ts';
import { AUTO_COMMIT_MARK } from '../auto-commit/temporary-index.ts';
import { GIT_MUTATION_TIMEOUT_MS } from '../git-command.ts';
import { assertSafeCommitId, shortenText } from '../git-texts.ts';
import { readGitPatch } from './read-patch.ts';

const MAX_BODY_LENGTH = 50_000;

/** What a commit says, and what it has changed in the folder, line by line. A partial clone may have to fetch that. */
export async function getWorkspaceGitCommitDetail(
  rootPath: string,
  commitId: unknown,
  mayFetch = false,
): Promise<GitCommitDetail> {
  if (typeof commitId !== 'string' || commitId.trim() === '') throw new Error('Commit id is required.');
  assertSafeCommitId(commitId);
  // The suffix makes git refuse an id that belongs to a file or a folder instead of a commit. Only
  // this command gets mayFetch, because the patch needs the contents of files.
  const showing = readGitPatch(
    rootPath,
    ['show', '--format=', '--no-show-signature', `${commitId}^{commit}`, '--'],
    { ...UNASKED, mayFetch, timeout: GIT_MUTATION_TIMEOUT_MS },
  );
  const [files, body] = await Promise.all([
    explained('Unable to read git commit detail', showing),
    askGit(rootPath, ['log', '-1', '--no-show-signature', '--encoding=UTF-8', '--format=%b', commitId, '--']),
  ]);
  // A body that begins with the mark of automatic commits is left out, and other bodies are
  // limited in length.
  return {
    commit_id: commitId,
    body: body.startsWith(AUTO_COMMIT_MARK) ? '' : shortenText(body, MAX_BODY_LENGTH),
    files,
  };
}
