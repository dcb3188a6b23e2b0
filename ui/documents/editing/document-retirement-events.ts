import type { DocumentStorageIdentity } from '../../core/document-persistence.ts';

/** The documents at or below the resource have been saved and closed. */
export interface DocumentRetirement {
  readonly storageIdentity: DocumentStorageIdentity;
  /** Canonical. */
  readonly resource: string;
}

const listeners = new Set<(retirement: DocumentRetirement) => void>();

/** @public for what is kept for a folder only while its documents are open */
export function subscribeDocumentRetirements(listener: (retirement: DocumentRetirement) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function publishDocumentRetirement(retirement: DocumentRetirement): void {
  for (const listener of listeners) listener(retirement);
}
