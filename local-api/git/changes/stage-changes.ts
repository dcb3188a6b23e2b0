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
    await changeGit(rootPath, ['add', '--all'], { paths: wanted });
  }
  await explainedByGit('Unable to stage changes', stage());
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
