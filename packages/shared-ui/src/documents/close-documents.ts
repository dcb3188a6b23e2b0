/*
 * Saves open documents and, except just before the window closes, also closes them. Closing first
 * settles changes that storage has not answered, then waits its turn in the operation queue,
 * freezes the documents, retires what depends on them and only then lets go of the working copies.
 * If freezing fails, nothing has been retired or released yet, and the unsaved document is shown.
 */
import type { DocumentStorageIdentity } from '../core/document-persistence.ts';
import { retireAllDocumentInputs, retireDocumentInputs } from '../document-inputs/document-input-runtime.ts';
import { settleFileResourceReleases } from '../document-inputs/file-resource-pool.ts';
import { retireEditorTasks } from '../editor-tasks/retire-editor-tasks.ts';
import { holdEditorRuntimeAdmission } from '../editor-tasks/runtime-admission.ts';
import { flushActiveDocumentSessions } from './active-document-sessions.ts';
import { canonicalizeDocumentResourcePath, isDocumentUnder } from './document-identity.ts';
import { reconcilePendingDocumentOperations } from './document-resource-operations.ts';
import type { DocumentSessionDrainReason } from './document-session-types.ts';
import {
  getAllDocumentWorkingCopies,
  getDocumentWorkingCopiesUnderResource,
  releaseDocumentWorkingCopies,
  type WorkingCopyBinding,
} from './document-working-copies.ts';
import { freezeDocuments, stopDocumentInput } from './freeze-documents.ts';
import { documentOperationQueue } from './resource-operation-queue.ts';
import { showUnsavedDocument } from './unsaved-documents.ts';

/** Saves and closes everything, because the window shows other folders next. */
export async function closeAllDocumentWorkingCopies(
  reason: Extract<DocumentSessionDrainReason, 'workspace-switch' | 'app-close'>,
): Promise<void> {
  const admit = holdEditorRuntimeAdmission();
  try {
    // Fails while storage cannot tell what became of a change, and then nothing is closed. It
    // comes before queueing because settling a change also ends the hold it has on the queue.
    await reconcilePendingDocumentOperations();
    const documents = getAllDocumentWorkingCopies();
    // One scope for each storage, however many documents it has: three documents in two storages
    // give two scopes.
    const storages = new Set(documents.map(({ identity }) => identity.storageIdentity));
    const scopes = [...storages].map((storageIdentity) => ({ storageIdentity }));
    const close = () =>
      closeWorkingCopies(documents, reason, async () => {
        await retireEditorTasks();
        retireAllDocumentInputs();
        await settleFileResourceReleases();
      });
    await documentOperationQueue.run(scopes, close, { coalesceKey: `close-all:${reason}` });
  } finally {
    admit();
  }
}

/**
 * Saves everything before the window closes. What is typed after that would be lost, so the documents take no input
 * until `stays` fires: the window stays open after all.
 */
export async function saveDocumentsBeforeWindowCloses(stays: AbortSignal): Promise<void> {
  const releases = [holdEditorRuntimeAdmission()];
  // `splice(0)` empties the list as it reads it, so each release runs once even if both the signal
  // and the error path call this.
  const release = (): void => releases.splice(0).forEach((each) => each());
  stays.addEventListener('abort', release, { once: true });
  try {
    releases.push(await stopDocumentInput(getAllDocumentWorkingCopies()));
    // The signal may fire while input is being stopped. The listener has then run already, without
    // the release that was just added, so it has to be called again here.
    if (stays.aborted) release();
    // On success nothing is released: the documents stay frozen until `stays` fires.
    await flushActiveDocumentSessions('app-close');
  } catch (error) {
    release();
    showUnsavedDocument();
    throw error;
  }
}

/**
 * Saves and closes the documents at or below the resource; without one, all of the storage. When one cannot be saved,
 * all stay open, and this fails.
 */
export async function closeDocumentWorkingCopiesUnderResource(
  storageIdentity: DocumentStorageIdentity,
  resource: string | null,
): Promise<void> {
  const path = resource === null ? null : canonicalizeDocumentResourcePath(resource);
  // Before any wait: what is opened later at the same place is not meant.
  const documents = getDocumentWorkingCopiesUnderResource(storageIdentity, path);
  await reconcilePendingDocumentOperations(storageIdentity, path);
  const close = (): Promise<void> => {
    // Paths are read again when the turn comes, since a move ahead in the queue may have rebound
    // the documents. When closing `a`, a document that went from `a/x.md` to `b/x.md` meanwhile
    // stops the whole close.
    if (documents.some(({ identity }) => !isDocumentUnder(identity.resourcePath, path))) {
      throw new Error('The document moved while waiting to close. Close it again at its new location.');
    }
    return closeWorkingCopies(documents, 'document-close', async () => {
      await retireEditorTasks(storageIdentity, path);
      retireDocumentInputs(storageIdentity, path);
      await settleFileResourceReleases(storageIdentity, path);
    });
  };
  const scope = { storageIdentity, resource: path };
  await documentOperationQueue.run([scope], close, { coalesceKey: `close:${JSON.stringify(scope)}` });
}

async function closeWorkingCopies(
  collected: readonly WorkingCopyBinding[],
  reason: DocumentSessionDrainReason,
  retireRest: () => Promise<void>,
): Promise<void> {
  // Some of the collected documents may have been closed during the wait. Only those still open
  // are frozen and released, compared by object and not by path.
  const documents = getAllDocumentWorkingCopies().filter((document) => collected.includes(document));
  const release = await freezeDocuments(documents, reason, ({ length }) => {
    return `Unable to close ${length} document working cop${length === 1 ? 'y' : 'ies'}.`;
  }).catch((error: unknown) => {
    showUnsavedDocument();
    throw error;
  });
  try {
    // The working copies go last. If retiring the rest fails, they stay open, and the `finally`
    // block still ends the freeze.
    await retireRest();
    releaseDocumentWorkingCopies(documents);
  } finally {
    release();
  }
}
