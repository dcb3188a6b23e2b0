import { findCloudProject } from '#shared/git/cloud-remotes.ts';
import type { MarrovekGitLocator } from '#shared/projects/workspace-record.ts';
import { readGitRemotes } from './git-remotes.ts';

/** The one cloud project to which the folder's remotes lead; null when there is none, or more than one. */
export async function readWorkspaceMarrovekRemote(
  rootPath: string,
  signal?: AbortSignal,
): Promise<MarrovekGitLocator | null> {
  return findCloudProject(await readGitRemotes(rootPath, signal));
}
