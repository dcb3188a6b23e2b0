import { codedError, type Failure } from '../coded-error.ts';
import { request, type MembersOf } from '../bridge-member.ts';
import type { TextChange } from './text-change.ts';
import type { FolderOutline, WorkspaceNode, WorkspaceTextFile } from './workspace-file-records.ts';
import type { WorkspaceWatchBridge } from './workspace-watch-bridge.ts';

/** A path inside a folder of the window. */
interface Entry {
  rootPath: string;
  path: string;
}

interface CopyOptions {
  fromPath: string;
  targetFolderPath: string | null;
  preferredName?: string;
  forceDuplicateName?: boolean;
}

export type WriteFileResult =
  | { readonly ok: true; readonly version: string }
  /** Somebody else has saved meanwhile: this is what the file holds now. */
  | {
      readonly ok: false;
      readonly kind: 'conflict';
      readonly content: string;
      readonly version: string;
    }
  | WriteFileFailure;

/** What was made from a template, as paths in the workspace. */
export interface WorkspaceTemplateResult {
  readonly rootPath: string;
  /** The file to show. */
  readonly openPath: string;
  readonly createdPaths: readonly string[];
  readonly template: { readonly id: string; readonly version: number };
}

export interface WriteFileFailure extends Failure {
  readonly ok: false;
  readonly kind: 'not-found' | 'permission-denied' | 'io';
}

/** Where an entry lies now, or lay before it was deleted. */
export interface EntryPlace {
  readonly path: string;
}

interface ImportTarget {
  rootPath: string;
  targetFolderPath?: string | null;
  preferredName?: string | null;
}

/** How the page reads and changes the folders of its window. */
export const workspaceFileBridge = {
  /** Of a very large folder the first entries: some hundred, or as many as are asked for. */
  listFolderChildren: request<
    { rootPath: string; folderPath?: string | null; most?: number | undefined },
    readonly WorkspaceNode[]
  >('workspace:list-folder-children'),
  /** Null when there is certainly no such entry. */
  resolveNode: request<Entry, WorkspaceNode | null>('workspace:resolve-node'),
  /** The first of these folders: as many as it takes for `most` entries, and of each at most so many. */
  listFolders: request<
    { rootPath: string; folderPaths: readonly string[]; most: number },
    readonly FolderOutline[]
  >('workspace:list-folders'),
  readFile: request<Entry, WorkspaceTextFile>('workspace:read-file'),
  /** Of the first of these files, as many as one answer has room for. Null for what can't be read as a text. */
  readTexts: request<{ rootPath: string; paths: readonly string[] }, readonly (string | null)[]>(
    'workspace:read-texts',
  ),
  /** An address under which the page can load the file until it is revoked. */
  getFileUrl: request<
    Entry & { purpose?: 'file-preview' | 'markdown-asset'; expectedVersion?: string },
    { readonly url: string }
  >('workspace:get-file-url'),
  createPreviewDocument: request<
    Entry & { content: string; interactive?: boolean },
    { readonly url: string }
  >('workspace:create-preview-document'),
  revokeFileUrl: request<{ url: string }, { readonly revoked: boolean }>('workspace:revoke-file-url'),
  convertOfficeDocumentToDocx: request<
    Entry & { requestId: string },
    { readonly bytes: Uint8Array; readonly warnings: readonly string[] }
  >('workspace:convert-office-docx'),
  cancelOfficeDocumentToDocxConversion: request<{ requestId: string }, { readonly cancelled: boolean }>(
    'workspace:convert-office-docx-cancel',
  ),

  /** `content` is the whole text, or what makes it of the expected version. */
  writeFile: request<
    Entry & { content: string | TextChange; expectedVersion?: string | null },
    WriteFileResult
  >('workspace:write-file'),
  createEntry: request<
    {
      rootPath: string;
      parentPath: string | null;
      name: string;
      kind: 'file' | 'folder';
      content?: string;
    },
    EntryPlace
  >('workspace:create-entry'),
  instantiateTemplate: request<
    { rootPath: string; templateId: string; parentPath: string | null; name: string },
    WorkspaceTemplateResult
  >('workspace:instantiate-template'),
  renameEntry: request<Entry & { nextName: string }, EntryPlace>('workspace:rename-entry'),
  moveEntry: request<{ rootPath: string; fromPath: string; toPath: string }, EntryPlace>(
    'workspace:move-entry',
  ),
  copyEntry: request<CopyOptions & { rootPath: string }, EntryPlace>('workspace:copy-entry'),
  copyEntryBetweenRoots: request<
    CopyOptions & { sourceRootPath: string; targetRootPath: string },
    EntryPlace
  >('workspace:copy-entry-between-roots'),
  /** Files without a path on disk, such as pasted pictures, are left out. */
  importEntries: request<
    ImportTarget & { files: readonly File[] },
    { readonly paths: readonly string[] },
    ImportTarget & { sourcePaths: readonly string[] }
  >('workspace:import-entries', ({ files, ...rest }, pathOf) => {
    const sourcePaths = files.map(pathOf).filter((path) => path !== '');
    if (sourcePaths.length === 0) throw codedError('ONLY_FILES', 'No dropped files could be resolved.');
    return { ...rest, sourcePaths };
  }),
  deleteEntry: request<Entry, EntryPlace>('workspace:delete-entry'),
  revealEntryInFinder: request<Entry & { strategy?: 'system' }, { readonly ok: true }>(
    'workspace:reveal-entry-in-finder',
  ),
  openEntryExternal: request<Entry, { readonly ok: true } | { readonly ok: false; readonly cancelled: true }>(
    'workspace:open-entry-external',
  ),
};

export type WorkspaceFileBridge = MembersOf<typeof workspaceFileBridge> & WorkspaceWatchBridge;
