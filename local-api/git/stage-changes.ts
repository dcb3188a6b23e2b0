import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import { resolveWorkspacePath } from '../files/path-policy.ts';
import { execGit, GIT_MUTATION_TIMEOUT_MS } from './git-command.ts';
import { explainedByGit } from './git-failure.ts';
import { getWorkspaceGitStatus } from './workspace-git-status.ts';

/**
 * Stages every change that the status of the workspace lists.
 * @public for source control
 */
export async function stageAllWorkspaceGitChanges(rootPath: string): Promise<WorkspaceGitStatus> {
  const root = resolveWorkspacePath(rootPath);
  // Many or large files take their time.
  const staging = execGit(root, ['add', '--all', '--', '.'], { timeout: GIT_MUTATION_TIMEOUT_MS });
  await explainedByGit('Unable to stage all changes', staging);
  return getWorkspaceGitStatus(root);
}
