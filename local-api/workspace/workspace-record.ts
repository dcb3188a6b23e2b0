import { access, constants, stat } from 'node:fs/promises';
import path from 'node:path';
import type { MarrovekGitLocator, Workspace } from '#shared/projects/workspace-record.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import { resolveLocalWorkspaceIdentity } from '../files/workspace-identity.ts';

/** What a workspace record tells of the folder's repository and configuration. No operation fails for a folder without them. */
export interface WorkspaceRecordSources {
  /** Why the folder's configuration file can't be used, or null. */
  readConfigError(rootPath: string): Promise<string | null>;
  getWorkspaceCommitCount(rootPath: string, signal: AbortSignal): Promise<number>;
  readWorkspaceMarrovekRemote(rootPath: string, signal: AbortSignal): Promise<MarrovekGitLocator | null>;
}

/** A folder that opens waits no longer for git, which may have much to count. */
const GIT_PATIENCE_MS = 5_000;
/** A drive may have to start up first. One whose network is gone may never answer. */
const FOLDER_PATIENCE_MS = 20_000;

export type WorkspaceFromPath = (
  folderPath: string,
  options?: { includeGitMetadata?: boolean },
) => Promise<Workspace>;

export function createWorkspaceFromPath(sources: WorkspaceRecordSources): WorkspaceFromPath {
  return (folderPath, { includeGitMetadata = true } = {}) =>
    waitAtMost(
      readWorkspace(sources, folderPath, includeGitMetadata),
      FOLDER_PATIENCE_MS,
      'The folder does not answer.',
      'FOLDER_SILENT',
    );
}

async function readWorkspace(
  sources: WorkspaceRecordSources,
  folderPath: string,
  includeGitMetadata: boolean,
): Promise<Workspace> {
  const { canonicalPath, fsIdentity, workspaceInstanceId } = await resolveLocalWorkspaceIdentity(folderPath);
  await access(canonicalPath, constants.R_OK | constants.X_OK);
  const [configError, markdownDialect, git] = await Promise.all([
    sources.readConfigError(canonicalPath),
    resolveWorkspaceMarkdownDialect(canonicalPath),
    includeGitMetadata ? readGitMetadata(sources, canonicalPath) : null,
  ]);
  return Object.freeze({
    id: `local:${workspaceInstanceId}`,
    name: path.basename(canonicalPath) || canonicalPath,
    path: canonicalPath,
    status: 'protected',
    ...git,
    hydrationState: git ? 'ready' : 'metadata',
    cloudState: 'local',
    workspaceInstanceId,
    fsIdentity,
    ...(markdownDialect && { markdownDialect }),
    ...(configError && { configError }),
  });
}

async function readGitMetadata(sources: WorkspaceRecordSources, rootPath: string) {
  const signal = AbortSignal.timeout(GIT_PATIENCE_MS);
  const [commitCount, marrovekGitRemote] = await Promise.all([
    sources.getWorkspaceCommitCount(rootPath, signal).catch(() => 0),
    sources.readWorkspaceMarrovekRemote(rootPath, signal).catch(() => null),
  ]);
  return { commitCount, marrovekGitRemote };
}

/** A folder of the documentation flavour carries a marker file; in others each document decides for itself. */
async function resolveWorkspaceMarkdownDialect(rootPath: string): Promise<'dervalin-mdx' | null> {
  const marker = await stat(path.join(rootPath, '.dv', 'config.yml')).catch(() => null);
  return marker?.isFile() ? 'dervalin-mdx' : null;
}
