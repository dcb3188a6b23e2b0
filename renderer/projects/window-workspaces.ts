import { codedError, codeOf } from '#shared/coded-error.ts';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import type {
  CompositionResult,
  OpenWorkspaceResult,
} from '#shared/projects/workspace-navigation-results.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import {
  createWorkbenchWorkspace,
  createWorkspaceFolder,
  WorkbenchWorkspaceContext,
  type WorkbenchWorkspace,
} from '#ui/core/workbench-workspace.ts';
import { holdEditorRuntimeAdmission } from '#ui/documents/tasks/runtime-admission.ts';
import { closeDocumentsOfLeavingFolders } from './close-documents-of-folders.ts';

/** Asks the workbench to open a first document in a folder that was just opened, or a certain one of a folder it shows. */
export interface WorkspaceOpenIntent {
  readonly id: string;
  readonly kind: 'restored' | 'opened' | 'created' | 'switched' | 'document';
  readonly workspacePath: string;
  /** Relative to the folder. */
  readonly preferredOpenPath?: string;
}

export type WindowWorkspacesState =
  | { readonly phase: 'restoring' }
  | { readonly phase: 'home'; readonly error: unknown }
  | {
      readonly phase: 'open';
      readonly context: WorkbenchWorkspaceContext;
      readonly workspace: WorkbenchWorkspace;
      readonly openIntent: WorkspaceOpenIntent | null;
      /** Why the last change of the folders failed: most often a document could not be saved. Or what could not be shown. */
      readonly error: unknown;
    };

/**
 * Which folders the window shows. The main process opens and closes folders; before it is asked to close one, the page
 * saves the documents in it.
 */
export interface WindowWorkspaces {
  readonly getState: () => WindowWorkspacesState;
  readonly subscribe: (listener: () => void) => () => void;
  /** Shows the folders that the main process has opened. False when it has opened none in this window. */
  readonly show: (
    opened: OpenWorkspaceResult | null,
    wishes?: Partial<WorkspaceOpenIntent>,
  ) => Promise<boolean>;
  readonly openFolder: () => Promise<boolean>;
  readonly openRecent: (folderPath: string) => Promise<boolean>;
  readonly openDropped: (folder: File) => Promise<boolean>;
  readonly addFolder: () => Promise<void>;
  readonly addRecent: (folderPath: string) => Promise<void>;
  readonly removeFolder: (folderPath: string) => Promise<void>;
  readonly goHome: () => Promise<void>;
  /** Opens a document of a folder that the window shows. The path is relative to the folder. */
  readonly showDocument: (folderPath: string, documentPath: string) => void;
  /** Takes a project out of the window and off the recent list. */
  readonly forgetProject: (folderPath: string) => Promise<void>;
  /** The window tells why the work fails, until something else is tried. */
  readonly report: (work: Promise<unknown>) => void;
  readonly clearError: () => void;
  readonly consumeIntent: (intentId: string, error?: unknown) => void;
}

type Navigation = Partial<Pick<DesktopBridge, 'readProjectSessions'>> &
  Pick<
    DesktopBridge,
    | 'getInitialWorkspace'
    | 'selectFolder'
    | 'openWorkspaceInCurrentWindow'
    | 'openDroppedWorkspaceInCurrentWindow'
    | 'selectFolderToAttach'
    | 'attachFolder'
    | 'detachFolder'
    | 'showHomepage'
    | 'forgetLastWorkspace'
    | 'removeRecentWorkspace'
    | 'onWorkspaceOpenRequested'
  >;

export function createWindowWorkspaces(
  desktop: Navigation,
  initial = desktop.getInitialWorkspace(),
): WindowWorkspaces {
  const listeners = new Set<() => void>();
  /** Whoever switches again at once leaves what the first switch has opened. */
  const switches = createKeyedQueue<'window'>();
  let state: WindowWorkspacesState = { phase: 'restoring' };

  function setState(next: WindowWorkspacesState): void {
    state = next;
    for (const listener of listeners) listener();
  }

  function open(workspaceId: string, workspaces: readonly Workspace[], intent: WorkspaceOpenIntent): void {
    const context = new WorkbenchWorkspaceContext(createWorkbenchWorkspace(workspaces, { id: workspaceId }));
    closeDocumentsOfLeavingFolders(context);
    context.onDidChangeWorkspaceFolders(() => {
      const workspace = context.getWorkspace();
      const leaving = workspace.folders.length === 0; // another screen is about to replace the workbench
      if (!leaving && state.phase === 'open' && state.context === context) setState({ ...state, workspace });
    });
    setState({ phase: 'open', context, workspace: context.getWorkspace(), openIntent: intent, error: null });
  }

  /**
   * The main process still accepts saves to the old folders, so their documents are saved and closed now. If that
   * fails, the window goes back to them.
   */
  async function showNow(
    opened: OpenWorkspaceResult | null,
    wishes?: Partial<WorkspaceOpenIntent>,
  ): Promise<boolean> {
    if (opened?.status !== 'opened-current') return false; // cancelled, or shown by another window
    const { workspaceId, workspace, workspaces = [workspace] } = opened;
    if (isShown(workspaceId, workspaces)) return true; // its documents stay, with all that can be undone in them
    const kind = state.phase === 'open' ? 'switched' : 'opened';
    const [left] = state.phase === 'open' ? state.workspace.folders : [];
    try {
      await leaveFolders();
    } catch (error) {
      if (left) await desktop.openWorkspaceInCurrentWindow(left.workspace.path);
      throw error;
    }
    open(workspaceId, workspaces, createIntent(opened.path, kind, wishes));
    return true;
  }

  const show: WindowWorkspaces['show'] = (opened, wishes) =>
    switches.run('window', () => showNow(opened, wishes));

  function isShown(workspaceId: string, workspaces: readonly Workspace[]): boolean {
    if (state.phase !== 'open' || state.workspace.id !== workspaceId) return false;
    const { folders } = state.workspace;
    return (
      folders.length === workspaces.length &&
      folders.every(({ workspace }, index) => workspace.path === workspaces[index]?.path)
    );
  }

  async function leaveFolders(): Promise<void> {
    if (state.phase === 'open') await state.context.replaceFolders([]);
  }

  async function restore(): Promise<void> {
    try {
      const { workspaceId, workspaces, error } = await initial;
      const [first] = workspaces;
      if (workspaceId === null || !first) return setState({ phase: 'home', error });
      open(workspaceId, workspaces, createIntent(first.path, 'restored'));
    } catch (error) {
      setState({ phase: 'home', error });
    }
  }

  async function take(result: CompositionResult | null): Promise<void> {
    if (state.phase !== 'open' || result?.status !== 'attached-current') return;
    const { context } = state;
    const known = new Set(context.getWorkspace().folders.map(({ workspace }) => workspace.path));
    for (const workspace of result.workspaces) {
      if (!known.has(workspace.path)) await context.attachFolder(createWorkspaceFolder(workspace));
    }
  }

  async function removeFolder(folderPath: string): Promise<void> {
    if (state.phase !== 'open') return;
    const { context } = state;
    const folder = context.getWorkspace().folders.find(({ workspace }) => workspace.path === folderPath);
    if (!folder) return;
    if (context.getWorkspace().folders.length === 1) return goHome();
    await context.detachFolder(folder.id); // saves its documents
    try {
      await desktop.detachFolder(folderPath);
    } catch (error) {
      await context.attachFolder(folder, folder.index);
      throw error;
    }
  }

  /** `release` is the request that makes the main process close the folders. */
  async function goHome(release: () => Promise<unknown> = desktop.showHomepage): Promise<void> {
    const left = state.phase === 'open' ? state : null;
    const admitEditors = holdEditorRuntimeAdmission(); // text typed after the documents have closed would be lost
    try {
      await leaveFolders();
      await release().catch(async (error: unknown) => {
        await left?.context.replaceFolders(left.workspace.folders);
        throw error;
      });
      setState({ phase: 'home', error: null });
    } finally {
      admitEditors();
    }
  }

  async function forgetProject(folderPath: string): Promise<void> {
    if (state.phase !== 'open') return;
    if (state.workspace.folders.length === 1) return goHome(desktop.forgetLastWorkspace);
    await removeFolder(folderPath);
    await desktop.removeRecentWorkspace(folderPath);
    setState(state); // listeners read the recent list again
  }

  function showError(error: unknown): void {
    if (state.phase !== 'restoring' && state.error !== error) setState({ ...state, error });
  }

  function report(work: Promise<unknown>): void {
    showError(null);
    work.catch(async (reason: unknown) => showError(await nameWhatRuns(reason)));
  }

  /** Of a project that could not be closed. */
  async function nameWhatRuns(reason: unknown): Promise<unknown> {
    if (codeOf(reason) !== 'PROJECT_CLOSE_FAILED') return reason;
    const sessions = await desktop.readProjectSessions?.().catch(() => null);
    const running = new Set(sessions?.projects.flatMap(({ failures }) => failures));
    const code = running.has('agent') ? 'AGENT_RUNS' : running.has('terminal') ? 'TERMINAL_RUNS' : null;
    return code === null ? reason : codedError(code, 'Some of the project has not stopped.', reason);
  }

  const openRecent = async (folderPath: string) =>
    show(await desktop.openWorkspaceInCurrentWindow(folderPath));

  desktop.onWorkspaceOpenRequested(({ rootPath }) => report(openRecent(rootPath)));
  void restore();

  return Object.freeze({
    getState: () => state,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    show,
    openFolder: async () => show(await desktop.selectFolder()),
    openRecent,
    openDropped: async (folder: File) => show(await desktop.openDroppedWorkspaceInCurrentWindow(folder)),
    addFolder: async () => take(await desktop.selectFolderToAttach()),
    addRecent: async (folderPath: string) => take(await desktop.attachFolder(folderPath)),
    removeFolder,
    goHome: () => goHome(),
    showDocument(folderPath: string, preferredOpenPath: string) {
      if (state.phase !== 'open') return;
      const openIntent = createIntent(folderPath, 'document', { preferredOpenPath });
      setState({ ...state, openIntent, error: null });
    },
    forgetProject: (folderPath: string) =>
      forgetProject(folderPath).catch(async (reason: unknown) => {
        throw await nameWhatRuns(reason);
      }),
    report,
    clearError: () => showError(null),
    consumeIntent(intentId: string, error?: unknown) {
      if (state.phase === 'open' && state.openIntent?.id === intentId)
        setState({ ...state, openIntent: null, error: error ?? state.error });
    },
  });
}

function createIntent(
  workspacePath: string,
  kind: WorkspaceOpenIntent['kind'],
  wishes: Partial<WorkspaceOpenIntent> = {},
): WorkspaceOpenIntent {
  return { id: crypto.randomUUID(), kind, workspacePath, ...wishes };
}
