/*
 * Asks git which paths an index or a commit changes, leaving the index as it is.
 */
import { listWithGit, UNASKED } from '../ask-git.ts';
import { parseNameStatus, type ChangedFile } from '../status/changed-files.ts';
import { execGit, GIT_MUTATION_TIMEOUT_MS } from '../git-command.ts';

/** What an index holds otherwise than a commit, or than nothing. Reads no file of the checkout. */
export async function listStagedFiles(
  topLevel: string,
  commit: string | null,
  indexFile: string | null = null,
): Promise<readonly ChangedFile[]> {
  const options = { ...UNASKED, indexFile, timeout: GIT_MUTATION_TIMEOUT_MS };
  // Empty input gives the id of the empty tree, so before the first commit every indexed file
  // counts as added.
  const tree = commit ?? (await execGit(topLevel, ['hash-object', '-t', 'tree', '--stdin'])).stdout.trim();
  const args = ['diff-index', '--cached', '--name-status', '-z', '--no-renames', tree, '--'];
  return parseNameStatus((await execGit(topLevel, args, options)).stdout);
}

export function listCommittedFiles(topLevel: string, commit: string): Promise<readonly string[]> {
  // Without --root, a first commit would list nothing; without -r, folders would stand for their
  // files.
  const options = ['--root', '--no-commit-id', '--name-only', '--no-renames', '-r', '-z'];
  return listWithGit(topLevel, ['diff-tree', ...options, commit, '--']);
}
