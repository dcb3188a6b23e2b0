/*
 * Gives each window its folders: it resolves a path to a folder entry, looks for a window that
 * already owns it, and then writes the composition to the store and assigns it to a window.
 * Opening in the current window, attaching, detaching, forgetting and going home run through one
 * queue keyed by page id, while the initial restore and opening in a new window run outside it.
 * Which window owns which folder is read from the shared window folders and each window's state.
 * The canonical path is the key for that lookup, so every folder is resolved before its owner is
 * looked up.
 */
import type { AppWindow, Dialogs, Page } from '#runtime/port.ts';
import { codedError, failureOf } from '#shared/coded-error.ts';
import { describeError } from '#shared/describe-error.ts';
import type {
  CompositionResult,
  InitialWorkspaceResult,
  OpenWorkspaceResult,
} from '#shared/projects/workspace-navigation-results.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import type { ApplicationWindows } from '../../windows/application-windows.ts';
import type { NativeTranslator } from '../../localization/native-catalog-loader.ts';
import { createWindowWorkspaceOperationQueue } from './window-operation-queue.ts';
import { WindowWorkspaceState, type FolderEntry } from '../../windows/window-workspace-state.ts';
import type { WorkspaceStateStore } from '../recent/workspace-state-store.ts';
import type { ProjectSessionService } from '../sessions/project-session-service.ts';
import { rememberFolders } from './remember-folders.ts';
import type { WindowFolders } from './window-folders.ts';
import { createWindowWorkspaceCompositionService } from './window-workspace-composition.ts';

/** Decides which folders each window shows. Operations of one window run one at a time. */
export interface WorkspaceNavigation {
  /** The folders that a new window starts with; its page asks when it starts. */
  getInitialWorkspaceResultForWindow(sender: Page): Promise<InitialWorkspaceResult>;
  /**
   * Takes the window's turn itself. An action that already runs in that turn calls the Now variant
   * instead, or it would wait for itself.
   */
  openWorkspaceInCurrentWindow(sender: Page, folderPath: string): Promise<OpenWorkspaceResult>;
  /** For an operation that already has the window's turn. */
  openWorkspaceInCurrentWindowNow(
    sender: Page,
    folderPath: string,
    assertOpen: () => void,
  ): Promise<OpenWorkspaceResult>;
  openWorkspaceInNewWindow(folderPath: string): Promise<OpenWorkspaceResult>;
  attachWorkspaceToCurrentWindow(sender: Page, folderPath: string): Promise<CompositionResult>;
  detachWorkspaceFromCurrentWindow(sender: Page, folderPath: string): Promise<CompositionResult>;
  forgetCurrentWindowWorkspace(sender: Page): Promise<void>;
  showHomepageForCurrentWindow(sender: Page): Promise<void>;
  /**
   * Null means that the user closed the dialog without a choice, and that nothing was changed.
   */
  selectWorkspaceForCurrentWindow(sender: Page): Promise<OpenWorkspaceResult | null>;
  /**
   * The sender serves only to find the window that owns the dialog, so it may be null.
   */
  selectWorkspaceForNewWindow(sender: Page | null): Promise<OpenWorkspaceResult | null>;
  /** The folder that the user picks, or null. */
  showWorkspaceOpenDialog(sender: Page | null): Promise<string | null>;
  /** Runs an operation of the sender's window in its turn. */
  run<T>(sender: Page, action: (assertOpen: () => void) => Promise<T>): Promise<T>;
}

interface NavigationDependencies {
  windows: ApplicationWindows;
  folders: WindowFolders;
  projectSessions: ProjectSessionService;
  store: WorkspaceStateStore;
  dialogs: Pick<Dialogs, 'pick'>;
  /**
   * Null and a destroyed page mean the same to the queue check below: the window has closed.
   */
  findPage(pageId: number): Page | null;
  canonicalizeWorkspacePath(folderPath: string): Promise<string>;
  workspaceFromPath(folderPath: string): Promise<Workspace>;
  t: NativeTranslator;
}

const NO_COMPOSITION_WINDOW = 'No active window is available for this Workspace composition.';

export function createWorkspaceNavigation(dependencies: NavigationDependencies): WorkspaceNavigation {
  const { windows, folders, projectSessions, store } = dependencies;
  // Attach and detach live in this service. It receives the same store, sessions and reveal step
  // as the functions below, so both ways of changing a window keep the same records.
  const composition = createWindowWorkspaceCompositionService({
    ...folders,
    workspaceFromPath: dependencies.workspaceFromPath,
    canonicalizeWorkspacePath: dependencies.canonicalizeWorkspacePath,
    getWindowState: windows.getWindowState,
    revealFolder,
    persistWorkspaceComposition: (list, workspaceId) => rememberFolders(store, list, workspaceId),
    openProject: ({ page }, folder) => projectSessions.open(page.id, folder),
    cleanupDetachedWorkspace: ({ page }, folder) => projectSessions.closeRoot(page.id, folder.path),
  });
  // The queue knows a window only by its page id, a number that outlives the page. The page is
  // therefore looked up again on each check, before the session service is asked whether it still
  // counts the window as open.
  const queue = createWindowWorkspaceOperationQueue<number>((pageId) => {
    const page = dependencies.findPage(pageId);
    if (!page || page.destroyed) throw new Error('The window has closed.');
    projectSessions.assertWindowOpen(pageId);
  });

  async function getInitialWorkspaceResultForWindow(sender: Page): Promise<InitialWorkspaceResult> {
    const nothing = { workspaceId: null, path: null, workspace: null, workspaces: [], error: null };
    const window = windows.find(sender.id);
    // A sender without a window gets an empty answer, not an error.
    if (!window) return nothing;
    const state = windows.getWindowState(window);
    // A page that asks again, when its window already has folders, is answered from the state. The
    // restore paths are not read a second time.
    if (state.folders.length > 0) return { ...shown(state), error: null };
    const paths = state.initialRestorePaths;
    // An empty window still has a composition id, and its page is told it.
    if (paths.length === 0) return { ...nothing, workspaceId: state.workspaceId };
    try {
      // The folders are read side by side, but the result keeps the order of the paths, so the
      // first path stays the primary folder. One folder that fails makes the whole restore fail.
      const initial = await Promise.all(paths.map((folderPath) => readInitialFolder(window, folderPath)));
      // The check runs on a scratch state, so a refusal leaves both the store and the window as
      // they were.
      new WindowWorkspaceState().replaceFolders(initial); // refuses folders that cannot be shown together
      await rememberFolders(store, initial, state.workspaceId);
      await folders.assignWindowWorkspaceComposition(window, initial);
      return { ...shown(state), error: null };
    } catch (error) {
      // Skipped when the window did get its folders before the failure: it goes on owning what it
      // shows.
      if (state.folders.length === 0) state.releaseFolders(); // another window may have them now
      // The failure is returned as data, so the request itself succeeds. The page gets the first
      // path to name, even if a later folder was the one that failed.
      return {
        ...nothing,
        workspaceId: state.workspaceId,
        path: paths[0] ?? null,
        error: failureOf(
          new Error(`Unable to reopen workspace composition: ${describeError(error)}`, { cause: error }),
        ),
      };
    }
  }

  // Reads one folder of a restore. If another window owns it, that window is brought to show it
  // and this call throws, which ends the restore of all the paths: with three paths and one open
  // elsewhere, this window starts with none.
  async function readInitialFolder(window: AppWindow, folderPath: string): Promise<FolderEntry> {
    const folder = await readFolder(folderPath);
    const owner = folders.getWorkspaceWindow(folder.path);
    if (owner === null || owner === window) return folder;
    await revealFolder(owner, folder);
    throw codedError(
      'OPEN_ELSEWHERE',
      `${folder.workspace.name} is already open in another marrovek window.`,
    );
  }

  // Reads the folder, looks for an owner, stores the composition and then assigns it. The caller
  // must hold the window's turn and pass that turn's check, which is repeated after the slow steps
  // because the window may close while the disk is read or the store is written.
  async function openWorkspaceInCurrentWindowNow(
    sender: Page,
    folderPath: string,
    assertOpen: () => void,
  ): Promise<OpenWorkspaceResult> {
    const window = windows.find(sender.id);
    if (!window) throw new Error('No active window is available for this workspace.');
    const folder = await readFolder(folderPath);
    assertOpen();
    // The window itself is passed along, so a folder that it already shows does not count as open
    // elsewhere.
    const existing = await focusOwner(folder, window);
    if (existing) return existing;

    const state = windows.getWindowState(window);
    const list = state.compositionWith(folder);
    // The id is settled once, before the write, so that the store and the window's state end up
    // with the same one.
    const workspaceId = state.activationIdentity(list);
    await rememberFolders(store, list, workspaceId);
    // Last point at which a closed window can stop the operation before its state changes. The
    // store has been written by then and keeps the new composition.
    assertOpen();
    state.beginNewWorkspace(workspaceId);
    await folders.assignWindowWorkspaceComposition(window, list);
    const { workspaces } = shown(state);
    return { status: 'opened-current', workspaceId, ...folder, workspaces };
  }

  // Looks for an owner before creating anything, so a folder that is already open brings up its
  // window and no empty one appears. There is no page yet whose turn could be taken, so this runs
  // outside the queue.
  async function openWorkspaceInNewWindow(folderPath: string): Promise<OpenWorkspaceResult> {
    const folder = await readFolder(folderPath);
    const existing = await focusOwner(folder, null);
    if (existing) return existing;
    const window = await windows.createWindow({ initialWorkspacePath: folder.path });
    const state = await folders.assignWindowWorkspace(window, folder.workspace, folder.path);
    // Stored after the assignment, unlike in the current window, because the id comes from the
    // state of the window that was just created.
    await rememberFolders(store, state.folders, state.workspaceId);
    return { status: 'opened-new-window', workspaceId: state.workspaceId, ...folder };
  }

  /** A folder that another window owns is shown there. */
  async function focusOwner(
    folder: FolderEntry,
    window: AppWindow | null,
  ): Promise<OpenWorkspaceResult | null> {
    const owner = folders.getWorkspaceWindow(folder.path);
    // With null as the window, any owner counts as another window.
    if (owner === null || owner === window) return null;
    await revealFolder(owner, folder);
    const { workspaceId } = windows.getWindowState(owner);
    return { status: 'focused-existing', workspaceId, ...folder };
  }

  /** The owner's page may open only what is on the recent list, and the folder may have gone from there. */
  async function revealFolder(owner: AppWindow, folder: FolderEntry): Promise<void> {
    const state = windows.getWindowState(owner);
    const list = state.compositionWith(folder);
    await rememberFolders(store, list, state.activationIdentity(list));
    folders.revealWorkspaceWindow(owner, folder.path);
  }

  async function attachWorkspaceToCurrentWindow(
    sender: Page,
    folderPath: string,
  ): Promise<CompositionResult> {
    // The window is looked up inside the turn, as it may have gone while earlier operations ran.
    return queue.run(sender.id, () => composition.attach(requireWindow(sender), folderPath));
  }

  async function detachWorkspaceFromCurrentWindow(
    sender: Page,
    folderPath: string,
  ): Promise<CompositionResult> {
    return queue.run(sender.id, () => composition.detach(requireWindow(sender), folderPath));
  }

  function requireWindow(sender: Page): AppWindow {
    const window = windows.find(sender.id);
    if (!window) throw new Error(NO_COMPOSITION_WINDOW);
    return window;
  }

  // Releases the folders in the window's state and writes nothing to the store. A window that has
  // gone by its turn is passed over.
  async function showHomepageForCurrentWindow(sender: Page): Promise<void> {
    await queue.run(sender.id, () => {
      const window = windows.find(sender.id);
      if (window) windows.getWindowState(window).releaseFolders();
    });
  }

  // Closes the sessions of all folders shown, then clears the window, and last takes the primary
  // folder off the recent list. The order matters: if closing the sessions fails, the error
  // reaches the caller while the window still has its folders and the list is unchanged.
  async function forgetCurrentWindowWorkspace(sender: Page): Promise<void> {
    await queue.run(sender.id, async () => {
      const window = windows.find(sender.id);
      if (!window) return store.forgetLastWorkspacePath();
      const state = windows.getWindowState(window);
      // Taken before the state is emptied, since the loop and the removal at the end still need
      // the paths.
      const shownPaths = state.folderPaths;
      await projectSessions.closeRoots(sender.id, shownPaths);
      for (const folderPath of shownPaths) state.forgetFolder(folderPath);
      state.releaseFolders();
      // Only the first folder leaves the recent list. Of the folders a, b and c, the list loses a.
      const [primary] = shownPaths;
      if (primary === undefined) return;
      // The folders are closed: a failure would bring the page back to documents that nobody can save any more.
      await store.removeRecentWorkspacePath(primary).catch((error: unknown) => {
        console.warn('The project may still be on the recent list:', describeError(error));
      });
    });
  }

  async function showWorkspaceOpenDialog(sender: Page | null): Promise<string | null> {
    const title = dependencies.t('native.workspace.open.title');
    // A cancelled dialog yields an empty list, so the first element is undefined and becomes null
    // below.
    const [folderPath] = await dependencies.dialogs.pick(
      { kind: 'folder', mayCreateFolder: true, title },
      windows.getDialogOwnerWindow(sender),
    );
    return folderPath ?? null;
  }

  async function selectWorkspaceForCurrentWindow(sender: Page): Promise<OpenWorkspaceResult | null> {
    // The dialog is shown before the turn is taken, so a dialog left open does not hold up other
    // operations of the window.
    const folderPath = await showWorkspaceOpenDialog(sender);
    return folderPath === null ? null : openWorkspaceInCurrentWindow(sender, folderPath);
  }

  async function selectWorkspaceForNewWindow(sender: Page | null): Promise<OpenWorkspaceResult | null> {
    const folderPath = await showWorkspaceOpenDialog(sender);
    return folderPath === null ? null : openWorkspaceInNewWindow(folderPath);
  }

  function openWorkspaceInCurrentWindow(sender: Page, folderPath: string): Promise<OpenWorkspaceResult> {
    return queue.run(sender.id, (assertOpen) =>
      openWorkspaceInCurrentWindowNow(sender, folderPath, assertOpen),
    );
  }

  // The entry's path is the canonical one, made from the path in the record rather than from the
  // argument. Ownership is looked up by this path, so two spellings of one folder meet in the same
  // window.
  async function readFolder(folderPath: string): Promise<FolderEntry> {
    const workspace = await dependencies.workspaceFromPath(folderPath);
    return { path: await dependencies.canonicalizeWorkspacePath(workspace.path), workspace };
  }

  // The functions do not use `this`, so one can be handed on by itself, as startProjects does with
  // openWorkspaceInNewWindow.
  return Object.freeze({
    getInitialWorkspaceResultForWindow,
    openWorkspaceInCurrentWindow,
    openWorkspaceInCurrentWindowNow,
    openWorkspaceInNewWindow,
    attachWorkspaceToCurrentWindow,
    detachWorkspaceFromCurrentWindow,
    forgetCurrentWindowWorkspace,
    showHomepageForCurrentWindow,
    selectWorkspaceForCurrentWindow,
    selectWorkspaceForNewWindow,
    showWorkspaceOpenDialog,
    run: <T>(sender: Page, action: (assertOpen: () => void) => Promise<T>) => queue.run(sender.id, action),
  });
}

/**
 * The part of an answer that describes a window's folders. The first folder is the primary one;
 * without folders, the path is null and the list empty.
 */
function shown(state: WindowWorkspaceState) {
  return {
    workspaceId: state.workspaceId,
    path: state.folderPaths[0] ?? null,
    workspace: state.primaryWorkspace,
    workspaces: state.folders.map((folder) => folder.workspace),
  };
}
