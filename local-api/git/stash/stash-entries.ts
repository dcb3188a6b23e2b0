import { askGit } from '../ask-git.ts';
import { changeGit, type ChangeOptions } from '../change-git.ts';

/** The newest entry with this message. Agents, terminals and other worktrees use the same stash. */
export async function findStashEntry(rootPath: string, message: string): Promise<string | null> {
  const entries = (await askGit(rootPath, ['stash', 'list', '--format=%H %gs'])).split('\n');
  const entry = entries.find((one) => one.endsWith(`: ${message}`));
  return entry?.split(' ')[0] ?? null;
}

/** The newest entry of this branch, or else of all. What a pull has left is of none, and was already tried there. */
export async function findEntryToRestore(rootPath: string): Promise<string | null> {
  const branch = await askGit(rootPath, ['branch', '--show-current']);
  const entries = (await askGit(rootPath, ['stash', 'list', '--format=%H %gs'])).split('\n');
  const branchOf = (entry: string) => /^\S+ (?:WIP on|On) ([^:]+): /.exec(entry)?.[1]; // in every language
  const entry = entries.find((one) => branchOf(one) === branch) ?? entries[0];
  return entry?.split(' ')[0] || null;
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
