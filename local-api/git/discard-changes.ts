import { lstat, rm, rmdir } from 'node:fs/promises';
import path from 'node:path';
import { mapWithLimit } from '#shared/map-with-limit.ts';
import { askGit } from './ask-git.ts';
import { changeGit } from './change-git.ts';
import { keepDiscarded } from './discarded-changes.ts';
import { explainedByGit, getGitErrorOutput } from './git-failure.ts';
import { normalizeGitPathList } from './git-paths.ts';
import { listUntrackedFiles } from './untracked-files.ts';

/** Gives files back the text that is staged or else committed, and deletes new ones. */
export async function discardWorkspaceGitPaths(rootPath: string, paths: unknown): Promise<void> {
  const wanted = normalizeGitPathList(paths);
  async function discard(): Promise<void> {
    const { files, repositories } = await listUntrackedFiles(rootPath, wanted);
    const [repository] = await findPathsOfRepositories(rootPath, wanted, repositories);
    if (repository !== undefined) throw new Error(`"${repository}" is a repository of its own.`);
    const untracked = new Set(files);
    const changed = wanted.filter((name) => !untracked.has(name));
    // A file that comes back takes the place of a folder with new files.
    const known = new Set(wanted);
    const created = files.filter((name) => [name, ...listFolders(name)].some((each) => known.has(each)));
    await keepDiscarded(rootPath, { changed, created });
    if (changed.length > 0) await changeGit(rootPath, ['restore', '--worktree'], { paths: changed });
    await deleteFiles(rootPath, created);
  }
  await explainedByGit('Unable to discard changes', discard());
}

/** What is staged stays, and so do conflicts. */
export async function discardAllWorkspaceGitChanges(rootPath: string): Promise<void> {
  async function discard(): Promise<void> {
    const { files, repositories } = await listUntrackedFiles(rootPath);
    const replaced = await askGit(rootPath, ['diff', '--name-only', '--diff-filter=DT', '--relative', '-z']);
    const names = replaced.split('\0').filter(Boolean);
    const others = await findPathsOfRepositories(rootPath, names, repositories);
    await keepDiscarded(rootPath, { changed: null, created: files });
    // First what may fail, so that a failure has deleted nothing.
    const rest = others.map((name) => `:(exclude,literal)${name}`);
    await changeGit(rootPath, ['restore', '--worktree', '--ignore-unmerged', '--', '.', ...rest]).catch(
      (error: unknown) => {
        const knowsNoFile = /pathspec '\.' did not match/.test(getGitErrorOutput(error));
        if (!knowsNoFile) throw error;
      },
    );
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

/** "a/b" and "a" of "a/b/c". */
function listFolders(name: string): readonly string[] {
  const folder = path.dirname(name);
  return folder === '.' ? [] : [folder, ...listFolders(folder)];
}

function allowMissingFolder(error: NodeJS.ErrnoException): void {
  if (error.code !== 'ENOTDIR') throw error;
}

async function deleteFiles(rootPath: string, names: readonly string[]): Promise<void> {
  const folders = new Set<string>();
  for (const name of names) {
    // Of a link, the link itself. What was restored may stand where a folder with new files was.
    await rm(path.join(rootPath, name), { force: true }).catch(allowMissingFolder);
    for (const folder of listFolders(name)) folders.add(folder);
  }
  // Those that are empty now, the deepest first. Git would not even know of them.
  const deepestFirst = [...folders].toSorted((one, other) => other.length - one.length);
  for (const folder of deepestFirst) await rmdir(path.join(rootPath, folder)).catch(() => {});
}
