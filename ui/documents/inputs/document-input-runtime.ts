import { describeError } from '#shared/describe-error.ts';
import type { DocumentDataNode, FileContent } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import { getDataResourceParent } from '../../core/data-resource-path.ts';
import {
  workspaceContentChangeMatchesResource,
  type WorkspaceContentChange,
} from '../../core/workspace-content-change.ts';
import {
  canonicalizeDocumentResourcePath,
  createDocumentIdentity,
  isDocumentUnder,
  type DocumentIdentity,
} from '../editing/document-identity.ts';
import type { DocumentPersistedCommit } from '../editing/document-session-types.ts';
import { readDocumentStorageSnapshot } from '../editing/document-storage-reads.ts';
import {
  acceptDocumentWorkingCopyBaseline,
  closeUntouchedDocument,
  markDocumentWorkingCopyUnavailable,
} from '../editing/document-working-copies.ts';
import { documentOperationQueue } from '../editing/resource-operation-queue.ts';
import {
  dependencyMatches,
  invalidateDocumentDependencies,
  retireDocumentDependencies,
} from '../tasks/document-dependencies.ts';
import { assertEditorRuntimeAdmission, isEditorRuntimeAdmitted } from '../tasks/runtime-admission.ts';
import { getEditorStorageIdentity } from './editor-storage-identity.ts';
import {
  acquireFileResource,
  invalidateFileResources,
  isFileGone,
  type FileResourceHandle,
} from './file-resource-pool.ts';

/** What has to be read for a document. */
export interface DocumentInputNeeds {
  readonly content: boolean;
  readonly fileUrl: boolean;
  /** Whether what lies beside the document belongs to what it shows. */
  readonly folder: boolean;
}

export interface DocumentInputState {
  /** The last one that was read; it stays while a newer one is loading. */
  readonly content: FileContent | null;
  readonly loading: boolean;
  readonly error: string | null;
  /** The last load has found no such file. */
  readonly isGone: boolean;
  readonly fileUrl: string | null;
  readonly fileUrlLoading: boolean;
  readonly fileUrlError: string | null;
  /** Grows with every load that was accepted. */
  readonly generation: number;
  /** Nothing more comes. Whoever still shows the document has to open it again. */
  readonly isClosed: boolean;
}

export const EMPTY_DOCUMENT_INPUT: DocumentInputState = Object.freeze({
  content: null,
  loading: false,
  error: null,
  isGone: false,
  fileUrl: null,
  fileUrlLoading: false,
  fileUrlError: null,
  generation: 0,
  isClosed: false,
});

/**
 * Reads one document for all views that show it, and again whenever it may have changed. The text and the address that
 * a view gets together always belong to one version of the file.
 */
export class DocumentInputRuntime {
  readonly storageIdentity: string;
  readonly path: string;
  readonly #port: DataPort;
  readonly #needsContent: boolean;
  readonly #needsResource: boolean;
  readonly #resourceDirectory: string | null;
  readonly #listeners = new Set<() => void>();
  readonly #sequences = new Map<string, number>();
  #state: DocumentInputState;
  #resource: { readonly handle: FileResourceHandle; readonly end: () => void } | null = null;
  #read: AbortController | null = null;
  #generation = 0;
  /** Another one gets a new address, although the document itself is the same. */
  #dependencyGeneration = 0;
  #started = false;
  #refreshQueued = false;
  #disposed = false;

  constructor(port: DataPort, path: string, needs: DocumentInputNeeds) {
    this.storageIdentity = getEditorStorageIdentity(port);
    this.path = path;
    this.#port = port;
    this.#needsContent = needs.content && port.readFile !== undefined;
    this.#needsResource = needs.fileUrl && port.getFileUrl !== undefined;
    this.#resourceDirectory = needs.folder ? (getDataResourceParent(path) ?? '') : null;
    const loading = { loading: this.#needsContent, fileUrlLoading: this.#needsResource };
    this.#state = Object.freeze({ ...EMPTY_DOCUMENT_INPUT, ...loading });
  }

  readonly getSnapshot = (): DocumentInputState => this.#state;

  /** A view that comes after all others have left makes the document be read again. */
  readonly subscribe = (listener: () => void): (() => void) => {
    const isBack = this.#started && !this.isShown && this.#read === null;
    this.#listeners.add(listener);
    if (isBack) this.refresh();
    else this.start();
    return () => {
      if (this.#listeners.delete(listener) && !this.isShown) closeDocumentsShownLongAgo(this);
    };
  };

  get isShown(): boolean {
    return this.#listeners.size > 0;
  }

  /** Begins to read the document, once. */
  start(): void {
    if (this.#started) return;
    this.#started = true;
    this.refresh();
  }

  /** Several calls in one step make one load. */
  refresh(): void {
    if (this.#disposed) return;
    this.#generation += 1;
    this.#read?.abort();
    if (this.#refreshQueued) return;
    this.#refreshQueued = true;
    queueMicrotask(() => {
      this.#refreshQueued = false;
      if (!this.#disposed) void this.#load(this.#generation);
    });
  }

  /** `origin` names who tells of the change: one and the same may come from several. */
  invalidate(change: WorkspaceContentChange, origin = 'view'): void {
    const seen = this.#sequences.get(origin) ?? Number.NEGATIVE_INFINITY;
    if (this.#disposed || change.sequence <= seen) return;
    this.#sequences.set(origin, change.sequence);
    const isOwn = workspaceContentChangeMatchesResource(change, this.path, seen);
    const isBeside =
      this.#resourceDirectory !== null &&
      dependencyMatches(change, { kind: 'directory', resource: this.#resourceDirectory }, seen);
    if (isBeside) this.#dependencyGeneration += 1;
    if (isBeside || isOwn) this.refresh();
  }

  /** The document's own save needs no read. */
  readonly applyPersistedCommit = ({ documentId, content, version }: DocumentPersistedCommit): void => {
    const read = this.#state.content;
    if (this.#disposed || !read || documentId !== this.path) return;
    this.#publish({ content: { ...read, content, version } });
  };

  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    this.#generation += 1;
    this.#read?.abort();
    this.#takeResource(null);
    this.#publish({ ...EMPTY_DOCUMENT_INPUT, isClosed: true });
    this.#listeners.clear();
  }

  async #load(generation: number): Promise<void> {
    const read = new AbortController();
    const { signal } = read;
    const isCurrent = () => !this.#disposed && generation === this.#generation && !signal.aborted;
    this.#read = read;
    this.#publish({
      loading: this.#needsContent,
      error: null,
      fileUrlLoading: this.#needsResource,
      fileUrlError: null,
    });
    let staged: FileResourceHandle | null = null;
    const accept = (content: FileContent | null): void => {
      if (!isCurrent()) {
        staged?.revoke();
        return;
      }
      if (typeof content?.content === 'string') {
        const { version } = content;
        acceptDocumentWorkingCopyBaseline(this.storageIdentity, this.path, content.content, version);
      }
      const release = this.#takeResource(staged);
      this.#publish({
        content,
        loading: false,
        isGone: false,
        fileUrl: staged?.url ?? null,
        fileUrlLoading: false,
        generation,
      });
      release(); // the views have the new address
    };
    try {
      if (this.#needsContent) {
        const prepare = async ({ version, readOnlyText }: FileContent): Promise<() => void> => {
          if (version === null) throw new Error('A version is required to combine text and resource inputs.');
          const options = {
            ...(!readOnlyText && { expectedVersion: version }), // it may be too long to be held as one version
            inputGeneration: this.#dependencyGeneration,
          };
          const handle = await acquireFileResource(this.#port, this.path, options, signal);
          staged = handle;
          return () => handle.revoke();
        };
        await readDocumentStorageSnapshot(this.#port, this.path, {
          signal,
          accept,
          ...(this.#needsResource && { prepare }),
        });
      } else {
        if (this.#needsResource) staged = await acquireFileResource(this.#port, this.path, {}, signal);
        accept(null);
      }
    } catch (error) {
      if (isCurrent()) await this.#fail(error, isCurrent);
    } finally {
      if (this.#read === read) this.#read = null;
    }
  }

  /** What was read before stays, unless the document is certainly gone. */
  async #fail(error: unknown, isCurrent: () => boolean): Promise<void> {
    const message = describeError(error);
    const isBeingMoved = documentOperationQueue.isBlocked(this.storageIdentity, this.path);
    const isGone = !isBeingMoved && (await isFileGone(this.#port, this.path));
    if (!isCurrent()) return;
    if (isGone) {
      markDocumentWorkingCopyUnavailable(this.storageIdentity, this.path, message);
      this.#takeResource(null)();
    }
    this.#publish({
      loading: false,
      fileUrlLoading: false,
      isGone,
      ...(this.#needsContent ? { error: message } : { fileUrlError: message }),
      ...(isGone && { content: null, fileUrl: null }),
    });
  }

  /** Returns what hands back the resource before. */
  #takeResource(handle: FileResourceHandle | null): () => void {
    const previous = this.#resource;
    previous?.end();
    const end = handle?.subscribe((url) => {
      const fileUrlError = url === null ? 'The resource is no longer available.' : null;
      this.#publish({ fileUrl: url, fileUrlError });
    });
    this.#resource = handle && { handle, end: end ?? (() => {}) };
    const release = () => previous?.handle.revoke();
    if (handle === null) release();
    return release;
  }

  #publish(change: Partial<DocumentInputState>): void {
    this.#state = Object.freeze({ ...this.#state, ...change });
    for (const listener of this.#listeners) listener();
  }
}

/** So many documents that nobody shows any more are still there at once when the user comes back. */
const MAX_DOCUMENTS_OUT_OF_SIGHT = 20;

/** Those that were shown last come last. */
const runtimes = new Map<string, DocumentInputRuntime>();

/** False while the document is being moved or closed. */
export function canReadDocument({ storageIdentity, resourcePath }: DocumentIdentity): boolean {
  const isOpen = runtimes.has(keyOf(storageIdentity, resourcePath));
  return (
    isOpen || (isEditorRuntimeAdmitted() && !documentOperationQueue.isBlocked(storageIdentity, resourcePath))
  );
}

/** All views of a document in the window share one. Fails when it can't be read now. */
export function getDocumentInputRuntime(
  port: DataPort,
  node: DocumentDataNode,
  needs: DocumentInputNeeds,
): DocumentInputRuntime {
  const path = canonicalizeDocumentResourcePath(node.path);
  const identity = getEditorStorageIdentity(port);
  const key = keyOf(identity, path);
  const known = runtimes.get(key);
  if (known) return known;
  assertEditorRuntimeAdmission();
  if (documentOperationQueue.isBlocked(identity, path)) {
    throw new Error('This document is being moved or closed.');
  }
  const runtime = new DocumentInputRuntime(port, path, needs);
  runtimes.set(key, runtime);
  return runtime;
}

function closeDocumentsShownLongAgo(left: DocumentInputRuntime): void {
  const leftKey = keyOf(left.storageIdentity, left.path);
  if (runtimes.get(leftKey) !== left) return; // it was closed before its view has left
  runtimes.delete(leftKey);
  runtimes.set(leftKey, left);
  const outOfSight = [...runtimes].filter(([, { isShown }]) => !isShown);
  const gone = outOfSight.filter(([, runtime]) => runtime.getSnapshot().isGone);
  for (const [key, runtime] of [...outOfSight.slice(0, -MAX_DOCUMENTS_OUT_OF_SIGHT), ...gone]) {
    const { storageIdentity, path } = runtime;
    if (!closeUntouchedDocument(createDocumentIdentity({ storageIdentity }, path))) continue;
    runtimes.delete(key);
    runtime.dispose();
  }
}

function keyOf(storageIdentity: string, path: string): string {
  return JSON.stringify([storageIdentity, path]);
}

/** Files of this storage have changed; everything that was read from them is read again where it is needed. */
export function invalidateDocumentInputs(
  storageIdentity: string,
  change: WorkspaceContentChange,
  origin = 'view',
): void {
  invalidateFileResources(storageIdentity, change, origin);
  invalidateDocumentDependencies(storageIdentity, change, origin);
  for (const runtime of runtimes.values()) {
    if (runtime.storageIdentity === storageIdentity) runtime.invalidate(change, origin);
  }
}

export function retireDocumentInputs(storageIdentity: string, resource?: string | null): void {
  const retired = resource ? canonicalizeDocumentResourcePath(resource) : null;
  retireDocumentDependencies(storageIdentity, retired);
  for (const [key, runtime] of runtimes) {
    if (runtime.storageIdentity !== storageIdentity || !isDocumentUnder(runtime.path, retired)) continue;
    runtimes.delete(key);
    runtime.dispose();
  }
}

export function retireAllDocumentInputs(): void {
  const identities = new Set([...runtimes.values()].map(({ storageIdentity }) => storageIdentity));
  for (const identity of identities) retireDocumentInputs(identity);
}
