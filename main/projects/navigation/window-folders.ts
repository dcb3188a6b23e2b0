import type { AppWindow } from '#runtime/port.ts';
import { workspaceNavigationBridge } from '#shared/projects/workspace-navigation-bridge.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { tellPage } from '../../page-bridge.ts';
import type { ApplicationWindows, WindowCompanion } from '../../windows/application-windows.ts';
import type { FolderEntry, WindowWorkspaceState } from '../../windows/window-workspace-state.ts';
import type { ProjectSessionService } from '../sessions/project-session-service.ts';

/**
 * Which window owns which folder. A folder belongs to one window at most; a window that shows other folders or its
 * home screen keeps those it showed before, until they are closed.
 */
export interface WindowFolders extends WindowCompanion {
  getWorkspaceWindow(canonicalPath: string): AppWindow | null;
  isOpenWorkspaceRoot(canonicalPath: string): boolean;
  /** Brings the window to the front and asks its page to show the folder. */
  revealWorkspaceWindow(window: AppWindow, rootPath: string | null): void;
  /** Makes these the folders that the window shows. */
  assignWindowWorkspaceComposition(window: AppWindow, folders: readonly FolderEntry[]): Promise<void>;
  /** The same for one folder, which brings back those that the window last showed beside it. */
  assignWindowWorkspace(
    window: AppWindow,
    workspace: Workspace,
    canonicalPath: string,
  ): Promise<WindowWorkspaceState>;
  /** Gives back all folders of a window that has closed. The answer is the first of them. */
  releaseWindowWorkspaceById(pageId: number, window: AppWindow): string | null;
  indexWorkspacePath(canonicalPath: string, window: AppWindow): void;
  unindexWorkspacePath(canonicalPath: string, window: AppWindow): void;
}

export function createWindowFolders(
  windows: () => ApplicationWindows,
  projectSessions: ProjectSessionService,
): WindowFolders {
  const workspaceWindowByPath = new Map<string, AppWindow>();

  function getWorkspaceWindow(canonicalPath: string): AppWindow | null {
    const window = workspaceWindowByPath.get(canonicalPath);
    if (!window?.closed) return window ?? null;
    workspaceWindowByPath.delete(canonicalPath);
    return null;
  }

  function unindexWorkspacePath(canonicalPath: string, window: AppWindow): void {
    if (workspaceWindowByPath.get(canonicalPath) === window) workspaceWindowByPath.delete(canonicalPath);
  }

  function revealWorkspaceWindow(window: AppWindow, rootPath: string | null): void {
    windows().revealWindow(window);
    if (rootPath === null) return;
    if (windows().getOrCreateWindowState(window).initialRestorePaths.includes(rootPath)) return;
    tellPage(window.page, workspaceNavigationBridge.onWorkspaceOpenRequested, { rootPath });
  }

  async function assignWindowWorkspaceComposition(window: AppWindow, folders: readonly FolderEntry[]) {
    if (window.closed) return;
    const state = windows().getOrCreateWindowState(window);
    projectSessions.assertWindowOpen(window.page.id);
    for (const folder of folders) {
      const isShown = state.folderPaths.includes(folder.path);
      await projectSessions.retainForPresentation(window.page.id, folder, isShown);
    }
    state.replaceFolders(folders);
    for (const folder of folders) workspaceWindowByPath.set(folder.path, window);
    windows().refreshTitle(window);
  }

  async function assignWindowWorkspace(window: AppWindow, workspace: Workspace, canonicalPath: string) {
    const state = windows().getOrCreateWindowState(window);
    const folders = state.compositionWith({ path: canonicalPath, workspace });
    state.activateFolders(folders);
    await assignWindowWorkspaceComposition(window, folders);
    return state;
  }

  function releaseWindowWorkspaceById(pageId: number, window: AppWindow): string | null {
    const state = windows().getOrCreateWindowState(window);
    const [firstPath = null] = [...state.folderPaths, ...projectSessions.roots(pageId)];
    for (const [folderPath, owner] of workspaceWindowByPath) {
      if (owner.page.id === pageId || owner.closed) workspaceWindowByPath.delete(folderPath);
    }
    state.releaseFolders();
    return firstPath;
  }

  /** Its page asks for these folders when it has been loaded; until then no other window may take them. */
  function opened(window: AppWindow): void {
    for (const folderPath of windows().getOrCreateWindowState(window).initialRestorePaths) {
      if (getWorkspaceWindow(folderPath) === null) workspaceWindowByPath.set(folderPath, window);
    }
  }

  return Object.freeze({
    getWorkspaceWindow,
    isOpenWorkspaceRoot: (canonicalPath: string) => getWorkspaceWindow(canonicalPath) !== null,
    revealWorkspaceWindow,
    assignWindowWorkspaceComposition,
    assignWindowWorkspace,
    releaseWindowWorkspaceById,
    indexWorkspacePath: (canonicalPath: string, window: AppWindow) =>
      void workspaceWindowByPath.set(canonicalPath, window),
    unindexWorkspacePath,
    opened,
    closed: (window: AppWindow) => void releaseWindowWorkspaceById(window.page.id, window),
  });
}
