/*
 * Changes the set of folders that a window shows, one folder at a time. Attaching and detaching go
 * through one queue keyed by window, so each starts from the state that the one before it left.
 * Both work out the new list first, do the outside work through the ports, and replace the list in
 * the window's state at the end. The answer is then built from that state.
 */
import type { AppWindow } from '#runtime/port.ts';
import type { CompositionResult } from '#shared/projects/workspace-navigation-results.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { createWindowWorkspaceOperationQueue } from './window-operation-queue.ts';
import { WindowWorkspaceState, type FolderEntry } from '../../windows/window-workspace-state.ts';

/** Adds one folder to those a window shows, or takes one away; the window changes only when all else has succeeded. */
export interface WindowWorkspaceComposition {
  attach(window: AppWindow, folderPath: string): Promise<CompositionResult>;
  detach(window: AppWindow, folderPath: string): Promise<CompositionResult>;
}

interface CompositionPorts {
  workspaceFromPath(folderPath: string): Promise<Workspace>;
  canonicalizeWorkspacePath(folderPath: string): Promise<string>;
  getWindowState(window: AppWindow): WindowWorkspaceState;
  /** The window that owns the folder. */
  getWorkspaceWindow(canonicalPath: string): AppWindow | null;
  /** Brings the folder's owner to the front and asks it to show the folder. */
  revealFolder(owner: AppWindow, folder: FolderEntry): Promise<void>;
  persistWorkspaceComposition(folders: readonly FolderEntry[], workbenchWorkspaceId: string): Promise<void>;
  openProject(window: AppWindow, folder: FolderEntry): unknown;
  /** Completes when nothing runs or is open any more for the folder. */
  cleanupDetachedWorkspace(window: AppWindow, folder: FolderEntry): Promise<unknown>;
}

export function createWindowWorkspaceCompositionService(ports: CompositionPorts): WindowWorkspaceComposition {
  // Made without an owner check, so the queue runs operations for a closed window too; `attach`
  // looks at `window.closed` itself.
  const queue = createWindowWorkspaceOperationQueue<AppWindow>();

  async function attach(window: AppWindow, folderPath: string): Promise<CompositionResult> {
    const workspace = await ports.workspaceFromPath(folderPath);
    // Ownership and membership are compared by canonical path, so two spellings of one folder
    // count as the same.
    const canonicalPath = await ports.canonicalizeWorkspacePath(workspace.path);
    const state = ports.getWindowState(window);
    const folder = { path: canonicalPath, workspace };
    const answer = (status: CompositionResult['status'], shown: WindowWorkspaceState) =>
      result(status, shown, canonicalPath, workspace);

    const owner = ports.getWorkspaceWindow(canonicalPath);
    // Owning a folder is not the same as showing it: a window also keeps folders that it showed
    // before. Such a folder passes both checks and is added below.
    if (owner === window && state.folderPaths.includes(canonicalPath)) {
      return answer('already-attached', state);
    }
    // The asking window stays as it is, and the answer carries the workspace ID and folders of the
    // owner.
    if (owner !== null && owner !== window) {
      await ports.revealFolder(owner, folder);
      return answer('focused-existing', ports.getWindowState(owner));
    }
    const composition = [...state.folders, folder];
    // Tried on a throwaway state, so a refusal comes before anything is stored or opened.
    new WindowWorkspaceState().replaceFolders(composition); // refuses folders that cannot be shown together
    await ports.persistWorkspaceComposition(composition, state.workspaceId);
    // Its projects are released by now, and nobody would release another one.
    if (window.closed) throw new Error('The window has closed.');
    await ports.openProject(window, folder);
    // Must come before `answer`, which reads the folders from the state: with A and B shown,
    // attaching C answers with all three.
    state.replaceFolders(composition);
    return answer('attached-current', state);
  }

  async function detach(window: AppWindow, folderPath: string): Promise<CompositionResult> {
    const canonicalPath = await ports.canonicalizeWorkspacePath(folderPath);
    const state = ports.getWindowState(window);
    const folder = state.folders.find((entry) => entry.path === canonicalPath);
    if (!folder) return result('not-attached', state, canonicalPath, null);
    // Comes first, so if the cleanup fails, both the stored folders and the shown ones still
    // include this folder.
    await ports.cleanupDetachedWorkspace(window, folder);
    // Compares by reference, which works because `folder` was taken from this same list. Detaching
    // the only folder stores an empty list.
    const composition = state.folders.filter((entry) => entry !== folder);
    await ports.persistWorkspaceComposition(composition, state.workspaceId);
    state.forgetFolder(canonicalPath);
    state.replaceFolders(composition);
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
  // The workspaces are copied into a new array, so later changes to the window's folders do not
  // alter an answer already given.
  return Object.freeze({
    status,
    workspaceId: state.workspaceId,
    path: canonicalPath,
    workspace,
    workspaces: Object.freeze(state.folders.map((entry) => entry.workspace)),
  });
}
