import { classifyCloudGitRemotes } from '#shared/git/cloud-remotes.ts';
import type { MarrovekGitLocator } from '#shared/projects/workspace-record.ts';
import { readGitRemotes } from './git-remotes.ts';

/** The one cloud project to which the folder's remotes lead; null when there is none, or more than one. */
export async function readWorkspaceMarrovekRemote(rootPath: string): Promise<MarrovekGitLocator | null> {
  const remotes = await readGitRemotes(rootPath);
  const found = classifyCloudGitRemotes(remotes, ({ kind }) => kind !== 'access-point');
  if (found.status !== 'unique' || found.info.kind === 'access-point') return null;
  const { origin, projectId } = found.info;
  return { origin, projectId, scopeId: found.info.kind === 'scope' ? found.info.scopeId : null };
}
