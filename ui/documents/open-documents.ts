import { isAtOrBelow, moveAlong } from '#shared/files/relative-paths.ts';
import type { DataPort } from '../core/data-port.ts';
import type { DocumentStorageIdentity } from '../core/document-persistence.ts';
import { createStateStore } from '../core/state-store.ts';
import { confirmContentChange, type WorkspaceContentChange } from '../core/workspace-content-change.ts';
import { canonicalizeDocumentResourcePath, canonicalizeFolder } from './document-path.ts';
import type { DocumentSessionStatus } from './editing/document-session-types.ts';
import { getEditorStorageIdentity } from './inputs/editor-storage-identity.ts';
import { findChangedFiles, invalidateFileResources } from './inputs/file-resource-pool.ts';
import { OpenDocument, type LeftDocument } from './open-document.ts';

/** Some 20 short documents are still there at once when the user comes back. */
const MAX_BYTES_OUT_OF_SIGHT = 1_000_000;
const MAX_LEFT_DOCUMENTS = 200;
/** Unsaved text may be saved by then. */
const LOOK_AGAIN_MS = 10_000;

/** All of the window. Those that were shown last come last. */
const documents = new Set<OpenDocument>();
/** Of those that were let go to save memory, by their place; the latest come last. */
const leftDocuments = new Map<string, LeftDocument>();
/** One for each folder whose files are left alone. */
const holds = new Set<(document: OpenDocument) => void>();
let lookAgain: ReturnType<typeof setTimeout> | undefined;

/** How far each document that can be edited is saved. */
const statuses = createStateStore<ReadonlyMap<string, DocumentSessionStatus>>(new Map());
/** By storage and place. The same map until something changes. */
export const getDocumentWorkingCopyStatuses = statuses.getState;
export const subscribeDocumentWorkingCopyStatuses = statuses.subscribe;

function publishStatuses(): void {
  const entries = [...documents].flatMap((document) =>
    document.session ? [[placeOf(document), document.session.getState().status] as const] : [],
  );
  statuses.replace(new Map(entries));
}

/** Null while the document is being moved or closed. */
export function openDocument(port: DataPort, resource: string): OpenDocument | null {
  const storageIdentity = getEditorStorageIdentity(port);
  const path = canonicalizeDocumentResourcePath(resource);
  const known = getOpenDocuments(storageIdentity).find((document) => document.path === path);
  if (known) return known;
  const place = placeOf({ storageIdentity, path });
  const left = leftDocuments.get(place) ?? null;
  const document: OpenDocument = new OpenDocument(port, storageIdentity, path, left, {
    leftSight: () => leaveSight(document),
    changedStatus: publishStatuses,
  });
  if (!document.isFree) return null;
  leftDocuments.delete(place);
  documents.add(document);
  for (const hold of holds) hold(document);
  return document;
}

/** Those at or below the resource; without one, all of the storage; without both, all of the window. */
export function getOpenDocuments(
  storageIdentity?: DocumentStorageIdentity,
  resource?: string | null,
): readonly OpenDocument[] {
  const folder = canonicalizeFolder(resource);
  return [...documents].filter(
    (document) =>
      (storageIdentity === undefined || document.storageIdentity === storageIdentity) &&
      isAtOrBelow(document.path, folder),
  );
}

/** The same as `leaveFileAlone` for all documents of a folder, with those that are opened meanwhile. */
export function leaveFilesAlone(storageIdentity: DocumentStorageIdentity, folder: string): () => void {
  const resumes: (() => void)[] = [];
  const hold = (document: OpenDocument): void => {
    const isThere = getOpenDocuments(storageIdentity, folder).includes(document);
    if (isThere) resumes.push(document.leaveFileAlone());
  };
  documents.forEach(hold);
  holds.add(hold);
  return () => {
    holds.delete(hold);
    for (const resume of resumes.splice(0)) resume();
  };
}

/** Files of this storage have changed; everything that was read from them is read again where it is needed. */
export function invalidateDocumentInputs(
  storageIdentity: DocumentStorageIdentity,
  change: WorkspaceContentChange,
): void {
  if (change.isGuess) {
    findChangedFiles(storageIdentity, change, (path) =>
      invalidateDocumentInputs(storageIdentity, confirmContentChange(change, path)),
    );
  } else {
    invalidateFileResources(storageIdentity, change);
  }
  for (const document of getOpenDocuments(storageIdentity)) document.invalidate(change);
}

/**
 * What was there lies here now, and its documents go along with all that they hold. Where a document is open at the new
 * place, its file was gone; it ends, unless it holds unsaved text.
 */
export function moveOpenDocuments(storageIdentity: DocumentStorageIdentity, from: string, to: string): void {
  const moving = getOpenDocuments(storageIdentity, from);
  const there = getOpenDocuments(storageIdentity, to).filter((document) => !moving.includes(document));
  const staying = there.filter(({ holdsUnsavedText }) => holdsUnsavedText);
  endOpenDocuments(there.filter((document) => !staying.includes(document)));
  for (const document of moving) {
    const path = moveAlong(document.path, from, to);
    if (!staying.some((other) => other.path === path)) document.moveTo(path);
    else if (!document.holdsUnsavedText) endOpenDocuments([document]);
  }
  publishStatuses();
}

/** Saves nothing; whoever closes documents has done that before. */
export function endOpenDocuments(ending: readonly OpenDocument[]): void {
  for (const document of ending) if (documents.delete(document)) document.end();
  publishStatuses();
}

function leaveSight(left: OpenDocument): void {
  if (!documents.delete(left)) return; // it has ended before its view has left
  documents.add(left);
  publishStatuses();
  clearTimeout(lookAgain);
  lookAgain = setTimeout(letGoOfOldDocuments); // what takes its place may still count as out of sight
}

function letGoOfOldDocuments(): void {
  clearTimeout(lookAgain);
  const outOfSight = [...documents].filter(({ input }) => !input.isShown).toReversed();
  let freeBytes = MAX_BYTES_OUT_OF_SIGHT;
  let isWaiting = false;
  for (const [index, document] of outOfSight.entries()) {
    const bytes = index === 0 ? 0 : document.heldBytes; // the last one stays, however long it is
    const isWanted = bytes <= freeBytes && !document.input.getSnapshot().isGone;
    if (isWanted) freeBytes -= bytes;
    else if (document.canBeLetGo) letGo(document);
    else isWaiting = true;
  }
  if (isWaiting) lookAgain = setTimeout(letGoOfOldDocuments, LOOK_AGAIN_MS);
}

function letGo(document: OpenDocument): void {
  const remains = document.readRemains();
  endOpenDocuments([document]);
  if (!remains) return;
  leftDocuments.set(placeOf(document), remains);
  const [oldest] = leftDocuments.keys();
  if (leftDocuments.size > MAX_LEFT_DOCUMENTS) leftDocuments.delete(oldest!);
}

function placeOf({ storageIdentity, path }: Pick<OpenDocument, 'storageIdentity' | 'path'>): string {
  return JSON.stringify([storageIdentity, path]);
}
