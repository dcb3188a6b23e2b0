export const DOCUMENT_SESSION_FLUSH_REQUEST_CHANNEL = 'document-session:flush-requested';
export const DOCUMENT_SESSION_FLUSH_RESULT_CHANNEL = 'document-session:flush-result';
export const DOCUMENT_SESSION_CLOSE_CANCELLED_CHANNEL = 'document-session:close-cancelled';

/** Why the main process asks a page to save its open documents. */
export type DocumentFlushReason = 'app-close' | 'git-auto-commit';
