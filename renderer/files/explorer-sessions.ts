import { createKeptEntries } from '#ui/core/kept-entries.ts';
import type { DataWorkspaceExplorerSession } from '#ui/explorer/workspace/workspace-tree.ts';

/** What the explorer had loaded and expanded in each set of folders, for the life of the page. */
const sessions = new Map<string, DataWorkspaceExplorerSession>();

/** The expanded folders of each set of folders, for the next start. */
const expandedFolders = createKeptEntries<readonly string[]>('marrovek.expanded-folders', 50);
const MOST_FOLDERS = 200;

export function recallExplorerSession(shownFolders: string): DataWorkspaceExplorerSession {
  const expandedPaths = expandedFolders.get(shownFolders) ?? [];
  return sessions.get(shownFolders) ?? { tree: [], rootLoaded: false, expandedPaths };
}

export function keepExplorerSession(shownFolders: string, session: DataWorkspaceExplorerSession): void {
  sessions.set(shownFolders, session);
  const folders = session.expandedPaths.slice(-MOST_FOLDERS);
  const known = expandedFolders.get(shownFolders);
  if (known?.join('\n') !== folders.join('\n')) expandedFolders.keep(shownFolders, folders);
}
