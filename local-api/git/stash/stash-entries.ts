import { askGit } from '../ask-git.ts';
import { changeGit, type ChangeOptions } from '../change-git.ts';

/** The newest entry with this message. Agents, terminals and other worktrees use the same stash. */
export async function findStashEntry(rootPath: string, message: string): Promise<string | null> {
  const entries = (await askGit(rootPath, ['stash', 'list', '--format=%H %gs'])).split('\n');
  const entry = entries.find((one) => one.endsWith(`: ${message}`));
  return entry?.split(' ')[0] ?? null;
}

export const LEFT_BY_PULL = 'MarroVek: did not fit after a pull';

/** The newest entry. If it was made on another branch, or is left from a pull on any, that of this one goes first. */
export async function findEntryToRestore(rootPath: string): Promise<string | null> {
  const branch = await askGit(rootPath, ['branch', '--show-current']);
  const entries = (await askGit(rootPath, ['stash', 'list', '--format=%H %gs'])).split('\n');
  const branchOf = (entry = '') => /^\S+ (?:WIP on|On) ([^:]+): /.exec(entry)?.[1]; // in every language
  const [newest] = entries;
  const isLeftByPull = ['autostash', LEFT_BY_PULL].some((message) => newest?.endsWith(` ${message}`));
  const ownEntry = (branchOf(newest) || isLeftByPull) && entries.find((entry) => branchOf(entry) === branch);
  return (ownEntry || newest)?.split(' ')[0] || null;
}

/** Entries are numbered, and another worktree or a terminal may have added one. */
export async function dropStash(
  rootPath: string,
  id: string,
  options: Pick<ChangeOptions, 'isUnasked'> = {},
): Promise<void> {
  const ids = (await askGit(rootPath, ['stash', 'list', '--format=%H'])).split('\n');
  const position = ids.indexOf(id);
  if (position >= 0) await changeGit(rootPath, ['stash', 'drop', '--quiet', `stash@{${position}}`], options);
}
