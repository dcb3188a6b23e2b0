import type { DocumentStorageIdentity } from '#ui/core/document-persistence.ts';
import type { WorkbenchWorkspaceContext, WorkbenchWorkspaceId } from '#ui/core/workbench-workspace.ts';
import {
  closeAllDocumentWorkingCopies,
  closeDocumentWorkingCopiesUnderResource,
} from '#ui/documents/moves/close-documents.ts';

/** Documents are saved and closed before their folder leaves the window. When that fails, the folder stays. */
export function closeDocumentsOfLeavingFolders(context: WorkbenchWorkspaceContext): void {
  context.onWillChangeWorkspaceFolders(({ workspaceId, removed, join }) => {
    if (removed.length === 0) return;
    if (removed.length === context.getWorkspace().folders.length) {
      join(closeAllDocumentWorkingCopies('workspace-switch'));
      return;
    }
    const storageIdentity = getWorkbenchStorageIdentity(workspaceId);
    for (const { uri } of removed) join(closeDocumentWorkingCopiesUnderResource(storageIdentity, uri));
  });
}

/** Does not depend on the folders, so that open documents survive when one is added or removed. */
export function getWorkbenchStorageIdentity(workspaceId: WorkbenchWorkspaceId): DocumentStorageIdentity {
  return `workbench:${workspaceId}`;
}
