import type { DocumentSessionBridge } from '#shared/documents/document-session-bridge.ts';
import {
  flushActiveDocumentSessions,
  saveDocumentsBeforeWindowCloses,
} from '#ui/documents/moves/close-documents.ts';

/** Saves all documents whenever the main process asks for it. */
export function saveDocumentsOnRequest(desktop: DocumentSessionBridge): void {
  const closings = new Map<string, AbortController>();
  desktop.onDocumentSessionFlushRequested(async ({ requestId, reason }) => {
    if (reason === 'git-auto-commit') return flushActiveDocumentSessions(reason);
    // An editor of this page may be broken: it still has its text, and takes no order any more.
    if (reason === 'page-reload') return flushActiveDocumentSessions();
    const stays = new AbortController();
    closings.set(requestId, stays);
    await saveDocumentsBeforeWindowCloses(stays.signal);
  });
  desktop.onDocumentSessionCloseCancelled(({ requestId }) => {
    closings.get(requestId)?.abort();
    closings.delete(requestId);
  });
}
