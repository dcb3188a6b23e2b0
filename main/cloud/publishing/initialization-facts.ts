import type { CloudInitializationRecord } from '#local-api/git/cloud/publish-journal.ts';
import { resolveSourceBranchCommit } from '#local-api/git/cloud/push-attempts.ts';
import { inspectCloudRemote } from '#local-api/git/cloud/cloud-remote.ts';
import { getWorkspaceGitStatus } from '#local-api/git/status/workspace-git-status.ts';
import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';

/** What somebody has just looked up. What is absent is unknown. */
export interface CloudInitializationFacts {
  readonly status?: WorkspaceGitStatus;
  /** The end of the branch that is published; null when there is no such branch any more. */
  readonly sourceTip?: string | null;
  /** The name of the remote is taken by another one. */
  readonly localRemoteConflict?: boolean;
}

export async function readFacts(
  rootPath: string,
  record: CloudInitializationRecord,
): Promise<CloudInitializationFacts> {
  const [status, sourceTip, remote] = await Promise.all([
    getWorkspaceGitStatus(rootPath),
    resolveSourceBranchCommit(rootPath, record.selected_source_branch).catch(() => null),
    inspectCloudRemote(rootPath),
  ]);
  const isOwn = remote.kind === 'exact' && remote.url === (record.canonical_remote_url ?? remote.url);
  return { status, sourceTip, localRemoteConflict: remote.kind !== 'missing' && !isOwn };
}
