import type { FolderEntry } from '../../windows/window-workspace-state.ts';
import type { WorkspaceStateStore } from '../recent/workspace-state-store.ts';

export type FolderMemory = Pick<
  WorkspaceStateStore,
  'rememberWorkspaceComposition' | 'clearActiveWorkspaceComposition'
>;

/**
 * Stores what a window shows, for the next start. A full disk must not keep the user from a folder, nor leave the
 * window with one whose files it can no longer save.
 */
export async function rememberFolders(
  store: FolderMemory,
  folders: readonly FolderEntry[],
  workbenchWorkspaceId: string,
): Promise<void> {
  try {
    if (folders.length === 0) await store.clearActiveWorkspaceComposition(workbenchWorkspaceId);
    else {
      const workspaces = folders.map((folder) => folder.workspace);
      await store.rememberWorkspaceComposition(workspaces, { workbenchWorkspaceId });
    }
  } catch (error) {
    console.error('Unable to remember the open folders:', error);
  }
}
