import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { mapWithLimit } from '#shared/map-with-limit.ts';
import { listWithGit } from '../ask-git.ts';
import { changeGit } from '../change-git.ts';
import { readChangedFiles } from '../status/changed-files.ts';
import { explainedByGit } from '../git-failure.ts';
import { assertNoInProgressGitOperation } from '../unfinished/git-operation.ts';
import { normalizeGitPathList } from '../git-paths.ts';
import { listUntrackedFiles, specifyOwnFiles } from './untracked-files.ts';

export async function stageWorkspaceGitPaths(rootPath: string, paths: unknown): Promise<void> {
  const wanted = normalizeGitPathList(paths);
  async function stage(): Promise<void> {
    const { repositories } = await listUntrackedFiles(rootPath, wanted);
    const repository = wanted.find((name) => repositories.includes(name));
    if (repository !== undefined) throw new Error(`"${repository}" is a repository of its own.`);
    const left = await leaveOutStagedDeletions(rootPath, wanted);
    if (left.length > 0) await changeGit(rootPath, ['add', '--all'], { paths: left }); // without any, it would take all
  }
  await explainedByGit('Unable to stage changes', stage());
}

/** Whoever presses twice stages a deletion twice, and git no longer knows such a file by then. */
async function leaveOutStagedDeletions(
  rootPath: string,
  names: readonly string[],
): Promise<readonly string[]> {
  const options = ['--name-only', '--no-renames', '--diff-filter=D', '--relative', '-z'];
  const deleted = new Set(await listWithGit(rootPath, ['diff', '--cached', ...options]));
  const isLeft = await mapWithLimit(names, 32, async (name) => {
    return !deleted.has(name) || (await lstat(join(rootPath, name)).catch(() => null)) !== null;
  });
  return names.filter((_, index) => isLeft[index]);
}

/** Not in the middle of a merge: that would declare all conflicts resolved, marks and all. */
export async function stageAllWorkspaceGitChanges(rootPath: string): Promise<void> {
  async function stage(): Promise<void> {
    await assertNoInProgressGitOperation(rootPath, 'stage');
    await stageEverything(rootPath);
  }
  await explainedByGit('Unable to stage all changes', stage());
}

/** Everything below the folder. */
export async function stageEverything(rootPath: string): Promise<void> {
  await changeGit(rootPath, ['add', '--all', '--', ...(await specifyOwnFiles(rootPath))]);
}

/** What was staged stays changed in its file. */
export async function unstageWorkspaceGitPaths(rootPath: string, paths: unknown): Promise<void> {
  const wanted = normalizeGitPathList(paths);
  async function unstage(): Promise<void> {
    const staged = await readChangedFiles(rootPath, '--cached', undefined);
    // A renamed file is in two places.
    const origins = staged.flatMap(({ path, oldPath, status }) =>
      status === 'renamed' && oldPath !== null && wanted.includes(path) ? [oldPath] : [],
    );
    // Unlike "restore" it also works before the first commit.
    await changeGit(rootPath, ['reset', '--quiet'], { paths: [...wanted, ...origins] });
  }
  await explainedByGit('Unable to unstage changes', unstage());
}

/** Nor then: that would forget the conflicts, and what others have changed. */
export async function unstageAllWorkspaceGitChanges(rootPath: string): Promise<void> {
  async function unstage(): Promise<void> {
    await assertNoInProgressGitOperation(rootPath, 'unstage');
    await changeGit(rootPath, ['reset', '--quiet', '--', '.']);
  }
  await explainedByGit('Unable to unstage all changes', unstage());
}
