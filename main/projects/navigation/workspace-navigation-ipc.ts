/*
 * Connects the requests of the navigation bridge to the navigation service and the store of recent
 * workspaces. Requests about the recent list go straight to the store, while those that change
 * what a window shows go to the navigation. Where a page names a recent folder to open or attach,
 * the store is asked for the path first, and its answer is what gets passed on.
 */
import { usablePath } from '#shared/fields.ts';
import { workspaceNavigationBridge } from '#shared/projects/workspace-navigation-bridge.ts';
import { answerRequests } from '../../page-bridge.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { WorkspaceStateStore } from '../recent/workspace-state-store.ts';
import type { WorkspaceNavigation } from './workspace-navigation.ts';

/** A page names a folder to open only when it is in the recent list, or when the user dropped or chose it. */
export function registerWorkspaceNavigationIpcHandlers(
  ipc: TrustedIpcMain,
  navigation: WorkspaceNavigation,
  store: WorkspaceStateStore,
): void {
  answerRequests(ipc, workspaceNavigationBridge, {
    getInitialWorkspace: ({ page }) => navigation.getInitialWorkspaceResultForWindow(page),
    getLastWorkspace: () => store.getLastWorkspaceResult(),
    getRecentWorkspaces: () => store.getRecentWorkspacesResult(),
    hydrateRecentWorkspaces: () => store.hydrateRecentWorkspacesResult(),
    async removeRecentWorkspace(_, folderPath) {
      // The answer holds the path that the store reports, not the text that the page sent.
      const { path } = await store.removeRecentWorkspacePath(folderPath);
      return { ok: true, removed: true, path };
    },
    async renameRecentWorkspace(_, { folderPath, name }) {
      return { ok: true, ...(await store.renameRecentWorkspacePath(folderPath, name)) };
    },
    async forgetLastWorkspace({ page }) {
      await navigation.forgetCurrentWindowWorkspace(page);
      return { ok: true };
    },
    async showHomepage({ page }) {
      await navigation.showHomepageForCurrentWindow(page);
      return { ok: true };
    },

    // The store is awaited before the navigation is called, so if it rejects the path, no window
    // is touched.
    openWorkspaceInCurrentWindow: async ({ page }, folderPath) =>
      navigation.openWorkspaceInCurrentWindow(page, await store.requireRecentWorkspacePath(folderPath)),
    openWorkspaceInNewWindow: async (_, folderPath) =>
      navigation.openWorkspaceInNewWindow(await store.requireRecentWorkspacePath(folderPath)),
    // A dropped folder need not be in the recent list, so its path is only checked for being
    // usable.
    async openDroppedWorkspaceInCurrentWindow({ page }, droppedPath) {
      const folderPath = usablePath(droppedPath);
      if (folderPath === null) throw new Error('Dropped folder path is required.');
      return navigation.openWorkspaceInCurrentWindow(page, folderPath);
    },
    // The page sends no path here; the navigation learns only which page asked.
    selectFolder: ({ page }) => navigation.selectWorkspaceForCurrentWindow(page),
    selectFolderInNewWindow: ({ page }) => navigation.selectWorkspaceForNewWindow(page),
    attachFolder: async ({ page }, folderPath) =>
      navigation.attachWorkspaceToCurrentWindow(page, await store.requireRecentWorkspacePath(folderPath)),
    // Does not consult the recent list, so a folder that was removed from it can still be
    // detached.
    async detachFolder({ page }, folderPath) {
      if (typeof folderPath !== 'string') throw new Error('A folder path is required.');
      return navigation.detachWorkspaceFromCurrentWindow(page, folderPath);
    },
  });
}
