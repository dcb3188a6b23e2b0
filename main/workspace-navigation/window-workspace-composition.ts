/*
 * Each call runs in a queue under its window. Attaching resolves the path and asks the folder
 * index which window owns it. It then checks and stores the new list, opens the project session,
 * and only then touches the window's state and the index. Detaching closes the session first, then
 * stores the shorter list and updates both. State and index must change together, because attach
 * consults both to recognise a folder that is already shown.
 */
import type { AppWindow } from '#runtime/port.ts';
import type { CompositionResult } from '#shared/workspace-navigation-results.ts';
import type { Workspace } from '#shared/workspace-record.ts';
import type { ApplicationWindows } from '../application-windows.ts';
import { createWindowWorkspaceOperationQueue } from '../window-operation-queue.ts';
import { WindowWorkspaceState } from '../window-workspace-state.ts';
import type { ProjectSessionService } from '../workspace/project-sessions/project-session-service.ts';
import { rememberFolders, type FolderMemory } from './remember-folders.ts';
import type { WindowFolders } from './window-folders.ts';

/** Adds one folder to those a window shows, or takes one away; the window changes only when all else has succeeded. */
export interface WindowWorkspaceComposition {
  attach(window: AppWindow, folderPath: string): Promise<CompositionResult>;
  detach(window: AppWindow, folderPath: string): Promise<CompositionResult>;
}

interface CompositionDependencies {
  windows: ApplicationWindows;
  folders: WindowFolders;
  projectSessions: ProjectSessionService;
  store: FolderMemory;
  canonicalizeWorkspacePath(folderPath: string): Promise<string>;
  workspaceFromPath(folderPath: string): Promise<Workspace>;
}

export function createWindowWorkspaceCompositionService(
  dependencies: CompositionDependencies,
): WindowWorkspaceComposition {
  const { windows, folders, projectSessions, store, canonicalizeWorkspacePath } = dependencies;
  // Attach and detach share this queue because both work out a folder list, wait, and then write
  // it back. Two overlapping runs on one window could each start from the same list, and the later
  // write would drop the other's change.
  const queue = createWindowWorkspaceOperationQueue<AppWindow>();

  async function attach(window: AppWindow, folderPath: string): Promise<CompositionResult> {
    const workspace = await dependencies.workspaceFromPath(folderPath);
    const canonicalPath = await canonicalizeWorkspacePath(workspace.path);
    const state = windows.getOrCreateWindowState(window);
    // Takes the state as an argument because the answer may describe another window: for
    // 'focused-existing' the id and the workspaces are those of the owner. Call it after the state
    // has changed, since the folders are read at that moment.
    const answer = (status: CompositionResult['status'], shown: WindowWorkspaceState) =>
      result(status, shown, canonicalPath, workspace);

    const owner = folders.getWorkspaceWindow(canonicalPath);
    if (owner === window && state.folderPaths.includes(canonicalPath))
      return answer('already-attached', state);
    if (owner !== null && owner !== window) {
      folders.revealWorkspaceWindow(owner, canonicalPath);
      return answer('focused-existing', windows.getOrCreateWindowState(owner));
    }
    // A new list, so the state stays as it was if a later step throws: with /a shown, attaching /b
    // gives [/a, /b].
    const composition = [...state.folders, { path: canonicalPath, workspace }];
    // Tried on a throwaway state, so that a refusal comes before anything is stored or opened.
    new WindowWorkspaceState().replaceFolders(composition); // refuses folders that cannot be shown together
    await rememberFolders(store, composition, state.workspaceId);
    // Its projects are released by now, and nobody would release another one.
    if (window.closed) throw new Error('The window has closed.');
    projectSessions.open(window.page.id, { path: canonicalPath, workspace });
    state.replaceFolders(composition);
    folders.indexWorkspacePath(canonicalPath, window);
    return answer('attached-current', state);
  }

  async function detach(window: AppWindow, folderPath: string): Promise<CompositionResult> {
    const canonicalPath = await canonicalizeWorkspacePath(folderPath);
    const state = windows.getOrCreateWindowState(window);
    const folder = state.folders.find((entry) => entry.path === canonicalPath);
    if (!folder) return result('not-attached', state, canonicalPath, null);
    // Comes first and is awaited: if closing fails, the folder stays in the stored list, the state
    // and the index.
    await projectSessions.closeRoot(window.page.id, canonicalPath);
    const composition = state.folders.filter((entry) => entry !== folder);
    await rememberFolders(store, composition, state.workspaceId);
    state.forgetFolder(canonicalPath);
    state.replaceFolders(composition);
    folders.unindexWorkspacePath(canonicalPath, window);
    return result('detached-current', state, canonicalPath, folder.workspace);
  }

  return Object.freeze({
    attach: (window: AppWindow, folderPath: string) => queue.run(window, () => attach(window, folderPath)),
    detach: (window: AppWindow, folderPath: string) => queue.run(window, () => detach(window, folderPath)),
  });
}

function result(
  status: CompositionResult['status'],
  state: WindowWorkspaceState,
  canonicalPath: string,
  workspace: Workspace | null,
): CompositionResult {
  // The mapped array is a copy, so later changes to the window's folders do not alter an answer
  // already given.
  return Object.freeze({
    status,
    workspaceId: state.workspaceId,
    path: canonicalPath,
    workspace,
    workspaces: Object.freeze(state.folders.map((entry) => entry.workspace)),
  });
}
