import { posix } from 'node:path';
import { isTemporaryName, TEMPORARY_NAME_GLOB } from '../../files/temporary-path.ts';
import { listWithGit } from '../ask-git.ts';

interface UntrackedFiles {
  readonly files: readonly string[];
  /**
   * Repositories and worktrees inside this one, which git lists as if they were files. They hold work of their own: to
   * delete them would lose it, and to stage them would leave a link that no clone can follow.
   */
  readonly repositories: readonly string[];
}

/** More do not fit into every command line. */
const MOST_PATHS = 100;

/**
 * All that git does not know in the folder and is not told to ignore, by its path from there, but for what is
 * half-written. With `wanted`, what is not among these may be missing.
 */
export async function listUntrackedFiles(
  rootPath: string,
  wanted: readonly string[] = [],
): Promise<UntrackedFiles> {
  const paths = wanted.length <= MOST_PATHS ? wanted : [];
  const args = ['--literal-pathspecs', 'ls-files', '-z', '--others', '--exclude-standard', '--', ...paths];
  const listed = await listWithGit(rootPath, args);
  const names = listed.filter((name) => !isTemporaryName(posix.basename(name)));
  return {
    files: names.filter((name) => !name.endsWith('/')),
    repositories: names.filter((name) => name.endsWith('/')).map((name) => name.slice(0, -1)),
  };
}

/** Names everything below the folder but the repositories inside it, and what is half-written by then. */
export async function specifyOwnFiles(rootPath: string): Promise<readonly string[]> {
  const { repositories } = await listUntrackedFiles(rootPath);
  const halfWritten = `:(exclude,glob)**/${TEMPORARY_NAME_GLOB}`;
  return ['.', halfWritten, ...repositories.map((name) => `:(exclude,literal)${name}`)];
}
