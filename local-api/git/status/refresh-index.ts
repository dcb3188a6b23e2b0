import { UNASKED } from '../ask-git.ts';
import { withoutFolderPrograms } from '../folder-programs.ts';
import { execGit, GIT_MUTATION_TIMEOUT_MS } from '../git-command.ts';

/**
 * Git remembers which files it has compared by their times. In a project that was copied or restored all of them are
 * new, so that every read compares every byte, until somebody stores what it has found out.
 */
export async function refreshGitIndex(rootPath: string): Promise<void> {
  const filters = await withoutFolderPrograms(rootPath, undefined);
  const args = [...filters, 'update-index', '-q', '--refresh'];
  await execGit(rootPath, args, { ...UNASKED, timeout: GIT_MUTATION_TIMEOUT_MS });
}
