import type { DataPort } from '../core/data-port.ts';
import { getDataResourceParent, joinDataResourcePath } from '../core/data-resource-path.ts';
import type { DocumentStorageIdentity } from '../core/document-persistence.ts';
import { retireDocumentInputs } from '../document-inputs/document-input-runtime.ts';
import {
  getEditorStorageIdentity,
  shareEditorStorageIdentity,
} from '../document-inputs/editor-storage-identity.ts';
import { settleFileResourceReleases } from '../document-inputs/file-resource-pool.ts';
import { retireEditorTasks } from '../editor-tasks/retire-editor-tasks.ts';
import { canonicalizeDocumentResourcePath, isDocumentUnder } from './document-identity.ts';
import {
  getDocumentWorkingCopiesUnderResource,
  rebindDocumentWorkingCopies,
  releaseDocumentWorkingCopies,
  type WorkingCopyBinding,
} from './document-working-copies.ts';
import { freezeDocuments } from './freeze-documents.ts';
import { documentOperationQueue } from './resource-operation-queue.ts';

/*
 * A rename, a move or a delete changes what open documents stand for. They are saved first and take no input until it
 * is over; then they follow their file, or end with it.
 */

interface ResourceChange {
  readonly port: DataPort;
  readonly storageIdentity: DocumentStorageIdentity;
  readonly from: string;
  /** Null for a delete. */
  readonly to: string | null;
}

/** Storage has not answered, and could not be asked. The documents wait until it can. */
interface UnresolvedChange extends ResourceChange {
  readonly documents: readonly WorkingCopyBinding[];
  release(): void;
}

const ASK_AGAIN_MS = 5_000;
const unresolved = new Map<string, UnresolvedChange>();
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
  const change = (from: string, to: string | null, mutate: () => Promise<void>): Promise<void> =>
    changeResource(
      {
        port,
        storageIdentity,
        from: canonicalizeDocumentResourcePath(from),
        to: to === null ? null : canonicalizeDocumentResourcePath(to),
      },
      mutate,
    );
  const decorated: DataPort = Object.freeze({
    ...port,
    ...(copyNode && {
      copyNode: (...[from, target, options]: Parameters<typeof copyNode>) =>
        copyResource(storageIdentity, from, target, () => copyNode(from, target, options)),
    }),
    ...(renameNode && {
      renameNode: (path: string, nextName: string) =>
        change(path, joinDataResourcePath(getDataResourceParent(path), nextName.trim()), () =>
          renameNode(path, nextName),
        ),
    }),
    ...(moveNode && { moveNode: (from: string, to: string) => change(from, to, () => moveNode(from, to)) }),
    ...(deleteNode && { deleteNode: (path: string) => change(path, null, () => deleteNode(path)) }),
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
    const documents = getDocumentWorkingCopiesUnderResource(storageIdentity, from);
    const explain = () => 'Unable to save the source before copying it.';
    const release = await freezeDocuments(documents, 'document-switch', explain);
    release(); // what is typed from now on belongs to the source alone
    return copy();
  };
  return documentOperationQueue.run(scopes, saveAndCopy, { leavesDocuments: true });
}

function changeResource(change: ResourceChange, mutate: () => Promise<void>): Promise<void> {
  const { storageIdentity, from, to } = change;
  const key = JSON.stringify([storageIdentity, from, to]);
  const scopes = [from, ...(to === null ? [] : [to])].map((resource) => ({ storageIdentity, resource }));

  return documentOperationQueue.run(
    scopes,
    async () => {
      const earlier = unresolved.get(key);
      if (earlier && (await settle(key, earlier))) return; // what was asked for has happened meanwhile
      const documents = getDocumentWorkingCopiesUnderResource(storageIdentity, from);
      assertFreeTarget(change, documents);
      const release = await freezeDocuments(
        documents,
        'document-switch',
        ([first]) => `Unable to save the affected document: ${first?.message}`,
      );
      let isSettled = true;
      try {
        await retireEditorTasks(storageIdentity, from);
        try {
          await mutate();
        } catch (error) {
          const happened = await hasHappened(change).catch(() => null);
          if (happened === null) {
            isSettled = false;
            const letGo = documentOperationQueue.hold(scopes, key);
            unresolved.set(key, {
              ...change,
              documents,
              release: () => [letGo, release].forEach((end) => end()),
            });
            askLater();
          }
          if (!happened) throw error;
        }
        await follow(change, documents);
      } finally {
        if (isSettled) release();
      }
    },
    { coalesceKey: key },
  );
}

function assertFreeTarget(
  { storageIdentity, to }: ResourceChange,
  moved: readonly WorkingCopyBinding[],
): void {
  if (to === null) return;
  const there = getDocumentWorkingCopiesUnderResource(storageIdentity, to);
  if (there.some((document) => !moved.includes(document))) {
    throw new Error('The destination already has an open document.');
  }
}

/** Asks storage, since a lost answer says nothing. Fails when storage cannot tell. */
async function hasHappened({ port, from, to }: ResourceChange): Promise<boolean> {
  if (!port.resolveNode) throw new Error('This storage cannot tell what exists.');
  if (to !== null && isSameName(from, to)) {
    // Where letter case does not count, both spellings name the entry; only the list shows the one it has.
    const entries = await port.listChildren(getDataResourceParent(to));
    return entries.some(({ path }) => canonicalizeDocumentResourcePath(path) === to);
  }
  if ((await port.resolveNode(from)) !== null) return false;
  return to === null || (await port.resolveNode(to)) !== null;
}

function isSameName(one: string, other: string): boolean {
  const fold = (path: string): string => path.normalize('NFC').toLowerCase();
  return fold(one) === fold(other);
}

/** The change is made, so nothing here may report it as failed. */
async function follow(
  { storageIdentity, from, to }: ResourceChange,
  documents: readonly WorkingCopyBinding[],
): Promise<void> {
  if (to === null) releaseDocumentWorkingCopies(documents);
  else {
    rebindDocumentWorkingCopies(storageIdentity, from, to);
    for (const listener of moveListeners) listener(from, to);
  }
  retireDocumentInputs(storageIdentity, from);
  await settleFileResourceReleases(storageIdentity, from).catch((error: unknown) => {
    console.warn('Unable to release the file resources of a changed entry:', error);
  });
}

/** True when the change has happened. Fails while storage cannot tell. */
async function settle(key: string, change: UnresolvedChange): Promise<boolean> {
  const happened = await hasHappened(change);
  if (happened) await follow(change, change.documents);
  unresolved.delete(key);
  change.release();
  return happened;
}

function askLater(): void {
  setTimeout(() => void reconcilePendingDocumentOperations().catch(askLater), ASK_AGAIN_MS);
}

/** Finds out what became of changes that storage has not answered. Fails while one of them is still unknown. */
export async function reconcilePendingDocumentOperations(
  storageIdentity?: DocumentStorageIdentity,
  resource?: string | null,
): Promise<void> {
  const path = resource ? canonicalizeDocumentResourcePath(resource) : null;
  for (const [key, change] of unresolved) {
    const touches = [change.from, change.to].some(
      (changed) =>
        changed !== null &&
        (isDocumentUnder(changed, path) || (path !== null && isDocumentUnder(path, changed))),
    );
    if (!touches || (storageIdentity !== undefined && storageIdentity !== change.storageIdentity)) continue;
    await settle(key, change);
  }
}
