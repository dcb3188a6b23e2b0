import { describeError } from '#shared/describe-error.ts';
import { isAtOrBelow } from '#shared/files/relative-paths.ts';
import type { DocumentStorageIdentity } from '../../core/document-persistence.ts';
import { canonicalizeDocumentResourcePath } from '../document-path.ts';
import { settleFileResourceReleases } from '../inputs/file-resource-pool.ts';
import type { OpenDocument } from '../open-document.ts';
import { endOpenDocuments, getOpenDocuments } from '../open-documents.ts';
import { retireEditorTasks } from '../tasks/retire-editor-tasks.ts';
import { holdEditorRuntimeAdmission } from '../tasks/runtime-admission.ts';
import { reconcilePendingDocumentOperations } from './document-resource-operations.ts';
import type { DocumentSessionDrainReason } from '../editing/document-session-types.ts';
import { freezeClosingDocuments, stopDocumentInput } from './freeze-documents.ts';
import { documentOperationQueue } from './resource-operation-queue.ts';
import { showUnsavedDocument } from './unsaved-documents.ts';

const MAX_NAMED_FAILURES = 3;

/** Completes when the text of every document is stored, and fails when one could not be. */
export async function flushActiveDocumentSessions(
  reason: DocumentSessionDrainReason = 'app-close',
): Promise<void> {
  const saves = getOpenDocuments().map((document) => document.save(reason));
  const outcomes = await Promise.allSettled(saves);
  const errors = outcomes.flatMap((outcome) =>
    outcome.status === 'rejected' ? [outcome.reason as unknown] : [],
  );
  if (errors.length === 0) return;
  const details = errors.slice(0, MAX_NAMED_FAILURES).map((error) => describeError(error));
  const plural = errors.length === 1 ? '' : 's';
  throw new AggregateError(
    errors,
    `Unable to save ${errors.length} open document${plural}: ${details.join('; ')}`,
    { cause: errors[0] },
  );
}

/** Saves and closes everything, because the window shows other folders next. */
export async function closeAllDocumentWorkingCopies(
  reason: Extract<DocumentSessionDrainReason, 'workspace-switch' | 'app-close'>,
): Promise<void> {
  const admit = holdEditorRuntimeAdmission();
  try {
    await reconcilePendingDocumentOperations();
    const documents = getOpenDocuments();
    const storages = new Set(documents.map(({ storageIdentity }) => storageIdentity));
    const scopes = [...storages].map((storageIdentity) => ({ storageIdentity }));
    const coalesceKey = `close-all:${reason}`;
    await documentOperationQueue.run(scopes, () => close(documents, reason), { coalesceKey });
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
  const release = (): void => releases.splice(0).forEach((each) => each());
  stays.addEventListener('abort', release, { once: true });
  try {
    releases.push(await stopDocumentInput(getOpenDocuments()));
    if (stays.aborted) release();
    await flushActiveDocumentSessions('app-close');
  } catch (error) {
    release();
    showUnsavedDocument();
    throw error;
  }
}

/** Saves and closes the documents at or below the resource. When one cannot be saved, all stay open. */
export async function closeDocumentWorkingCopiesUnderResource(
  storageIdentity: DocumentStorageIdentity,
  resource: string,
): Promise<void> {
  const path = canonicalizeDocumentResourcePath(resource);
  /** Those that are open before any wait: what is opened later at the same place is not meant. */
  const documents = getOpenDocuments(storageIdentity, path);
  await reconcilePendingDocumentOperations(storageIdentity, path);
  const work = (): Promise<void> => {
    if (documents.some((document) => !isAtOrBelow(document.path, path))) {
      throw new Error('The document moved while waiting to close. Close it again at its new location.');
    }
    return close(documents, 'document-close', storageIdentity, path);
  };
  const scope = { storageIdentity, resource: path };
  await documentOperationQueue.run([scope], work, { coalesceKey: `close:${storageIdentity}:${path}` });
}

/** Without a storage, all that belongs to documents ends in the whole window. */
async function close(
  collected: readonly OpenDocument[],
  reason: DocumentSessionDrainReason,
  storageIdentity?: DocumentStorageIdentity,
  resource?: string,
): Promise<void> {
  const documents = getOpenDocuments().filter((document) => collected.includes(document));
  const release = await freezeClosingDocuments(documents, reason);
  try {
    await retireEditorTasks(storageIdentity, resource);
    endOpenDocuments(documents);
    await settleFileResourceReleases(storageIdentity, resource);
  } finally {
    release();
  }
}
