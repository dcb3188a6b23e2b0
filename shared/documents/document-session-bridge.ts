import { message, subscription, type MembersOf } from '../bridge-member.ts';
import type { Unsubscribe } from '../unsubscribe.ts';

/** Why the main process asks a page to save its open documents. */
export type DocumentFlushReason = 'app-close' | 'page-reload' | 'git-auto-commit';

interface DocumentFlushRequest {
  readonly requestId: string;
  readonly reason: DocumentFlushReason;
}

interface DocumentFlushAnswer {
  readonly requestId: string;
  readonly ok: boolean;
  readonly error?: string;
}

export const documentSessionBridge = {
  /** The window stays open after all. */
  onDocumentSessionCloseCancelled: subscription<{ readonly requestId: string }>(
    'document-session:close-cancelled',
  ),
};

/** The events and messages behind `onDocumentSessionFlushRequested`. */
export const documentFlushBridge = {
  onRequested: subscription<DocumentFlushRequest>('document-session:flush-requested'),
  answer: message<DocumentFlushAnswer>('document-session:flush-result'),
};

export interface DocumentSessionBridge extends MembersOf<typeof documentSessionBridge> {
  /** The main process waits until `save` has completed; when it fails, documents may be unsaved. */
  onDocumentSessionFlushRequested(save: (request: DocumentFlushRequest) => void | Promise<void>): Unsubscribe;
}
