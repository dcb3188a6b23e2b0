import type { Wire } from '#runtime/port.ts';
import { fieldsOf } from '#shared/fields.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { WorkspaceNavigation } from './workspace-navigation.ts';
import type { WorkspaceStateStore } from '../recent/workspace-state-store.ts';

/** A page names a folder to open only when it is in the recent list, or when the user dropped or chose it. */
export function registerWorkspaceNavigationIpcHandlers(
  ipc: TrustedIpcMain,
  navigation: WorkspaceNavigation,
  store: WorkspaceStateStore,
): void {
  ipc.handle('window:get-initial-workspace', ({ page }) =>
    answer(navigation.getInitialWorkspaceResultForWindow(page)),
  );

  ipc.handle('workspace:get-last', () => answer(store.getLastWorkspaceResult()));
  ipc.handle('workspace:get-recent', () => answer(store.getRecentWorkspacesResult()));
  ipc.handle('workspace:hydrate-recent', () => answer(store.hydrateRecentWorkspacesResult()));
  ipc.handle('workspace:remove-recent', async (_, folderPath) => {
    const { path } = await store.removeRecentWorkspacePath(folderPath);
    return { ok: true, removed: true, path };
  });
  ipc.handle('workspace:rename-recent', async (_, request) => {
    const { folderPath, name } = fieldsOf(request);
    const renamed = await store.renameRecentWorkspacePath(folderPath, name);
    return { ok: true, ...renamed };
  });
  ipc.handle('workspace:forget-last', async ({ page }) => {
    await navigation.forgetCurrentWindowWorkspace(page);
    return { ok: true };
  });
  ipc.handle('workspace:show-homepage', async ({ page }) => {
    await navigation.showHomepageForCurrentWindow(page);
    return { ok: true };
  });

  ipc.handle('workspace:open-current', async ({ page }, folderPath) => {
    const recorded = await store.requireRecentWorkspacePath(folderPath);
    return answer(navigation.openWorkspaceInCurrentWindow(page, recorded));
  });
  ipc.handle('workspace:open-dropped-current', ({ page }, folderPath) => {
    if (typeof folderPath !== 'string' || folderPath.trim() === '') {
      throw new Error('Dropped folder path is required.');
    }
    return answer(navigation.openWorkspaceInCurrentWindow(page, folderPath.trim()));
  });
  ipc.handle('workspace:open-new-window', async (_, folderPath) => {
    const recorded = await store.requireRecentWorkspacePath(folderPath);
    return answer(navigation.openWorkspaceInNewWindow(recorded));
  });
  for (const channel of ['workspace:select-folder', 'workspace:select-folder-current']) {
    ipc.handle(channel, ({ page }) => answer(navigation.selectWorkspaceForCurrentWindow(page)));
  }
  ipc.handle('workspace:select-folder-new-window', ({ page }) =>
    answer(navigation.selectWorkspaceForNewWindow(page)),
  );

  ipc.handle('workspace:attach-current', async ({ page }, folderPath) => {
    const recorded = await store.requireRecentWorkspacePath(folderPath);
    return answer(navigation.attachWorkspaceToCurrentWindow(page, recorded));
  });
  ipc.handle('workspace:detach-current', ({ page }, folderPath) => {
    if (typeof folderPath !== 'string') throw new Error('A folder path is required.');
    return answer(navigation.detachWorkspaceFromCurrentWindow(page, folderPath));
  });
}

/** Records of ours hold nothing but plain values; their interfaces lack the index signature that `Wire` has. */
async function answer(result: Promise<object | null>): Promise<Wire> {
  return (await result) as Wire;
}
