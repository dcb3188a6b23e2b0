import type { WorkspaceNode, WorkspaceTextFile } from './workspace-file-records.ts';
import type { AiEditRequest } from './ai-edits/ai-edit-records.ts';
import type { Unsubscribe } from '../unsubscribe.ts';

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

export interface WriteFileFailure {
  readonly ok: false;
  readonly kind: 'not-found' | 'permission-denied' | 'io';
  readonly message: string;
}

/** One batch of changes below a watched folder; without `paths`, anything in it may have changed. */
export interface WorkspaceChange {
  readonly rootPath: string;
  readonly eventType: 'rename' | 'change' | 'error';
  readonly path: string | null;
  readonly paths?: readonly string[];
  readonly error?: string;
  readonly recovered?: true;
  readonly reason?: 'watcher-recovered' | 'watcher-error';
}

interface WorkspaceWatch {
  readonly stop: Unsubscribe;
  /** Fails when the folder cannot be watched; the listener hears of it too. */
  readonly ready: Promise<{ readonly subscriptionId: string | null; readonly rootPath: string }>;
}

export interface WorkspaceFileBridge {
  listFolderChildren(request: {
    rootPath: string;
    folderPath?: string | null;
  }): Promise<readonly WorkspaceNode[]>;
  /** Null when there is certainly no such entry. */
  resolveNode(entry: Entry): Promise<WorkspaceNode | null>;
  readFile(entry: Entry): Promise<WorkspaceTextFile>;
  /** An address under which the page can load the file until it is revoked. */
  getFileUrl(
    request: Entry & { purpose?: 'file-preview' | 'markdown-asset'; expectedVersion?: string },
  ): Promise<{ readonly url: string }>;
  createPreviewDocument(
    request: Entry & { content: string; interactive?: boolean },
  ): Promise<{ readonly url: string }>;
  revokeFileUrl(request: { url: string }): Promise<{ readonly revoked: boolean }>;
  convertOfficeDocumentToDocx(
    request: Entry & { requestId: string },
  ): Promise<{ readonly bytes: Uint8Array; readonly warnings: readonly string[] }>;
  cancelOfficeDocumentToDocxConversion(request: {
    requestId: string;
  }): Promise<{ readonly cancelled: boolean }>;

  writeFile(request: Entry & { content: string; expectedVersion?: string | null }): Promise<WriteFileResult>;
  createEntry(request: {
    rootPath: string;
    parentPath: string | null;
    name: string;
    kind: 'file' | 'folder';
    content?: string;
  }): Promise<{ readonly path: string }>;
  instantiateTemplate(request: {
    rootPath: string;
    templateId: string;
    parentPath: string | null;
    name: string;
  }): Promise<WorkspaceTemplateResult>;
  renameEntry(request: Entry & { nextName: string }): Promise<{ readonly path: string }>;
  moveEntry(request: {
    rootPath: string;
    fromPath: string;
    toPath: string;
  }): Promise<{ readonly path: string }>;
  copyEntry(request: CopyOptions & { rootPath: string }): Promise<{ readonly path: string }>;
  copyEntryBetweenRoots(
    request: CopyOptions & { sourceRootPath: string; targetRootPath: string },
  ): Promise<{ readonly path: string }>;
  /** Files without a path on disk, such as pasted pictures, are left out. */
  importEntries(request: {
    rootPath: string;
    targetFolderPath?: string | null;
    files: readonly File[];
    preferredName?: string | null;
  }): Promise<{ readonly paths: readonly string[] }>;
  deleteEntry(entry: Entry): Promise<{ readonly path: string }>;
  revealEntryInFinder(request: Entry & { strategy?: 'system' }): Promise<{ readonly ok: true }>;
  openEntryExternal(
    entry: Entry,
  ): Promise<{ readonly ok: true } | { readonly ok: false; readonly cancelled: true }>;

  watchWorkspace(rootPath: string, listener: (change: WorkspaceChange) => void): WorkspaceWatch;
  getLatestAiEditReviewRequest(request: { rootPath: string }): Promise<AiEditRequest | null>;
  onAiEditReviewUpdated(
    listener: (review: { readonly rootPath: string; readonly request: AiEditRequest }) => void,
  ): Unsubscribe;
}
