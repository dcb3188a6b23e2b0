/*
 * Keeps the last known state of moves and deletes, so that a caller can list them or find one in a
 * thrown error. A record begins as preparing, and each later note puts a new frozen one in its
 * place under the same id. Both ways end in one function, which also drops old finished records.
 */
import { describeError } from '#shared/describe-error.ts';
import type { DocumentStorageIdentity } from '../../core/document-persistence.ts';

/**
 *     preparing ──> committing ──> reconciling ──> completed
 *         │             ├──> indeterminate ──> (storage is asked again)
 *         └─────────────┴──> failed
 */
type DocumentResourceOperationStatus =
  | 'preparing'
  | 'committing'
  | 'reconciling'
  | 'completed'
  | 'failed'
  | 'indeterminate';

/** What has become of a move or a delete. A rename is a move. */
export interface DocumentResourceOperationResult {
  readonly id: string;
  readonly kind: 'move' | 'delete';
  readonly storageIdentity: DocumentStorageIdentity;
  readonly from: string;
  readonly to: string | null;
  readonly status: DocumentResourceOperationStatus;
  readonly error: string | null;
}

export class DocumentResourceOperationError extends Error {
  readonly result: DocumentResourceOperationResult;

  constructor(result: DocumentResourceOperationResult, cause: unknown) {
    super(result.error ?? 'Document operation failed.', { cause });
    this.result = result;
  }
}

const MAX_RESULTS = 128;

/** By their ids, in the order in which they began. */
const results = new Map<string, DocumentResourceOperationResult>();
let lastId = 0;

export function getDocumentResourceOperations(): readonly DocumentResourceOperationResult[] {
  return [...results.values()];
}

type Operation = Pick<DocumentResourceOperationResult, 'storageIdentity' | 'from' | 'to'>;

export function beginResourceOperation({
  storageIdentity,
  from,
  to,
}: Operation): DocumentResourceOperationResult {
  lastId += 1;
  const id = `document-operation:${lastId}`;
  const kind = to === null ? 'delete' : 'move';
  return publish({ id, kind, storageIdentity, from, to, status: 'preparing', error: null });
}

/**
 * The id must come from a begun operation that is still kept, since kind and paths are taken over
 * from its record. A note without a failure clears an earlier error.
 */
export function noteResourceOperation(
  { id }: Pick<DocumentResourceOperationResult, 'id'>,
  status: DocumentResourceOperationStatus,
  failure: unknown = null,
): DocumentResourceOperationResult {
  const error = failure === null ? null : describeError(failure);
  return publish({ ...results.get(id)!, status, error });
}

function publish(result: DocumentResourceOperationResult): DocumentResourceOperationResult {
  // Setting a known id again keeps its place in the map, so the order stays that of beginning.
  results.set(result.id, Object.freeze(result));
  // Over the limit, the oldest finished records go first. With 129 records, the first
  // indeterminate and the second completed, the second is dropped. Unfinished ones stay even if
  // the map then exceeds its limit.
  for (const { id, status } of results.values()) {
    if (results.size <= MAX_RESULTS) break;
    if (status === 'completed' || status === 'failed') results.delete(id);
  }
  return result;
}
