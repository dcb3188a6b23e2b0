import { isAtOrBelow, moveAlong } from '#shared/files/relative-paths.ts';
import type { DataPort } from '../core/data-port.ts';
import type { DocumentStorageIdentity } from '../core/document-persistence.ts';
import type { WorkspaceContentChange } from '../core/workspace-content-change.ts';
import { canonicalizeDocumentResourcePath, canonicalizeFolder } from './document-path.ts';
import { getEditorStorageIdentity } from './inputs/editor-storage-identity.ts';
import { invalidateFileResources } from './inputs/file-resource-pool.ts';
import { OpenDocument } from './open-document.ts';

/** So many documents that nobody shows any more are still there at once when the user comes back. */
const MAX_DOCUMENTS_OUT_OF_SIGHT = 20;

/** All of the window. Those that were shown last come last. */
const documents = new Set<OpenDocument>();

/** Null while the document is being moved or closed. */
export function openDocument(port: DataPort, resource: string): OpenDocument | null {
  const storageIdentity = getEditorStorageIdentity(port);
  const path = canonicalizeDocumentResourcePath(resource);
  const known = getOpenDocuments(storageIdentity).find((document) => document.path === path);
  if (known) return known;
  const document: OpenDocument = new OpenDocument(port, storageIdentity, path, () => leaveSight(document));
  if (!document.isFree) return null;
  documents.add(document);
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

/** Files of this storage have changed; everything that was read from them is read again where it is needed. */
export function invalidateDocumentInputs(
  storageIdentity: DocumentStorageIdentity,
  change: WorkspaceContentChange,
): void {
  invalidateFileResources(storageIdentity, change);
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
}

/** Saves nothing; whoever closes documents has done that before. */
export function endOpenDocuments(ending: readonly OpenDocument[]): void {
  for (const document of ending) if (documents.delete(document)) document.end();
}

function leaveSight(left: OpenDocument): void {
  if (!documents.delete(left)) return; // it has ended before its view has left
  documents.add(left);
  const outOfSight = [...documents].filter(({ input }) => !input.isShown);
  const gone = outOfSight.filter(({ input }) => input.getSnapshot().isGone);
  const long = outOfSight.filter(({ input }) => input.getSnapshot().content?.readOnlyText?.reason === 'size');
  const old = [
    ...outOfSight.slice(0, -MAX_DOCUMENTS_OUT_OF_SIGHT),
    ...long.slice(0, -1), // each may take as much as all others together
    ...gone,
  ];
  endOpenDocuments(old.filter(({ isFree, session }) => isFree && (session?.isUntouched ?? true)));
}
