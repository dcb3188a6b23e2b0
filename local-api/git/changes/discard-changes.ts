import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { mapWithLimit } from '#shared/map-with-limit.ts';
import { listWithGit } from '../ask-git.ts';
import { discardFiles } from './discarded-changes.ts';
import { listFilesInTheWay, listFolders } from '../stash/files-in-the-way.ts';
import { explainedByGit } from '../git-failure.ts';
import { normalizeGitPathList } from '../git-paths.ts';
import { forgetAnnouncedFiles } from '../stash/stash-changes.ts';
import { listUntrackedFiles } from './untracked-files.ts';

/** Gives files back the text that is staged or else committed, and deletes new ones. */
export async function discardWorkspaceGitPaths(rootPath: string, paths: unknown): Promise<void> {
  await explainedByGit('Unable to discard changes', discard(rootPath, normalizeGitPathList(paths)));
}

/** What is staged stays, and so do conflicts. */
export async function discardAllWorkspaceGitChanges(rootPath: string): Promise<void> {
  await explainedByGit('Unable to discard all changes', discard(rootPath, null));
}

/** How often it begins again when an agent writes the same files at the same time. */
const ATTEMPTS = 6;

async function discard(rootPath: string, wanted: readonly string[] | null): Promise<void> {
  await forgetAnnouncedFiles(rootPath, wanted);
  for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
    const changes = await findChanges(rootPath, wanted);
    if (changes.changed.length + changes.created.length === 0) return;
    if (await discardFiles(rootPath, changes)) return;
  }
  throw new Error('Another program keeps changing the files.');
}

async function findChanges(
  rootPath: string,
  wanted: readonly string[] | null,
): Promise<{ readonly changed: readonly string[]; readonly created: readonly string[] }> {
  const names = wanted && new Set(wanted);
  const isWanted = (name: string): boolean => names === null || names.has(name);
  const { files, repositories } = await listUntrackedFiles(rootPath, wanted ?? []);
  const replaced = (await listChanged(rootPath, 'DT')).filter(isWanted);
  const others = await findPathsOfRepositories(rootPath, wanted ?? replaced, repositories);
  if (wanted && others.length > 0) throw new Error(`"${others[0]}" is a repository of its own.`);
  const isOwn = (name: string): boolean => !others.includes(name);
  const inTheWay = await listFilesInTheWay(rootPath, replaced.filter(isOwn));
  return {
    changed: (await listChanged(rootPath, 'MDT')).filter((name) => isWanted(name) && isOwn(name)),
    created: [...new Set([...files.filter(isWanted), ...inTheWay])],
  };
}

/** Those where a repository of its own lies now. Git would put a file there, and all of its work would be gone. */
async function findPathsOfRepositories(
  rootPath: string,
  names: readonly string[],
  repositories: readonly string[],
): Promise<readonly string[]> {
  const around = new Set(repositories.flatMap(listFolders));
  const marks = await mapWithLimit(names, 32, (name) =>
    lstat(path.join(rootPath, name, '.git')).catch(() => null),
  );
  return names.filter((name, index) => marks[index] !== null || around.has(name));
}

/**
 * Files that are modified (M), gone (D) or something else now (T). Not those that the user has hidden from git, conflicts
 * and submodules, all of which "." would mean as well.
 */
function listChanged(rootPath: string, kinds: 'MDT' | 'DT'): Promise<readonly string[]> {
  const options = ['--name-only', `--diff-filter=${kinds}`, '--ignore-submodules', '--relative', '-z'];
  return listWithGit(rootPath, ['diff', '-0', ...options]); // with "-0", conflicts are nothing but that
}
