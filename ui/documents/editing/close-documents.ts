import type { DocumentStorageIdentity } from '../../core/document-persistence.ts';
import { retireAllDocumentInputs, retireDocumentInputs } from '../inputs/document-input-runtime.ts';
import { settleFileResourceReleases } from '../inputs/file-resource-pool.ts';
import { retireEditorTasks } from '../tasks/retire-editor-tasks.ts';
import { holdEditorRuntimeAdmission } from '../tasks/runtime-admission.ts';
import { flushActiveDocumentSessions } from './active-document-sessions.ts';
import {
  createDocumentIdentity,
  getDocumentIdentityKey,
  isDocumentUnder,
  type DocumentIdentity,
} from './document-identity.ts';
import { reconcilePendingDocumentOperations } from './document-resource-operations.ts';
import { publishDocumentRetirement } from './document-retirement-events.ts';
import type { DocumentSessionDrainReason } from './document-session-types.ts';
import {
  findDocumentWorkingCopy,
  getAllDocumentWorkingCopies,
  getDocumentWorkingCopiesUnderResource,
  releaseDocumentWorkingCopies,
  type WorkingCopyBinding,
} from './document-working-copies.ts';
import { freezeClosingDocuments, stopDocumentInput } from './freeze-documents.ts';
import { documentOperationQueue } from './resource-operation-queue.ts';
import { showUnsavedDocument } from './unsaved-documents.ts';

/** Saves and closes everything, because the window shows other folders next. */
export async function closeAllDocumentWorkingCopies(
  reason: Extract<DocumentSessionDrainReason, 'workspace-switch' | 'app-close'>,
): Promise<void> {
  const admit = holdEditorRuntimeAdmission();
  try {
    await reconcilePendingDocumentOperations();
    const documents = getAllDocumentWorkingCopies();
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
  const release = (): void => releases.splice(0).forEach((each) => each());
  stays.addEventListener('abort', release, { once: true });
  try {
    releases.push(await stopDocumentInput(getAllDocumentWorkingCopies()));
    if (stays.aborted) release();
    await flushActiveDocumentSessions('app-close');
  } catch (error) {
    release();
    showUnsavedDocument();
    throw error;
  }
}

/**
 * Saves and closes one document. When it cannot be saved, it stays open, and this fails.
 *
 * @public for hosts that close single documents
 */
export async function closeDocumentWorkingCopy(identity: DocumentIdentity): Promise<void> {
  const open = findDocumentWorkingCopy(identity);
  await closeDocuments(identity, open ? [open] : [], `close:${getDocumentIdentityKey(identity)}`);
}

/** The same for all documents at or below the resource. When one cannot be saved, all stay open. */
export async function closeDocumentWorkingCopiesUnderResource(
  storageIdentity: DocumentStorageIdentity,
  resource: string,
): Promise<void> {
  const identity = createDocumentIdentity({ storageIdentity }, resource);
  const { resourcePath } = identity;
  const documents = getDocumentWorkingCopiesUnderResource(storageIdentity, resourcePath);
  await closeDocuments(identity, documents, `close:${storageIdentity}:${resourcePath}`);
  publishDocumentRetirement({ storageIdentity, resource: resourcePath });
}

/** The documents are those that were open before any wait: what is opened later at the same place is not meant. */
async function closeDocuments(
  { storageIdentity, resourcePath }: DocumentIdentity,
  documents: readonly WorkingCopyBinding[],
  coalesceKey: string,
): Promise<void> {
  await reconcilePendingDocumentOperations(storageIdentity, resourcePath);
  const close = (): Promise<void> => {
    if (documents.some(({ identity }) => !isDocumentUnder(identity.resourcePath, resourcePath))) {
      throw new Error('The document moved while waiting to close. Close it again at its new location.');
    }
    return closeWorkingCopies(documents, 'document-close', async () => {
      await retireEditorTasks(storageIdentity, resourcePath);
      retireDocumentInputs(storageIdentity, resourcePath);
      await settleFileResourceReleases(storageIdentity, resourcePath);
    });
  };
  const scope = { storageIdentity, resource: resourcePath };
  await documentOperationQueue.run([scope], close, { coalesceKey });
}

async function closeWorkingCopies(
  collected: readonly WorkingCopyBinding[],
  reason: DocumentSessionDrainReason,
  retireRest: () => Promise<void>,
): Promise<void> {
  const documents = getAllDocumentWorkingCopies().filter((document) => collected.includes(document));
  const release = await freezeClosingDocuments(documents, reason);
  try {
    await retireRest();
    releaseDocumentWorkingCopies(documents);
  } finally {
    release();
  }
}
