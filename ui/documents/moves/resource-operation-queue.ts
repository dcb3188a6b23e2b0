import { isAtOrBelow } from '#shared/files/relative-paths.ts';
import type { DocumentStorageIdentity } from '../../core/document-persistence.ts';
import { canonicalizeFolder } from '../document-path.ts';

/** What an operation keeps for itself: a resource with all below it, or without one the whole storage. */
export interface DocumentOperationScope {
  readonly storageIdentity: DocumentStorageIdentity;
  readonly resource?: string | null;
}

interface OperationOptions {
  /** A call with the key of an operation that has not ended gets that operation's result. */
  readonly coalesceKey?: string;
  /** It may run although its scopes are held under this key. */
  readonly heldKey?: string;
  /** Documents can be opened and edited meanwhile: a copy may take minutes. */
  readonly leavesDocuments?: boolean;
}

interface Operation extends OperationOptions {
  readonly scopes: readonly DocumentOperationScope[];
  start(): void;
  refuse(error: Error): void;
}

const MAX_WAITING_OPERATIONS = 256;

/**
 * Moves, deletes, copies and closes. One starts when all its scopes are free at once, so that none ever waits with a
 * part of them; those that overlap run in the order in which they came.
 */
export class ResourceOperationQueue {
  readonly #running = new Set<Operation>();
  #waiting: readonly Operation[] = [];
  readonly #results = new Map<string, Promise<unknown>>();
  readonly #holds = new Map<string, readonly DocumentOperationScope[]>();

  /** Keeps the scopes of an operation whose outcome is not known from all others but those with its key. */
  hold(scopes: readonly DocumentOperationScope[], key: string): () => void {
    const held = scopes.map(canonicalize);
    this.#holds.set(key, held);
    return () => {
      if (this.#holds.get(key) === held) this.#holds.delete(key);
    };
  }

  /** Whether a document there is being moved or closed, or about to be. */
  isBlocked(storageIdentity: DocumentStorageIdentity, resource: string): boolean {
    const scopes = [canonicalize({ storageIdentity, resource })];
    return (
      [...this.#running, ...this.#waiting].some(
        (operation) => !operation.leavesDocuments && overlap(operation.scopes, scopes),
      ) || this.#isHeld(scopes)
    );
  }

  run<Result>(
    scopes: readonly DocumentOperationScope[],
    work: () => Promise<Result>,
    options: OperationOptions = {},
  ): Promise<Result> {
    const { coalesceKey } = options;
    const known = coalesceKey === undefined ? undefined : this.#results.get(coalesceKey);
    if (known) return known as Promise<Result>;
    const result = this.#admit(scopes, work, options);
    if (coalesceKey !== undefined) {
      this.#results.set(coalesceKey, result);
      const forget = () => void this.#results.delete(coalesceKey);
      result.then(forget, forget);
    }
    return result;
  }

  async #admit<Result>(
    scopes: readonly DocumentOperationScope[],
    work: () => Promise<Result>,
    options: OperationOptions,
  ): Promise<Result> {
    if (this.#waiting.length === MAX_WAITING_OPERATIONS) {
      throw new Error('Too many pending document operations.');
    }
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const operation = { ...options, scopes: scopes.map(canonicalize), start: resolve, refuse: reject };
    this.#waiting = [...this.#waiting, operation];
    this.#startFree();
    await promise;
    try {
      return await work();
    } finally {
      this.#running.delete(operation);
      this.#startFree();
    }
  }

  #startFree(): void {
    const waiting: Operation[] = [];
    for (const operation of this.#waiting) {
      if (this.#isHeld(operation.scopes, operation.heldKey)) {
        operation.refuse(new Error('A previous operation on this resource must be reconciled first.'));
      } else if ([...this.#running, ...waiting].some(({ scopes }) => overlap(scopes, operation.scopes))) {
        waiting.push(operation);
      } else {
        this.#running.add(operation);
        operation.start();
      }
    }
    this.#waiting = waiting;
  }

  #isHeld(scopes: readonly DocumentOperationScope[], ownKey?: string): boolean {
    return [...this.#holds].some(([key, held]) => key !== ownKey && overlap(held, scopes));
  }
}

/** The one of the window. */
export const documentOperationQueue = new ResourceOperationQueue();

function canonicalize({ storageIdentity, resource }: DocumentOperationScope): DocumentOperationScope {
  return { storageIdentity, resource: canonicalizeFolder(resource) };
}

/** Whether one of some lies in one of the others, or around it. */
export function overlap(
  some: readonly DocumentOperationScope[],
  others: readonly DocumentOperationScope[],
): boolean {
  return some.some(({ storageIdentity, resource }) => {
    const path = resource ?? '';
    return others.some(({ storageIdentity: otherStorage, resource: other }) => {
      const isNested = isAtOrBelow(path, other ?? '') || isAtOrBelow(other ?? '', path);
      return storageIdentity === otherStorage && isNested;
    });
  });
}
