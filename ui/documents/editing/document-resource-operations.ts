import { describeError } from '#shared/describe-error.ts';
import type { DataPort } from '../../core/data-port.ts';
import { getDataResourceParent, joinDataResourcePath } from '../../core/data-resource-path.ts';
import type { DocumentStorageIdentity } from '../../core/document-persistence.ts';
import { retireDocumentInputs } from '../inputs/document-input-runtime.ts';
import { getEditorStorageIdentity, shareEditorStorageIdentity } from '../inputs/editor-storage-identity.ts';
import { settleFileResourceReleases } from '../inputs/file-resource-pool.ts';
import { retireEditorTasks } from '../tasks/retire-editor-tasks.ts';
import { canonicalizeDocumentResourcePath, isDocumentUnder } from './document-identity.ts';
import {
  createDocumentResourceOperation,
  DocumentResourceOperationError,
  publishDocumentResourceOperation,
  type DocumentResourceOperation,
  type DocumentResourceOperationResult,
} from './document-resource-results.ts';
import {
  getDocumentWorkingCopiesUnderResource,
  rebindDocumentWorkingCopies,
  releaseDocumentWorkingCopies,
  type WorkingCopyBinding,
} from './document-working-copies.ts';
import { freezeClosingDocuments, freezeDocuments } from './freeze-documents.ts';
import { documentOperationQueue, type DocumentOperationScope } from './resource-operation-queue.ts';

/*
 * A rename, a move or a delete changes what open documents stand for. They are saved first and take no input until it
 * is over; then they follow their file, or end with it.
 *
 *     preparing ──> committing ──done──> reconciling ──> completed
 *         │             │ └──no answer──> indeterminate ──(storage is asked again)──> completed or failed
 *         └─────────────┴──nothing has changed──> failed
 */

interface ResourceChange {
  readonly port: DataPort;
  readonly documents: readonly WorkingCopyBinding[];
  /** Open where the entry goes to, although their files are gone: storage allows no move over a file. */
  readonly replaced: readonly WorkingCopyBinding[];
  result: DocumentResourceOperationResult;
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
    return changeResource(port, { kind: 'move', storageIdentity, ...paths }, mutate);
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
        return changeResource(port, { kind: 'delete', storageIdentity, from, to: null }, () =>
          deleteNode(path),
        );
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
    const documents = getDocumentWorkingCopiesUnderResource(storageIdentity, from);
    const explain = () => 'Unable to save the source before copying it.';
    const release = await freezeDocuments(documents, 'document-switch', explain);
    release(); // what is typed from now on belongs to the source alone
    return copy();
  };
  return documentOperationQueue.run(scopes, saveAndCopy, { leavesDocuments: true });
}

function changeResource(
  port: DataPort,
  operation: DocumentResourceOperation,
  mutate: () => Promise<void>,
): Promise<void> {
  const work = async (): Promise<void> => {
    const earlier = unresolved.get(keyOf(operation));
    if (earlier && (await settle(earlier))) return; // what was asked for has happened meanwhile
    if (unresolved.size === MAX_UNRESOLVED_CHANGES) {
      throw new Error('Resolve pending file operations before starting more.');
    }
    const { storageIdentity, from, to } = operation;
    const documents = getDocumentWorkingCopiesUnderResource(storageIdentity, from);
    const there = to === null ? [] : getDocumentWorkingCopiesUnderResource(storageIdentity, to);
    const replaced = there.filter((document) => !documents.includes(document));
    const result = createDocumentResourceOperation(operation);
    await carryOut({ port, documents, replaced, result, release() {} }, mutate);
  };
  return documentOperationQueue.run(scopesOf(operation), work, { coalesceKey: keyOf(operation) });
}

async function carryOut(change: ResourceChange, mutate: () => Promise<void>): Promise<void> {
  const { storageIdentity, from } = change.result;
  let failure: 'failed' | 'indeterminate' = 'failed';
  try {
    const releaseReplaced = await freezeClosingDocuments(change.replaced, 'document-close');
    change.release = releaseReplaced;
    const releaseMoved = await freezeDocuments(
      change.documents,
      'document-switch',
      ([first]) => `Unable to save the affected document: ${first?.message}`,
    );
    change.release = () => {
      releaseReplaced();
      releaseMoved();
    };
    await retireEditorTasks(storageIdentity, from);
    report(change, 'committing');
    try {
      await mutate();
    } catch (error) {
      const happened = await hasHappened(change).catch(() => null);
      if (happened === null) failure = 'indeterminate';
      if (!happened) throw error;
    }
    failure = 'indeterminate'; // from here on, there is no way back
    await complete(change);
  } catch (error) {
    if (failure === 'failed') change.release();
    else keepUnresolved(change);
    throw fail(change, failure, error);
  }
}

/** Asks storage, since a lost answer says nothing. Fails when storage cannot tell. */
async function hasHappened({ port, result: { from, to } }: ResourceChange): Promise<boolean> {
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

/** Storage has done it, and the documents follow. */
async function complete(change: ResourceChange): Promise<void> {
  const { storageIdentity, from, to } = change.result;
  report(change, 'reconciling');
  if (to === null) releaseDocumentWorkingCopies(change.documents);
  else {
    releaseDocumentWorkingCopies(change.replaced);
    retireDocumentInputs(storageIdentity, to);
    rebindDocumentWorkingCopies(storageIdentity, from, to);
    for (const listener of moveListeners) listener(from, to);
  }
  retireDocumentInputs(storageIdentity, from);
  await settleFileResourceReleases(storageIdentity, from).catch((error: unknown) => {
    console.warn('Unable to release the file resources of a changed entry:', error);
  });
  change.release();
  report(change, 'completed');
}

function keepUnresolved(change: ResourceChange): void {
  const key = keyOf(change.result);
  const letOthersIn = documentOperationQueue.hold(scopesOf(change.result), key);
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
  setTimeout(() => void settleInTurn(change).catch(() => askLater(change)), ASK_AGAIN_MS);
}

/** Finds out what became of changes that storage has not answered. Fails while one of them is still unknown. */
export async function reconcilePendingDocumentOperations(
  storageIdentity?: DocumentStorageIdentity,
  resource?: string | null,
): Promise<void> {
  const path = resource ? canonicalizeDocumentResourcePath(resource) : null;
  for (const change of unresolved.values()) {
    const { storageIdentity: changed, from, to } = change.result;
    const touches = [from, to].some(
      (place) =>
        place !== null && (isDocumentUnder(place, path) || (path !== null && isDocumentUnder(path, place))),
    );
    if (touches && (storageIdentity === undefined || storageIdentity === changed)) await settleInTurn(change);
  }
}

function settleInTurn(change: ResourceChange): Promise<void> {
  const coalesceKey = keyOf(change.result);
  const work = async (): Promise<void> => {
    if (unresolved.get(coalesceKey) === change) await settle(change);
  };
  return documentOperationQueue.run(scopesOf(change.result), work, { coalesceKey });
}

/** True when the change has happened. Fails while storage cannot tell. */
async function settle(change: ResourceChange): Promise<boolean> {
  try {
    const happened = await hasHappened(change);
    if (happened) {
      await complete(change);
    } else {
      change.release();
      report(change, 'failed', 'The previous operation did not change the resource. You can retry it.');
    }
    return happened;
  } catch (error) {
    throw fail(change, 'indeterminate', error);
  }
}

function report(
  change: ResourceChange,
  status: DocumentResourceOperationResult['status'],
  error: string | null = null,
): void {
  change.result = publishDocumentResourceOperation({ ...change.result, status, error });
}

function fail(change: ResourceChange, status: 'failed' | 'indeterminate', cause: unknown): Error {
  report(change, status, describeError(cause));
  return new DocumentResourceOperationError(change.result, { cause });
}

/** The same change always has the same key. */
function keyOf({ storageIdentity, kind, from, to }: DocumentResourceOperation): string {
  return `mutation:${JSON.stringify([storageIdentity, kind, from, to])}`;
}

function scopesOf({
  storageIdentity,
  from,
  to,
}: DocumentResourceOperation): readonly DocumentOperationScope[] {
  return [from, ...(to === null ? [] : [to])].map((resource) => ({ storageIdentity, resource }));
}
