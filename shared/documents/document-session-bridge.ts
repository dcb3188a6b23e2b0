import type { DocumentFlushReason } from './document-session-channels.ts';
import type { Unsubscribe } from '../unsubscribe.ts';

interface DocumentFlushRequest {
  readonly requestId: string;
  readonly reason: DocumentFlushReason;
}

export interface DocumentSessionBridge {
  /** The main process waits until `save` has completed; when it fails, documents may be unsaved. */
  onDocumentSessionFlushRequested(save: (request: DocumentFlushRequest) => void | Promise<void>): Unsubscribe;
  /** The window stays open after all. */
  onDocumentSessionCloseCancelled(listener: (request: { readonly requestId: string }) => void): Unsubscribe;
}
