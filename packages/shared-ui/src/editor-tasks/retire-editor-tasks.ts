import { canonicalizeDocumentResourcePath, isDocumentUnder } from '../documents/document-identity.ts';
import { retireEditorHostLeases } from './editor-host-leases.ts';
import { editorTaskScheduler, type EditorTaskOwner } from './editor-task-scheduler.ts';
import { settleAll } from './task-errors.ts';

/** Ends all work for a resource and what lies below it, for a whole storage, or without both for the whole window. */
export async function retireEditorTasks(storageIdentity?: string, resource?: string | null): Promise<void> {
  const path = storageIdentity !== undefined && resource ? canonicalizeDocumentResourcePath(resource) : null;
  const matches = ({ scope, instance }: EditorTaskOwner): boolean =>
    storageIdentity === undefined || (scope === storageIdentity && isDocumentUnder(instance, path));
  await settleAll(
    [retireEditorHostLeases(matches), editorTaskScheduler.retire(matches)],
    'Editor tasks are still exiting. Try closing again.',
  );
}
