import type { DataWorkspaceExplorerSession } from '#ui/explorer/workspace/workspace-tree.ts';

/** What the explorer had loaded and expanded in each workspace, for the life of the page. */
const sessions = new Map<string, DataWorkspaceExplorerSession>();

/** In the page's storage, for the next start: the expanded folders of the workspaces that were shown last. */
const KEY = 'marrovek.expanded-folders';
const MOST_WORKSPACES = 50;
const MOST_FOLDERS = 200;

export function recallExplorerSession(workspaceId: string): DataWorkspaceExplorerSession {
  const expandedPaths = readExpandedFolders()[workspaceId] ?? [];
  return sessions.get(workspaceId) ?? { tree: [], rootLoaded: false, expandedPaths };
}

export function keepExplorerSession(workspaceId: string, session: DataWorkspaceExplorerSession): void {
  sessions.set(workspaceId, session);
  const { [workspaceId]: known, ...others } = readExpandedFolders();
  const folders = session.expandedPaths.slice(-MOST_FOLDERS);
  if (known?.join('\n') === folders.join('\n')) return;
  const newest = [...Object.entries(others), [workspaceId, folders] as const].slice(-MOST_WORKSPACES);
  try {
    localStorage.setItem(KEY, JSON.stringify(Object.fromEntries(newest)));
  } catch {
    // Storage is full: the folders are closed at the next start.
  }
}

function readExpandedFolders(): Partial<Record<string, readonly string[]>> {
  try {
    return (JSON.parse(localStorage.getItem(KEY) ?? '{}') as Record<string, string[]> | null) ?? {};
  } catch {
    return {};
  }
}
