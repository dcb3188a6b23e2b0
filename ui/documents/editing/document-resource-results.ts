import type { DocumentStorageIdentity } from '../../core/document-persistence.ts';

type DocumentResourceOperationStatus =
  | 'preparing' // the documents are being saved
  | 'committing' // storage has been asked
  | 'reconciling' // storage has done it, and the documents follow
  | 'completed'
  | 'failed' // nothing has changed
  | 'indeterminate'; // nobody knows yet whether anything has changed

/** A rename is a move as well. */
export interface DocumentResourceOperation {
  readonly kind: 'move' | 'delete';
  readonly storageIdentity: DocumentStorageIdentity;
  /** Both are canonical. */
  readonly from: string;
  /** Null for a delete. */
  readonly to: string | null;
}

export interface DocumentResourceOperationResult extends DocumentResourceOperation {
  readonly id: string;
  readonly status: DocumentResourceOperationStatus;
  readonly error: string | null;
}

export class DocumentResourceOperationError extends Error {
  readonly result: DocumentResourceOperationResult;

  constructor(result: DocumentResourceOperationResult, options?: ErrorOptions) {
    super(result.error ?? 'Document operation failed.', options);
    this.name = 'DocumentResourceOperationError';
    this.result = result;
  }
}

const MAX_RESULTS = 128;
const results = new Map<string, DocumentResourceOperationResult>();
let lastNumber = 0;

/**
 * The latest ones of the window, the oldest first.
 *
 * @public for lists of what happens to files
 */
export function getDocumentResourceOperations(): readonly DocumentResourceOperationResult[] {
  return [...results.values()];
}

export function createDocumentResourceOperation(
  operation: DocumentResourceOperation,
): DocumentResourceOperationResult {
  lastNumber += 1;
  const id = `document-operation:${lastNumber}`;
  return publishDocumentResourceOperation({ ...operation, id, status: 'preparing', error: null });
}

/** Takes the place of what was known of the operation. */
export function publishDocumentResourceOperation(
  result: DocumentResourceOperationResult,
): DocumentResourceOperationResult {
  results.set(result.id, Object.freeze(result));
  for (const { id, status } of results.values()) {
    if (results.size <= MAX_RESULTS) break;
    if (status === 'completed' || status === 'failed') results.delete(id);
  }
  return result;
}
