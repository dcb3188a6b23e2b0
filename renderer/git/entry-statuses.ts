import { isRootedFilesystemPath } from '#shared/files/path-shapes.ts';
import type { GitStatusEntry } from '#shared/git/workspace-git-status.ts';
import type { DataNodeStatus } from '#ui/core/data-node.ts';
import { createWorkspaceResourceUri, type ResourceUri } from '#ui/core/resource-uri.ts';

const STATUSES: Readonly<Record<GitStatusEntry['status'], DataNodeStatus>> = {
  untracked: 'created',
  added: 'created',
  renamed: 'moved',
  modified: 'modified',
  changed: 'modified',
  conflict: 'modified',
  deleted: 'deleted',
};

/** The list of files leaves out what cannot be named there: a backslash separates, and "C:/" is a drive. */
const isListed = ({ path }: GitStatusEntry): boolean => !path.includes('\\') && !isRootedFilesystemPath(path);

/** What the list of files shows of each changed file, and of the folders around it. */
export function listEntryStatuses(
  rootUri: ResourceUri,
  entries: readonly GitStatusEntry[],
): ReadonlyMap<string, DataNodeStatus> {
  const byPath = new Map<string, DataNodeStatus>();
  for (const { path, status } of entries.filter(isListed)) {
    const names = path.split('/').filter(Boolean);
    for (let depth = names.length - 1; depth > 0; depth -= 1) {
      const folder = names.slice(0, depth).join('/');
      if (byPath.has(folder)) break;
      byPath.set(folder, 'modified');
    }
    byPath.set(names.join('/'), STATUSES[status]);
  }
  return new Map(
    [...byPath].map(([path, status]) => [createWorkspaceResourceUri(rootUri, path), status] as const),
  );
}
