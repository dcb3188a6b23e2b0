import { askGit } from './ask-git.ts';
import { changeGit } from './change-git.ts';
import { explainedByGit } from './git-failure.ts';

/** Makes the folder a repository unless it lies in one. */
export async function initializeWorkspaceGitRepository(rootPath: string): Promise<void> {
  if ((await askGit(rootPath, ['rev-parse', '--is-inside-work-tree'])) === 'true') return;
  await explainedByGit('Unable to initialize repository', changeGit(rootPath, ['init']));
}
