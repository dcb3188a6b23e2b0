import type { DocumentSessionBridge } from '#shared/documents/document-session-bridge.ts';
import { flushActiveDocumentSessions } from '#ui/documents/editing/active-document-sessions.ts';
import { saveDocumentsBeforeWindowCloses } from '#ui/documents/editing/close-documents.ts';

/** Saves all documents whenever the main process asks for it: before a window closes, and before a commit. */
export function saveDocumentsOnRequest(desktop: DocumentSessionBridge): void {
  const closings = new Map<string, AbortController>();
  desktop.onDocumentSessionFlushRequested(async ({ requestId, reason }) => {
    if (reason === 'git-auto-commit') {
      await flushActiveDocumentSessions(reason);
      return;
    }
    const stays = new AbortController();
    closings.set(requestId, stays);
    await saveDocumentsBeforeWindowCloses(stays.signal);
  });
  desktop.onDocumentSessionCloseCancelled(({ requestId }) => {
    closings.get(requestId)?.abort();
    closings.delete(requestId);
  });
}
