import { lstat, rm, rmdir } from 'node:fs/promises';
import path from 'node:path';
import { mapWithLimit } from '#shared/map-with-limit.ts';
import { listWithGit } from './ask-git.ts';
import { changeGit } from './change-git.ts';
import { keepDiscarded } from './discarded-changes.ts';
import { listFilesInTheWay, listFolders } from './files-in-the-way.ts';
import { explainedByGit } from './git-failure.ts';
import { normalizeGitPathList } from './git-paths.ts';
import { forgetAnnouncedFiles } from './stash-changes.ts';
import { listUntrackedFiles } from './untracked-files.ts';

/** Gives files back the text that is staged or else committed, and deletes new ones. */
export async function discardWorkspaceGitPaths(rootPath: string, paths: unknown): Promise<void> {
  const wanted = normalizeGitPathList(paths);
  async function discard(): Promise<void> {
    await forgetAnnouncedFiles(rootPath, wanted);
    const { files, repositories } = await listUntrackedFiles(rootPath, wanted);
    const [repository] = await findPathsOfRepositories(rootPath, wanted, repositories);
    if (repository !== undefined) throw new Error(`"${repository}" is a repository of its own.`);
    const untracked = new Set(files);
    const changed = wanted.filter((name) => !untracked.has(name));
    const created = wanted.filter((name) => untracked.has(name));
    const known = new Set(changed);
    const replaced = (await listReplacedFiles(rootPath)).filter((name) => known.has(name));
    const inTheWay = await listFilesInTheWay(rootPath, replaced);
    await keepDiscarded(rootPath, { changed, created: [...new Set([...created, ...inTheWay])] });
    if (changed.length > 0) await changeGit(rootPath, ['restore', '--worktree'], { paths: changed });
    await deleteFiles(rootPath, created);
  }
  await explainedByGit('Unable to discard changes', discard());
}

/** What is staged stays, and so do conflicts. */
export async function discardAllWorkspaceGitChanges(rootPath: string): Promise<void> {
  async function discard(): Promise<void> {
    await forgetAnnouncedFiles(rootPath);
    const { files, repositories } = await listUntrackedFiles(rootPath);
    const replaced = await listReplacedFiles(rootPath);
    const others = await findPathsOfRepositories(rootPath, replaced, repositories);
    const restored = replaced.filter((name) => !others.includes(name));
    const inTheWay = await listFilesInTheWay(rootPath, restored);
    await keepDiscarded(rootPath, { changed: null, created: [...new Set([...files, ...inTheWay])] });
    // First what may fail, so that a failure has deleted nothing. Only what git lists: "." also means files that the user
    // has hidden from it, and submodules.
    const names = ['diff', '--name-only', '--diff-filter=MDT', '--ignore-submodules', '--relative', '-z'];
    const paths = (await listWithGit(rootPath, names)).filter((name) => !others.includes(name));
    const args = ['restore', '--worktree', '--no-recurse-submodules', '--ignore-unmerged'];
    if (paths.length > 0) await changeGit(rootPath, args, { paths });
    await deleteFiles(rootPath, files);
  }
  await explainedByGit('Unable to discard all changes', discard());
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

/** Those that are gone, or something else now. */
function listReplacedFiles(rootPath: string): Promise<readonly string[]> {
  return listWithGit(rootPath, ['diff', '--name-only', '--diff-filter=DT', '--relative', '-z']);
}

/** What was restored may stand where a new file or its folder was. */
function allowRestored(error: NodeJS.ErrnoException): void {
  if (error.code !== 'ENOTDIR' && error.code !== 'ERR_FS_EISDIR') throw error;
}

async function deleteFiles(rootPath: string, names: readonly string[]): Promise<void> {
  const folders = new Set<string>();
  for (const name of names) {
    await rm(path.join(rootPath, name), { force: true }).catch(allowRestored); // of a link, the link itself
    for (const folder of listFolders(name)) folders.add(folder);
  }
  // Those that are empty now, the deepest first. Git would not even know of them.
  const deepestFirst = [...folders].toSorted((one, other) => other.length - one.length);
  for (const folder of deepestFirst) await rmdir(path.join(rootPath, folder)).catch(() => {});
}
