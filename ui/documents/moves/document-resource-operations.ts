import { codedError } from '#shared/coded-error.ts';
import type { DataPort } from '../../core/data-port.ts';
import { getDataResourceParent, joinDataResourcePath } from '../../core/data-resource-path.ts';
import type { DocumentStorageIdentity } from '../../core/document-persistence.ts';
import { canonicalizeDocumentResourcePath, canonicalizeFolder } from '../document-path.ts';
import { getEditorStorageIdentity, shareEditorStorageIdentity } from '../inputs/editor-storage-identity.ts';
import type { OpenDocument } from '../open-document.ts';
import { endOpenDocuments, getOpenDocuments, moveOpenDocuments } from '../open-documents.ts';
import { retireEditorTasks } from '../tasks/retire-editor-tasks.ts';
import { freezeClosingDocuments, freezeDocuments } from './freeze-documents.ts';
import {
  beginResourceOperation,
  DocumentResourceOperationError,
  noteResourceOperation,
} from './resource-operation-results.ts';
import { documentOperationQueue, overlap, type DocumentOperationScope } from './resource-operation-queue.ts';

/*
 * A rename, a move or a delete changes what open documents stand for. They are saved first and take no input until it
 * is over; then they follow their file, or end with it. Where storage does not answer, they wait until it can be asked
 * what has happened.
 */

/** A rename is a move as well. Both paths are canonical; a delete leads nowhere. */
interface ResourceOperation {
  readonly storageIdentity: DocumentStorageIdentity;
  readonly from: string;
  readonly to: string | null;
}

interface ResourceChange extends ResourceOperation {
  readonly port: DataPort;
  readonly documents: readonly OpenDocument[];
  /** Open where the entry goes to, although their files are gone: storage allows no move over a file. */
  readonly replaced: readonly OpenDocument[];
  /** Names what is known of it. */
  readonly id: string;
  /** Lets everybody go on who waits for it. */
  release(): void;
}

const MAX_UNRESOLVED_CHANGES = 128;
const ASK_AGAIN_MS = 5_000;
/** Storage has not answered, and could not be asked. Their documents wait until it can. */
const unresolved = new Map<string, ResourceChange>();
const decorations = new WeakMap<DataPort, DataPort>();
const moveListeners = new Set<(from: string, to: string) => void>();

/** Hears of everything that has been renamed or moved in the window, in whatever way. */
export function subscribeResourceMoves(listener: (from: string, to: string) => void): () => void {
  moveListeners.add(listener);
  return () => void moveListeners.delete(listener);
}

/** The same port, whose changes take care of the open documents. */
export function withEditorDocumentOperations(port: DataPort): DataPort {
  const known = decorations.get(port);
  if (known) return known;
  const { copyNode, renameNode, moveNode, deleteNode } = port;
  const storageIdentity = getEditorStorageIdentity(port);
  const move = (from: string, to: string, mutate: () => Promise<void>): Promise<void> => {
    const paths = {
      from: canonicalizeDocumentResourcePath(from),
      to: canonicalizeDocumentResourcePath(to),
    };
    return changeResource(port, { storageIdentity, ...paths }, mutate);
  };
  const decorated: DataPort = Object.freeze({
    ...port,
    ...(copyNode && {
      copyNode: (...[from, target, options]: Parameters<typeof copyNode>) =>
        copyResource(storageIdentity, from, target, () => copyNode(from, target, options)),
    }),
    ...(renameNode && {
      renameNode: (path: string, nextName: string) =>
        move(path, joinDataResourcePath(getDataResourceParent(path), nextName.trim()), () =>
          renameNode(path, nextName),
        ),
    }),
    ...(moveNode && { moveNode: (from: string, to: string) => move(from, to, () => moveNode(from, to)) }),
    ...(deleteNode && {
      deleteNode: (path: string) => {
        const from = canonicalizeDocumentResourcePath(path);
        return changeResource(port, { storageIdentity, from, to: null }, () => deleteNode(path));
      },
    }),
  });
  shareEditorStorageIdentity(decorated, port);
  decorations.set(port, decorated);
  decorations.set(decorated, decorated);
  return decorated;
}

function copyResource<Result>(
  storageIdentity: DocumentStorageIdentity,
  from: string,
  targetFolder: string | null,
  copy: () => Promise<Result>,
): Promise<Result> {
  const scopes = [from, targetFolder].map((resource) => ({ storageIdentity, resource }));
  const saveAndCopy = async (): Promise<Result> => {
    const explain = (first: Error) =>
      codedError('DOCUMENTS_UNSAVED', 'Unable to save the source before copying it.', first);
    const documents = getOpenDocuments(storageIdentity, from);
    const release = await freezeDocuments(documents, 'document-switch', explain);
    release(); // what is typed from now on belongs to the source alone
    return copy();
  };
  return documentOperationQueue.run(scopes, saveAndCopy, { leavesDocuments: true });
}

function changeResource(
  port: DataPort,
  operation: ResourceOperation,
  mutate: () => Promise<void>,
): Promise<void> {
  const work = async (): Promise<void> => {
    const earlier = unresolved.get(keyOf(operation));
    if (earlier && (await settle(earlier))) return; // what was asked for has happened meanwhile
    if (unresolved.size === MAX_UNRESOLVED_CHANGES) {
      throw new Error('Resolve pending file operations before starting more.');
    }
    const { storageIdentity, from, to } = operation;
    const documents = getOpenDocuments(storageIdentity, from);
    const there = to === null ? [] : getOpenDocuments(storageIdentity, to);
    const replaced = there.filter((document) => !documents.includes(document));
    const { id } = beginResourceOperation(operation);
    await carryOut({ ...operation, port, documents, replaced, id, release() {} }, mutate);
  };
  const key = keyOf(operation);
  return documentOperationQueue.run(scopesOf(operation), work, { coalesceKey: key, heldKey: key });
}

async function carryOut(change: ResourceChange, mutate: () => Promise<void>): Promise<void> {
  const { storageIdentity, from, documents, replaced } = change;
  const releases: (() => void)[] = [];
  change.release = () => releases.splice(0).forEach((release) => release());
  try {
    releases.push(await freezeClosingDocuments(replaced, 'document-close'));
    const explain = (first: Error) =>
      new Error(`Unable to save the affected document: ${first.message}`, { cause: first });
    releases.push(await freezeDocuments(documents, 'document-switch', explain));
    await retireEditorTasks(storageIdentity, from);
  } catch (error) {
    throw giveUp(change, error);
  }
  noteResourceOperation(change, 'committing');
  try {
    await mutate();
  } catch (error) {
    const happened = await hasHappened(change).catch(() => null);
    if (happened === null) {
      keepUnresolved(change);
      throw new DocumentResourceOperationError(noteResourceOperation(change, 'indeterminate', error), error);
    }
    if (!happened) throw giveUp(change, error);
  }
  complete(change);
}

/** Asks storage, since a lost answer says nothing. Fails when storage cannot tell. */
async function hasHappened({ port, from, to }: ResourceChange): Promise<boolean> {
  if (!port.resolveNode) throw new Error('This storage cannot tell what exists.');
  if (to !== null && isSameName(from, to)) {
    // Where letter case does not count, both spellings name the entry; only the list shows the one it has. Where it
    // counts, there may be another entry of the new name.
    const entries = await port.listChildren(getDataResourceParent(to));
    const listed = new Set<string>(entries.map(({ path }) => canonicalizeDocumentResourcePath(path)));
    return listed.has(to) && !listed.has(from);
  }
  if ((await port.resolveNode(from)) !== null) return false;
  return to === null || (await port.resolveNode(to)) !== null;
}

function isSameName(one: string, other: string): boolean {
  const fold = (path: string): string => path.normalize('NFC').toLowerCase();
  return fold(one) === fold(other);
}

/** Storage has done it, and the documents follow. */
function complete(change: ResourceChange): void {
  const { storageIdentity, from, to, documents } = change;
  noteResourceOperation(change, 'reconciling');
  if (to === null) endOpenDocuments(documents);
  else follow(storageIdentity, from, to);
  change.release();
  noteResourceOperation(change, 'completed');
}

function follow(storageIdentity: DocumentStorageIdentity, from: string, to: string): void {
  moveOpenDocuments(storageIdentity, from, to);
  for (const listener of moveListeners) listener(from, to);
}

/** Somebody else has renamed or moved an entry. */
export async function followResourceMove(
  storageIdentity: DocumentStorageIdentity,
  from: string,
  to: string,
): Promise<void> {
  const scopes = scopesOf({ storageIdentity, from, to });
  await documentOperationQueue.run(scopes, async () => follow(storageIdentity, from, to));
}

/** Nothing has changed, and viewers whose work has been ended begin again. */
function giveUp(change: ResourceChange, reason: unknown): DocumentResourceOperationError {
  for (const { input } of change.documents) input.refresh();
  change.release();
  return new DocumentResourceOperationError(noteResourceOperation(change, 'failed', reason), reason);
}

function keepUnresolved(change: ResourceChange): void {
  const key = keyOf(change);
  const letOthersIn = documentOperationQueue.hold(scopesOf(change), key);
  const releaseDocuments = change.release;
  change.release = () => {
    unresolved.delete(key);
    letOthersIn();
    releaseDocuments();
  };
  unresolved.set(key, change);
  askLater(change);
}

function askLater(change: ResourceChange): void {
  const ask = (): void => {
    if (unresolved.get(keyOf(change)) === change) settleInTurn(change).catch(() => askLater(change));
  };
  setTimeout(ask, ASK_AGAIN_MS);
}

/** Finds out what became of changes that storage has not answered. Fails while one of them is still unknown. */
export async function reconcilePendingDocumentOperations(
  storageIdentity?: DocumentStorageIdentity,
  resource?: string | null,
): Promise<void> {
  const folder = canonicalizeFolder(resource);
  for (const change of unresolved.values()) {
    const scope = { storageIdentity: storageIdentity ?? change.storageIdentity, resource: folder };
    if (overlap(scopesOf(change), [scope])) await settleInTurn(change);
  }
}

function settleInTurn(change: ResourceChange): Promise<void> {
  const heldKey = keyOf(change);
  const work = async (): Promise<void> => {
    const latest = unresolved.get(heldKey); // the user may have tried once more meanwhile
    if (latest) await settle(latest);
  };
  return documentOperationQueue.run(scopesOf(change), work, { heldKey });
}

/** True when the change has happened. Fails while storage cannot tell. */
async function settle(change: ResourceChange): Promise<boolean> {
  const happened = await hasHappened(change);
  if (happened) complete(change);
  else giveUp(change, new Error('Storage has not changed anything.'));
  return happened;
}

/** The same change always has the same key. */
function keyOf({ storageIdentity, from, to }: ResourceOperation): string {
  return `mutation:${JSON.stringify([storageIdentity, from, to])}`;
}

function scopesOf({ storageIdentity, from, to }: ResourceOperation): readonly DocumentOperationScope[] {
  return [from, ...(to === null ? [] : [to])].map((resource) => ({ storageIdentity, resource }));
}
