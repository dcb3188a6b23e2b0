import type { AppWindow } from '#runtime/port.ts';
import { workspaceNavigationBridge } from '#shared/projects/workspace-navigation-bridge.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { tellPage } from '../../page-bridge.ts';
import type { ApplicationWindows } from '../../windows/application-windows.ts';
import type { FolderEntry, WindowWorkspaceState } from '../../windows/window-workspace-state.ts';
import type { ProjectSessionService } from '../sessions/project-session-service.ts';

/**
 * Which window has which folder. A window that shows other folders or its home screen keeps those that it showed
 * before, until they are closed.
 */
export interface WindowFolders {
  /** Also the window that will show the folder as soon as its page has started. */
  getWorkspaceWindow(canonicalPath: string): AppWindow | null;
  /** Brings the window to the front and asks its page to show the folder. */
  revealWorkspaceWindow(window: AppWindow, rootPath: string): void;
  /** Makes these the folders that the window shows. */
  assignWindowWorkspaceComposition(window: AppWindow, folders: readonly FolderEntry[]): Promise<void>;
  /** The same for one folder, which brings back those that the window last showed beside it. */
  assignWindowWorkspace(
    window: AppWindow,
    workspace: Workspace,
    canonicalPath: string,
  ): Promise<WindowWorkspaceState>;
}

export function createWindowFolders(
  windows: ApplicationWindows,
  projectSessions: ProjectSessionService,
): WindowFolders {
  function getWorkspaceWindow(canonicalPath: string): AppWindow | null {
    const hasFolder = (window: AppWindow) =>
      projectSessions.roots(window.page.id).includes(canonicalPath) ||
      windows.getWindowState(window).initialRestorePaths.includes(canonicalPath);
    return windows.all().find(hasFolder) ?? null;
  }

  function revealWorkspaceWindow(window: AppWindow, rootPath: string): void {
    windows.revealWindow(window);
    if (windows.getWindowState(window).initialRestorePaths.includes(rootPath)) return;
    tellPage(window.page, workspaceNavigationBridge.onWorkspaceOpenRequested, { rootPath });
  }

  async function assignWindowWorkspaceComposition(window: AppWindow, folders: readonly FolderEntry[]) {
    if (window.closed) return;
    const state = windows.getWindowState(window);
    projectSessions.assertWindowOpen(window.page.id);
    for (const folder of folders) {
      const isShown = state.folderPaths.includes(folder.path);
      await projectSessions.retainForPresentation(window.page.id, folder, isShown);
    }
    state.replaceFolders(folders);
  }

  async function assignWindowWorkspace(window: AppWindow, workspace: Workspace, canonicalPath: string) {
    const state = windows.getWindowState(window);
    const folders = state.compositionWith({ path: canonicalPath, workspace });
    state.activateFolders(folders);
    await assignWindowWorkspaceComposition(window, folders);
    return state;
  }

  return Object.freeze({
    getWorkspaceWindow,
    revealWorkspaceWindow,
    assignWindowWorkspaceComposition,
    assignWindowWorkspace,
  });
}
