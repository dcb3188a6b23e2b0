import { askGit } from './ask-git.ts';
import { changeGit } from './change-git.ts';
import { explainedByGit } from './git-failure.ts';

/** Makes the folder a repository unless it lies in one. */
export async function initializeWorkspaceGitRepository(rootPath: string): Promise<void> {
  if ((await askGit(rootPath, ['rev-parse', '--is-inside-work-tree'])) === 'true') return;
  // Where nobody has chosen, git's own default is another than that of the servers to which the project may go.
  const chosen = await askGit(rootPath, ['config', 'init.defaultBranch']);
  const args = chosen ? ['init'] : ['-c', 'init.defaultBranch=main', 'init'];
  await explainedByGit('Unable to initialize repository', changeGit(rootPath, args));
}
