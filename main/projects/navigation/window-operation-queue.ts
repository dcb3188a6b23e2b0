import { createKeyedQueue } from '#shared/keyed-queue.ts';

export interface WindowOperationQueue<Owner> {
  /** Runs `action` behind the owner's earlier operations. The check it is handed fails once the owner may no longer act. */
  run<T>(owner: Owner, action: (assertOpen: () => void) => T | Promise<T>): Promise<T>;
}

export function createWindowWorkspaceOperationQueue<Owner>(
  assertOwnerOpen: (owner: Owner) => void = () => {},
): WindowOperationQueue<Owner> {
  const queue = createKeyedQueue<Owner>();
  return Object.freeze({
    run<T>(owner: Owner, action: (assertOpen: () => void) => T | Promise<T>) {
      const assertOpen = () => assertOwnerOpen(owner);
      return queue.run(owner, () => {
        assertOpen();
        return action(assertOpen);
      });
    },
  });
}
