import type { Workspace } from '#shared/projects/workspace-record.ts';
import { createWorkspaceRootUri, type ResourceUri } from './resource-uri.ts';

export type WorkspaceFolderId = string;
export type WorkbenchWorkspaceId = string;
export type WorkspaceFolderTrustState = 'trusted' | 'untrusted' | 'unknown';

export interface WorkspaceFolderCapabilities {
  readonly read: boolean;
  readonly write: boolean;
  readonly watch: boolean;
  readonly execute: boolean;
}

export interface WorkspaceFolder {
  readonly id: WorkspaceFolderId;
  readonly uri: ResourceUri;
  readonly name: string;
  /** Its place among the folders. */
  readonly index: number;
  readonly capabilities: WorkspaceFolderCapabilities;
  readonly trustState: WorkspaceFolderTrustState;
  /** For display; `id` and `uri` are what names the folder. */
  readonly workspace: Workspace;
}

/**
 * What a window shows: any number of folders in the user's order. Every change makes a new record, with a revision
 * one higher. Editors and stored layouts go by the id, which no change of the folders touches.
 */
export interface WorkbenchWorkspace {
  readonly id: WorkbenchWorkspaceId;
  readonly folders: readonly WorkspaceFolder[];
  readonly transient: boolean;
  readonly revision: number;
  readonly configuration?: ResourceUri;
}

export interface WorkspaceFoldersChange {
  readonly workspaceId: WorkbenchWorkspaceId;
  /** The revision that the change makes. */
  readonly revision: number;
  readonly added: readonly WorkspaceFolder[];
  readonly removed: readonly WorkspaceFolder[];
  /** Also those that only moved. */
  readonly changed: readonly WorkspaceFolder[];
}

/** Both operations work only while the listener runs. */
export interface WillChangeWorkspaceFoldersEvent extends WorkspaceFoldersChange {
  /** The change waits for the barrier, such as a save, and fails with it. */
  join(barrier: Promise<unknown>): void;
  veto(reason?: string): void;
}

export type WorkspaceFoldersListener<Event> = (event: Event) => void;
/** Ends what it was returned for. */
export type WorkspaceDisposable = () => void;

const DEFAULT_FOLDER_CAPABILITIES: WorkspaceFolderCapabilities = Object.freeze({
  read: true,
  write: true,
  watch: true,
  execute: true,
});

export function createWorkspaceFolder(
  workspace: Workspace,
  options: {
    readonly index?: number;
    readonly capabilities?: Partial<WorkspaceFolderCapabilities>;
    readonly trustState?: WorkspaceFolderTrustState;
    readonly uri?: ResourceUri;
  } = {},
): WorkspaceFolder {
  const id = workspace.workspaceInstanceId.trim() || workspace.id.trim();
  if (id === '') throw new TypeError('Workspace Folder identity is required.');
  return freezeFolder({
    id,
    uri: options.uri ?? createWorkspaceRootUri(id),
    name: workspace.name,
    index: placeFrom(options.index ?? 0),
    capabilities: { ...DEFAULT_FOLDER_CAPABILITIES, ...options.capabilities },
    trustState: options.trustState ?? 'trusted',
    workspace,
  });
}

/** Without an id the workspace gets one that no later window will know. */
export function createWorkbenchWorkspace(
  workspaces: readonly Workspace[],
  options: { readonly id?: WorkbenchWorkspaceId } = {},
): WorkbenchWorkspace {
  if (workspaces.length === 0) throw new TypeError('A Workbench Workspace requires at least one Folder.');
  return Object.freeze({
    id: requireWorkspaceId(options.id ?? `workbench:${crypto.randomUUID()}`),
    folders: Object.freeze(workspaces.map((workspace, index) => createWorkspaceFolder(workspace, { index }))),
    transient: true,
    revision: 0,
  });
}

/**
 * The folders of one window and the only way to change them. Changes run one after another, in the order in which they
 * were asked for; a refused one leaves everything as it was.
 */
export class WorkbenchWorkspaceContext {
  readonly #willChange = new Set<WorkspaceFoldersListener<WillChangeWorkspaceFoldersEvent>>();
  readonly #didChange = new Set<WorkspaceFoldersListener<WorkspaceFoldersChange>>();
  #workspace: WorkbenchWorkspace;
  #lastChange: Promise<unknown> = Promise.resolve();

  constructor(initialWorkspace: WorkbenchWorkspace) {
    const { id, revision, folders } = initialWorkspace;
    this.#workspace = Object.freeze({
      ...initialWorkspace,
      id: requireWorkspaceId(id),
      revision: Number.isSafeInteger(revision) && revision >= 0 ? revision : 0,
      folders: arrangeFolders(folders),
    });
  }

  getWorkspace(): WorkbenchWorkspace {
    return this.#workspace;
  }

  /** The listener may delay the change or veto it. */
  onWillChangeWorkspaceFolders(
    listener: WorkspaceFoldersListener<WillChangeWorkspaceFoldersEvent>,
  ): WorkspaceDisposable {
    this.#willChange.add(listener);
    return () => this.#willChange.delete(listener);
  }

  onDidChangeWorkspaceFolders(
    listener: WorkspaceFoldersListener<WorkspaceFoldersChange>,
  ): WorkspaceDisposable {
    this.#didChange.add(listener);
    return () => this.#didChange.delete(listener);
  }

  attachFolder(
    folder: WorkspaceFolder,
    index: number = this.#workspace.folders.length,
  ): Promise<WorkbenchWorkspace> {
    return this.#change((folders) => {
      if (folders.some(({ id }) => id === folder.id)) {
        throw new Error(`Workspace Folder ${folder.id} is already attached.`);
      }
      return folders.toSpliced(placeFrom(index), 0, folder);
    });
  }

  detachFolder(folderId: WorkspaceFolderId): Promise<WorkbenchWorkspace> {
    return this.#change((folders) => folders.filter(({ id }) => id !== folderId));
  }

  reorderFolder(folderId: WorkspaceFolderId, index: number): Promise<WorkbenchWorkspace> {
    return this.#change((folders) => {
      const folder = folders.find(({ id }) => id === folderId);
      if (!folder) throw new Error(`Workspace Folder ${folderId} is not attached.`);
      return folders.filter((other) => other !== folder).toSpliced(placeFrom(index), 0, folder);
    });
  }

  replaceFolders(folders: readonly WorkspaceFolder[]): Promise<WorkbenchWorkspace> {
    return this.#change(() => folders);
  }

  #change(
    edit: (folders: readonly WorkspaceFolder[]) => readonly WorkspaceFolder[],
  ): Promise<WorkbenchWorkspace> {
    const result = this.#lastChange.then(() => this.#apply(edit(this.#workspace.folders)));
    this.#lastChange = result.catch(() => {}); // a refused change must not stop the ones behind it
    return result;
  }

  async #apply(list: readonly WorkspaceFolder[]): Promise<WorkbenchWorkspace> {
    const current = this.#workspace;
    const known = new Map(current.folders.map((folder) => [folder.id, folder]));
    const folders = arrangeFolders(list, known);
    const added = folders.filter(({ id }) => !known.has(id));
    const removed = current.folders.filter(({ id }) => !folders.some((folder) => folder.id === id));
    const changed = folders.filter((folder) => known.has(folder.id) && known.get(folder.id) !== folder);
    if (added.length + removed.length + changed.length === 0) return current;

    const change: WorkspaceFoldersChange = Object.freeze({
      workspaceId: current.id,
      revision: current.revision + 1,
      added: Object.freeze(added),
      removed: Object.freeze(removed),
      changed: Object.freeze(changed),
    });
    await this.#askListeners(change);
    this.#workspace = Object.freeze({ ...current, folders, revision: change.revision });
    for (const listener of this.#didChange) listener(change);
    return this.#workspace;
  }

  /** Fails when a listener fails or vetoes the change, or when something that it has to wait for fails. */
  async #askListeners(change: WorkspaceFoldersChange): Promise<void> {
    const barriers: Promise<{ error: unknown } | null>[] = [];
    let vetoReason: string | null = null;
    let asking = true;
    const event: WillChangeWorkspaceFoldersEvent = Object.freeze({
      ...change,
      join(barrier: Promise<unknown>) {
        if (!asking) throw new Error('Workspace Folder barriers must be joined synchronously.');
        barriers.push(
          barrier.then(
            () => null,
            (error: unknown) => ({ error }),
          ),
        );
      },
      veto(reason = 'Workspace Folder change was vetoed.') {
        if (!asking) throw new Error('Workspace Folder changes must be vetoed synchronously.');
        vetoReason = reason;
      },
    });
    try {
      for (const listener of this.#willChange) listener(event);
    } finally {
      asking = false;
    }
    if (vetoReason !== null) throw new Error(vetoReason);
    const failure = (await Promise.all(barriers)).find((outcome) => outcome !== null);
    if (failure) throw failure.error;
  }
}

/** Gives every folder its place. A known folder that stays as it is stays the same object. */
function arrangeFolders(
  folders: readonly WorkspaceFolder[],
  known: ReadonlyMap<WorkspaceFolderId, WorkspaceFolder> = new Map(),
): readonly WorkspaceFolder[] {
  const ids = new Set<WorkspaceFolderId>();
  const arranged = folders.map((folder, index) => {
    const { id } = folder;
    if (id.trim() === '') throw new TypeError('Workspace Folder identity is required.');
    if (ids.has(id)) throw new Error(`Duplicate Workspace Folder identity: ${id}.`);
    ids.add(id);
    const placed = freezeFolder({ ...folder, index });
    const before = known.get(id);
    return before && JSON.stringify(before) === JSON.stringify(placed) ? before : placed;
  });
  return Object.freeze(arranged);
}

function freezeFolder(folder: WorkspaceFolder): WorkspaceFolder {
  return Object.freeze({
    ...folder,
    capabilities: Object.freeze({ ...folder.capabilities }),
    workspace: Object.freeze({ ...folder.workspace }),
  });
}

function requireWorkspaceId(value: string): WorkbenchWorkspaceId {
  const id = value.trim();
  if (id === '') throw new TypeError('Workbench Workspace identity is required.');
  return id;
}

function placeFrom(index: number): number {
  return Number.isFinite(index) ? Math.max(0, Math.trunc(index)) : 0;
}
