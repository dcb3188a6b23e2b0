import type { DocumentPersistencePort, DocumentStorageIdentity } from '../../core/document-persistence.ts';
import { assertEditorRuntimeAdmission } from '../tasks/runtime-admission.ts';
import { registerActiveDocumentSession } from './active-document-sessions.ts';
import { DocumentEditingSession } from './document-editing-session.ts';
import {
  canonicalizeDocumentResourcePath,
  createDocumentIdentity,
  getDocumentIdentityKey,
  isDocumentUnder,
  type DocumentIdentity,
} from './document-identity.ts';
import { DocumentModelOwner } from './document-model-owner.ts';
import type {
  DocumentPersistedCommit,
  DocumentSessionStatus,
  EditorSaveMode,
} from './document-session-types.ts';
import { documentOperationQueue } from './resource-operation-queue.ts';

/** What a host knows of a document that it shows. */
export interface OpenedDocument {
  readonly documentId: string;
  readonly initialContent: string;
  readonly initialVersion?: string | null;
  readonly saveMode: EditorSaveMode;
  readonly persistence: DocumentPersistencePort;
  readonly onPersisted?: ((commit: DocumentPersistedCommit) => void) | undefined;
}

/**
 * The one open instance of a document in this window. All panes share it, and it outlives them: it ends when the host
 * closes the document.
 */
export interface WorkingCopyBinding {
  readonly identity: DocumentIdentity;
  readonly session: DocumentEditingSession;
  readonly models: DocumentModelOwner;
  /** Who hears of every save that storage has confirmed, also after the document's editors have left. */
  setOnPersisted(listener: OpenedDocument['onPersisted']): void;
  /** Takes what the host has read. A pair that it shows once more is no news, and may be older than the last save. */
  offerBaseline(content: string, version: string | null): void;
}

interface WorkingCopy extends WorkingCopyBinding {
  identity: DocumentIdentity;
  end(): void;
}

const workingCopies = new Set<WorkingCopy>();
const listeners = new Set<() => void>();
/** Null until somebody asks. */
let statuses: ReadonlyMap<string, DocumentSessionStatus> | null = null;

export function getOrCreateDocumentWorkingCopy(document: OpenedDocument): WorkingCopyBinding {
  const identity = createDocumentIdentity(document.persistence, document.documentId);
  const known = findDocumentWorkingCopy(identity);
  if (known) {
    known.setOnPersisted(document.onPersisted);
    known.session.setSaveMode(document.saveMode);
    return known;
  }
  if (documentOperationQueue.isBlocked(identity.storageIdentity, identity.resourcePath)) {
    throw new Error(
      'This document is being moved or closed. Try opening it again after the operation finishes.',
    );
  }
  assertEditorRuntimeAdmission();
  const workingCopy = createWorkingCopy(identity, document);
  workingCopies.add(workingCopy);
  notifyListeners();
  return workingCopy;
}

function createWorkingCopy(
  identity: DocumentIdentity,
  { initialContent, initialVersion = null, saveMode, persistence, onPersisted }: OpenedDocument,
): WorkingCopy {
  let listener = onPersisted;
  const session = new DocumentEditingSession({
    documentId: identity.resourcePath,
    initialContent,
    initialVersion,
    saveMode,
    persistence,
    onPersisted: (commit) => listener?.(commit),
  });
  const models = new DocumentModelOwner((model) => session.releaseSource(model));
  const release = registerActiveDocumentSession(session);
  const unsubscribe = session.subscribe(notifyListeners);
  let offered = { content: initialContent, version: initialVersion };
  const workingCopy: WorkingCopy = {
    identity,
    session,
    models,
    setOnPersisted: (next) => void (listener = next),
    offerBaseline(content, version) {
      if (content === offered.content && version === offered.version) return;
      offered = { content, version };
      session.reconcileExternalBaseline(content, version);
    },
    end() {
      unsubscribe();
      session.dispose(); // while its models can still be read
      models.dispose();
      release();
    },
  };
  return workingCopy;
}

export function findDocumentWorkingCopy(identity: DocumentIdentity): WorkingCopyBinding | undefined {
  const key = getDocumentIdentityKey(identity);
  return [...workingCopies].find((workingCopy) => getDocumentIdentityKey(workingCopy.identity) === key);
}

/** Those at or below the resource; without one, all of the storage. */
export function getDocumentWorkingCopiesUnderResource(
  storageIdentity: DocumentStorageIdentity,
  resource?: string | null,
): readonly WorkingCopyBinding[] {
  const path = resource ? canonicalizeDocumentResourcePath(resource) : null;
  return [...workingCopies].filter(
    ({ identity }) =>
      identity.storageIdentity === storageIdentity && isDocumentUnder(identity.resourcePath, path),
  );
}

export function getAllDocumentWorkingCopies(): readonly WorkingCopyBinding[] {
  return [...workingCopies];
}

/**
 * How each open document stands, by its identity key. It is the same map until something happens to one of them.
 *
 * @public for lists of open documents that mark the unsaved ones
 */
export function getDocumentWorkingCopyStatuses(): ReadonlyMap<string, DocumentSessionStatus> {
  statuses ??= new Map(
    [...workingCopies].map(({ identity, session }) => [
      getDocumentIdentityKey(identity),
      session.getState().status,
    ]),
  );
  return statuses;
}

/** Hears of every document that opens, closes or moves, and of whatever happens to its text. */
export function subscribeDocumentWorkingCopyStatuses(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function notifyListeners(): void {
  statuses = null;
  for (const listener of listeners) listener();
}

/** Storage has been read, and this is what it holds. */
export function acceptDocumentWorkingCopyBaseline(
  storageIdentity: DocumentStorageIdentity,
  resourcePath: string,
  content: string,
  version: string | null,
): void {
  const identity = createDocumentIdentity({ storageIdentity }, resourcePath);
  findDocumentWorkingCopy(identity)?.session.reconcileExternalBaseline(content, version);
}

/** The resource is certainly gone. */
export function markDocumentWorkingCopyUnavailable(
  storageIdentity: DocumentStorageIdentity,
  resourcePath: string,
  detail: string,
): void {
  for (const { session } of getDocumentWorkingCopiesUnderResource(storageIdentity, resourcePath)) {
    session.markStorageUnavailable(detail);
  }
}

/** The documents at or below the source have moved with it. Their editors go on where they were. */
export function rebindDocumentWorkingCopies(
  storageIdentity: DocumentStorageIdentity,
  source: string,
  target: string,
): void {
  const from = canonicalizeDocumentResourcePath(source);
  const to = canonicalizeDocumentResourcePath(target);
  const moved = [...workingCopies].filter(
    ({ identity }) =>
      identity.storageIdentity === storageIdentity && isDocumentUnder(identity.resourcePath, from),
  );
  const moves = moved.map((workingCopy) => {
    const path = to + workingCopy.identity.resourcePath.slice(from.length);
    return { workingCopy, identity: createDocumentIdentity({ storageIdentity }, path) };
  });
  for (const { workingCopy, identity } of moves) {
    const other = findDocumentWorkingCopy(identity);
    if (other && other !== workingCopy && !moved.includes(other as WorkingCopy)) {
      throw new Error(`An editor is already open at ${identity.resourcePath}.`);
    }
  }
  for (const { workingCopy, identity } of moves) {
    workingCopy.session.rebindDocument(identity.resourcePath);
    workingCopy.identity = identity;
  }
  notifyListeners();
}

/** False when the document holds something that its file does not, or is in use; it then stays open. */
export function closeUntouchedDocument(identity: DocumentIdentity): boolean {
  if (documentOperationQueue.isBlocked(identity.storageIdentity, identity.resourcePath)) return false;
  const workingCopy = findDocumentWorkingCopy(identity);
  if (workingCopy && !workingCopy.session.isUntouched) return false;
  if (workingCopy) releaseDocumentWorkingCopies([workingCopy]);
  return true;
}

/** Saves nothing; whoever closes a document has done that before. */
export function releaseDocumentWorkingCopies(released: readonly WorkingCopyBinding[]): void {
  for (const workingCopy of [...workingCopies].filter((each) => released.includes(each))) {
    workingCopies.delete(workingCopy);
    workingCopy.end();
  }
  notifyListeners();
}
