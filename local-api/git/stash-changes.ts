import { askGit } from './ask-git.ts';
import { changeGit } from './change-git.ts';
import { explainedByGit } from './git-failure.ts';
import { specifyOwnFiles } from './untracked-files.ts';

/** Takes the folder's changes, new files included, out of its files. Git keeps them in its stash. */
export async function stashWorkspaceGitChanges(rootPath: string): Promise<void> {
  const stashing = stashEverything(rootPath, 'MarroVek saved changes');
  if ((await explainedByGit('Unable to stash changes', stashing)) === null) {
    throw new Error('Unable to stash changes: there is nothing that Git can stash.');
  }
}

/** The newest entry, whatever it came from. Answers whether it stays in the stash. */
export async function restoreWorkspaceGitStash(rootPath: string): Promise<boolean> {
  const newest = await askGit(rootPath, ['rev-parse', '--verify', '--quiet', 'refs/stash']);
  if (newest === '') throw new Error('Nothing was put aside.');
  return !(await popStash(rootPath, newest));
}

/** Of what lies below the folder. Answers like `pushStash`. */
export async function stashEverything(rootPath: string, message: string): Promise<string | null> {
  const [where, ownFiles] = await Promise.all([
    askGit(rootPath, ['rev-parse', '--show-prefix']),
    specifyOwnFiles(rootPath),
  ]);
  // Git would stop halfway at a repository inside this one.
  const isAll = where === '' && ownFiles.length === 1;
  const args = ['--include-untracked', '--message', message, ...(isAll ? [] : ['--', ...ownFiles])];
  return pushStash(rootPath, args);
}

/** Stashes, and answers the id of the new entry; null when there was nothing to put into one. */
export async function pushStash(rootPath: string, args: readonly string[]): Promise<string | null> {
  const newest = () => askGit(rootPath, ['rev-parse', '--verify', '--quiet', 'refs/stash']);
  const before = await newest();
  await changeGit(rootPath, ['stash', 'push', ...args]);
  const after = await newest();
  return after === before ? null : after;
}

/**
 * Puts the text of a stash entry back into the files, and what was staged back into the index. Answers false when it
 * does not fit what the files hold now: then the entry stays.
 */
export async function popStash(rootPath: string, id: string): Promise<boolean> {
  const apply = (...args: string[]) =>
    changeGit(rootPath, ['stash', 'apply', '--quiet', ...args, id]).then(
      () => true,
      () => false,
    );
  if (!(await apply('--index')) && !(await apply())) return false;
  await dropStash(rootPath, id);
  return true;
}

/** Entries are numbered, and another worktree or a terminal may have added one. */
export async function dropStash(rootPath: string, id: string): Promise<void> {
  const ids = (await askGit(rootPath, ['stash', 'list', '--format=%H'])).split('\n');
  const position = ids.indexOf(id);
  if (position >= 0) await changeGit(rootPath, ['stash', 'drop', '--quiet', `stash@{${position}}`]);
}

/** Adds an entry of the form that git gives its own: the files, on top of the commit and of what was staged. */
export async function storeStash(
  rootPath: string,
  tree: string,
  parents: readonly string[],
  message: string,
): Promise<void> {
  const id = await commitTree(rootPath, tree, parents, message);
  await changeGit(rootPath, ['stash', 'store', '--message', message, id]);
}

/** Also for people who have not told git their name: this is no work that they sign. */
export async function commitTree(
  rootPath: string,
  tree: string,
  parents: readonly string[],
  message: string,
): Promise<string> {
  const identity = ['-c', 'user.name=MarroVek', '-c', 'user.email=marrovek@localhost'];
  const options = parents.flatMap((parent) => ['-p', parent]);
  const args = [...identity, 'commit-tree', '--no-gpg-sign', tree, ...options, '-m', message];
  return (await changeGit(rootPath, args)).stdout.trim();
}
