import { randomUUID } from 'node:crypto';
import { isSameOrInsidePath } from '#local-api/files/path-policy.ts';
import { codedError } from '#shared/coded-error.ts';
import { usablePath, usableText } from '#shared/fields.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';

export interface FolderEntry {
  /** The folder's canonical path. */
  readonly path: string;
  readonly workspace: Workspace;
}

interface WindowWorkspaceOptions {
  initialWorkspaceId?: string | null;
  initialWorkspacePath?: string | null;
  initialWorkspacePaths?: readonly unknown[] | null;
  focusedAt?: number;
  onFoldersChanged?(folders: readonly FolderEntry[]): void;
}

interface Composition {
  readonly id: string;
  readonly folders: readonly FolderEntry[];
}

/**
 * The folders that one window shows, in order; none on its home screen. The workbench id belongs to the set of
 * folders, and the window remembers every set it has shown, so that showing the same folders again brings
 * back their id.
 */
export class WindowWorkspaceState {
  lastFocusedAt: number;
  #workspaceId: string;
  #initialPaths: readonly string[];
  #folders: readonly FolderEntry[] = Object.freeze([]);
  readonly #onFoldersChanged: (folders: readonly FolderEntry[]) => void;
  /** In order of last use. */
  readonly #compositions = new Map<string, Composition>();

  constructor(options: WindowWorkspaceOptions = {}) {
    const paths = options.initialWorkspacePaths ?? [options.initialWorkspacePath];
    this.#initialPaths = Object.freeze(paths.map(usablePath).filter((text) => text !== null));
    this.#workspaceId = usableText(options.initialWorkspaceId) ?? createWorkbenchWorkspaceId();
    this.lastFocusedAt = options.focusedAt ?? Date.now();
    this.#onFoldersChanged = options.onFoldersChanged ?? (() => {});
  }

  get workspaceId(): string {
    return this.#workspaceId;
  }

  get folders(): readonly FolderEntry[] {
    return this.#folders;
  }

  get folderPaths(): readonly string[] {
    return Object.freeze(this.#folders.map((folder) => folder.path));
  }

  get primaryWorkspace(): Workspace | null {
    return this.#folders[0]?.workspace ?? null;
  }

  /** What the window should show when its page starts. */
  get initialRestorePaths(): readonly string[] {
    return this.#folders.length > 0 ? this.folderPaths : this.#initialPaths;
  }

  markFocused(time = Date.now()): void {
    this.lastFocusedAt = time;
  }

  beginNewWorkspace(id?: string | null): string {
    this.#workspaceId = usableText(id) ?? createWorkbenchWorkspaceId();
    return this.#workspaceId;
  }

  /** The id under which the window last showed exactly these folders, else a new one. */
  activationIdentity(folders: readonly FolderEntry[]): string {
    return (
      this.#compositions.get(compositionKey(validateFolders(folders)))?.id ?? createWorkbenchWorkspaceId()
    );
  }

  activateFolders(folders: readonly FolderEntry[]): void {
    this.#workspaceId = this.activationIdentity(folders);
  }

  compositionForPath(folderPath: string): readonly FolderEntry[] | null {
    const latestFirst = [...this.#compositions.values()].toReversed();
    return latestFirst.find(({ folders }) => holdsPath(folders, folderPath))?.folders ?? null;
  }

  /** The folder together with those that the window last showed beside it. */
  compositionWith(folder: FolderEntry): readonly FolderEntry[] {
    const known = this.compositionForPath(folder.path);
    return known?.map((entry) => (entry.path === folder.path ? folder : entry)) ?? [folder];
  }

  forgetFolder(folderPath: string): void {
    for (const [key, { folders }] of this.#compositions) {
      if (holdsPath(folders, folderPath)) this.#compositions.delete(key);
    }
  }

  replaceFolders(folders: readonly FolderEntry[]): void {
    const next = validateFolders(folders);
    this.#folders = next;
    this.#initialPaths = this.folderPaths;
    if (next.length > 0) {
      const key = compositionKey(next);
      this.#compositions.delete(key);
      this.#compositions.set(key, { id: this.#workspaceId, folders: next });
    }
    this.#onFoldersChanged(next);
  }

  /** Back to the home screen. The id and the remembered sets stay, so that the folders can come back. */
  releaseFolders(): void {
    const isChange = this.#folders.length > 0;
    this.#folders = Object.freeze([]);
    this.#initialPaths = Object.freeze([]);
    if (isChange) this.#onFoldersChanged(this.#folders);
  }
}

export function createWorkbenchWorkspaceId(): string {
  return `workbench:${randomUUID()}`;
}

function holdsPath(folders: readonly FolderEntry[], folderPath: string): boolean {
  return folders.some((folder) => folder.path === folderPath);
}

function compositionKey(folders: readonly FolderEntry[]): string {
  return JSON.stringify(folders.map((folder) => folder.path).toSorted());
}

function validateFolders(folders: readonly FolderEntry[]): readonly FolderEntry[] {
  if (!Array.isArray(folders)) throw new TypeError('Window Workspace Folders must be an array.');
  const accepted: FolderEntry[] = [];
  const identities = new Set<string>();
  for (const folder of folders) {
    const folderPath = usablePath(folder.path);
    if (folderPath === null) throw new TypeError('Window Workspace Folder path is required.');
    if (holdsPath(accepted, folderPath)) throw new Error(`Duplicate Workspace Folder path: ${folderPath}.`);
    const overlapped = accepted.find((other) => overlaps(other.path, folderPath));
    if (overlapped) {
      throw codedError(
        'FOLDERS_OVERLAP',
        `Overlapping Workspace Folder paths are not supported: ${overlapped.path} and ${folderPath}.`,
      );
    }
    const identity = usableText(folder.workspace.workspaceInstanceId) ?? usableText(folder.workspace.id);
    if (identity === null) throw new TypeError('Window Workspace Folder identity is required.');
    if (identities.has(identity)) throw new Error(`Duplicate Workspace Folder identity: ${identity}.`);
    identities.add(identity);
    accepted.push(Object.freeze({ path: folderPath, workspace: Object.freeze({ ...folder.workspace }) }));
  }
  return Object.freeze(accepted);
}

function overlaps(one: string, other: string): boolean {
  return isSameOrInsidePath(one, other) || isSameOrInsidePath(other, one);
}
