import { rm, rmdir } from 'node:fs/promises';
import path from 'node:path';
import { changeGit } from './change-git.ts';
import { keepDiscarded } from './discarded-changes.ts';
import { explainedByGit, getGitErrorOutput } from './git-failure.ts';
import { normalizeGitPathList } from './git-paths.ts';
import { listUntrackedFiles } from './untracked-files.ts';

/** Gives files back the text that is staged or else committed, and deletes new ones. */
export async function discardWorkspaceGitPaths(rootPath: string, paths: unknown): Promise<void> {
  const wanted = normalizeGitPathList(paths);
  async function discard(): Promise<void> {
    const untracked = new Set((await listUntrackedFiles(rootPath, wanted)).files);
    const changed = wanted.filter((name) => !untracked.has(name));
    const created = wanted.filter((name) => untracked.has(name));
    await keepDiscarded(rootPath, { changed, created });
    if (changed.length > 0) await changeGit(rootPath, ['restore', '--worktree'], { paths: changed });
    await deleteFiles(rootPath, created);
  }
  await explainedByGit('Unable to discard changes', discard());
}

/** What is staged stays, and so do conflicts. */
export async function discardAllWorkspaceGitChanges(rootPath: string): Promise<void> {
  async function discard(): Promise<void> {
    const { files } = await listUntrackedFiles(rootPath);
    await keepDiscarded(rootPath, { changed: null, created: files });
    // First what may fail, so that a failure has deleted nothing.
    await changeGit(rootPath, ['restore', '--worktree', '--ignore-unmerged', '--', '.']).catch(
      (error: unknown) => {
        const knowsNoFile = /pathspec '\.' did not match/.test(getGitErrorOutput(error));
        if (!knowsNoFile) throw error;
      },
    );
    await deleteFiles(rootPath, files);
  }
  await explainedByGit('Unable to discard all changes', discard());
}

async function deleteFiles(rootPath: string, names: readonly string[]): Promise<void> {
  const folders = new Set<string>();
  for (const name of names) {
    await rm(path.join(rootPath, name), { force: true }); // of a link, the link itself
    for (let folder = path.dirname(name); folder !== '.'; folder = path.dirname(folder)) folders.add(folder);
  }
  // Those that are empty now, the deepest first. Git would not even know of them.
  const deepestFirst = [...folders].toSorted((one, other) => other.length - one.length);
  for (const folder of deepestFirst) await rmdir(path.join(rootPath, folder)).catch(() => {});
}
