import { createKeptEntries } from '#ui/core/kept-entries.ts';
import type { DataWorkspaceExplorerSession } from '#ui/explorer/workspace/workspace-tree.ts';

/** What the explorer had loaded and expanded in each workspace, for the life of the page. */
const sessions = new Map<string, DataWorkspaceExplorerSession>();

/** The expanded folders of each workspace, for the next start. */
const expandedFolders = createKeptEntries<readonly string[]>('marrovek.expanded-folders', 50);
const MOST_FOLDERS = 200;

export function recallExplorerSession(workspaceId: string): DataWorkspaceExplorerSession {
  const expandedPaths = expandedFolders.get(workspaceId) ?? [];
  return sessions.get(workspaceId) ?? { tree: [], rootLoaded: false, expandedPaths };
}

export function keepExplorerSession(workspaceId: string, session: DataWorkspaceExplorerSession): void {
  sessions.set(workspaceId, session);
  const folders = session.expandedPaths.slice(-MOST_FOLDERS);
  const known = expandedFolders.get(workspaceId);
  if (known?.join('\n') !== folders.join('\n')) expandedFolders.keep(workspaceId, folders);
}
