import { constants } from 'node:fs';
import { appendFile, mkdir, realpath } from 'node:fs/promises';
import path, { posix } from 'node:path';
import { isTemporaryName, TEMPORARY_NAME_GLOB } from '../../files/temporary-path.ts';
import { listWithGit } from '../ask-git.ts';
import { assertOwnCheckout, type GitRepository } from '../repository-identity.ts';
import { readMark } from '../unfinished/read-mark.ts';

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

/** Neither a link nor a pipe: whoever has packed the repository could have us write anywhere. */
const APPEND =
  constants.O_WRONLY | constants.O_APPEND | constants.O_CREAT | constants.O_NOFOLLOW | constants.O_NONBLOCK;

/**
 * Agents and scripts commit all that they find, also in the middle of a save. So git itself is told to leave out what is
 * half-written, in a list that stays in this copy of the repository.
 */
export async function ignoreHalfWritten(repository: GitRepository): Promise<void> {
  await assertOwnCheckout(repository);
  const folder = path.join(repository.commonDir, 'info');
  const list = path.join(folder, 'exclude');
  if ((await readMark(list)).includes(TEMPORARY_NAME_GLOB)) return;
  await mkdir(folder, { recursive: true });
  if ((await realpath(folder)) !== folder) return;
  await appendFile(list, `\n# What MarroVek is still writing\n${TEMPORARY_NAME_GLOB}\n`, { flag: APPEND });
}
