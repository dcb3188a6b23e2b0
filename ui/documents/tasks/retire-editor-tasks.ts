import { canonicalizeFolder } from '../document-path.ts';
import { isOwnerUnder, retireEditorHostLeases } from './editor-host-leases.ts';
import { editorTaskScheduler } from './editor-task-scheduler.ts';
import { settleAll } from './task-errors.ts';

/** Ends all work for a resource and what lies below it, for a whole storage, or without both for the whole window. */
export async function retireEditorTasks(storageIdentity?: string, resource?: string | null): Promise<void> {
  const folder = canonicalizeFolder(resource);
  const tasks = editorTaskScheduler
    .snapshot()
    .filter(({ owner }) => isOwnerUnder(owner, storageIdentity, folder));
  await settleAll(
    [
      retireEditorHostLeases(storageIdentity, folder),
      ...tasks.map(({ owner }) => editorTaskScheduler.retire(owner)),
    ],
    'Editor tasks are still exiting. Try closing again.',
  );
}
