import { canonicalizeDocumentResourcePath } from '../editing/document-identity.ts';
import { isOwnerUnder, retireEditorHostLeases } from './editor-host-leases.ts';
import { editorTaskScheduler } from './editor-task-scheduler.ts';
import { settleAll } from './task-errors.ts';

/** Ends all work for a resource and what lies below it, for a whole storage, or without both for the whole window. */
export async function retireEditorTasks(storageIdentity?: string, resource?: string | null): Promise<void> {
  const path = storageIdentity !== undefined && resource ? canonicalizeDocumentResourcePath(resource) : null;
  const tasks = editorTaskScheduler
    .snapshot()
    .filter(({ owner }) => isOwnerUnder(owner, storageIdentity, path));
  await settleAll(
    [
      retireEditorHostLeases(storageIdentity, path),
      ...tasks.map(({ owner }) => editorTaskScheduler.retire(owner)),
    ],
    'Editor tasks are still exiting. Try closing again.',
  );
}
