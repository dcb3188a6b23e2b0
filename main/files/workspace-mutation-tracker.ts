import path from 'node:path';

/**
 * The application's own changes of each folder, for readers that act without the user, such as the automatic commit:
 * they begin when no change is under way, and go on only while the folder's epoch stays the same.
 */
export interface WorkspaceMutationTracker {
  run<Result>(rootPath: string, mutation: () => Promise<Result>): Promise<Result>;
  /** Somebody else has changed the folder. The answer is its new epoch. */
  noteActivity(rootPath: string): number;
  whenIdle(rootPath: string, signal?: AbortSignal): Promise<void>;
  /** In no folder a change is under way. */
  whenAllIdle(): Promise<void>;
  capture(rootPath: string): { readonly epoch: number; readonly idle: boolean };
  isCurrentAndIdle(rootPath: string, epoch: number): boolean;
  /** Forgets a folder in which no change is under way. */
  release(rootPath: string): void;
}

interface RootState {
  epoch: number;
  pending: number;
  /** Present while somebody waits. */
  idle: PromiseWithResolvers<void> | null;
}

export function createWorkspaceMutationTracker(): WorkspaceMutationTracker {
  const roots = new Map<string, RootState>();

  function stateOf(rootPath: string): RootState {
    const key = path.resolve(rootPath);
    const state = roots.get(key) ?? { epoch: 0, pending: 0, idle: null };
    roots.set(key, state);
    return state;
  }

  async function run<Result>(rootPath: string, mutation: () => Promise<Result>): Promise<Result> {
    const state = stateOf(rootPath);
    state.pending += 1;
    try {
      return await mutation();
    } finally {
      state.epoch += 1; // a change that failed may have got halfway
      state.pending -= 1;
      if (state.pending === 0) {
        state.idle?.resolve();
        state.idle = null;
      }
    }
  }

  async function whenIdle(rootPath: string, signal?: AbortSignal): Promise<void> {
    const state = stateOf(rootPath);
    if (state.pending === 0) return;
    const cancelled = Promise.withResolvers<never>();
    const cancel = () => cancelled.reject(createCancellation());
    if (signal?.aborted) cancel();
    signal?.addEventListener('abort', cancel);
    state.idle ??= Promise.withResolvers();
    await Promise.race([state.idle.promise, cancelled.promise]).finally(() =>
      signal?.removeEventListener('abort', cancel),
    );
  }

  function capture(rootPath: string) {
    const { epoch, pending } = stateOf(rootPath);
    return Object.freeze({ epoch, idle: pending === 0 });
  }

  return Object.freeze({
    run,
    noteActivity: (rootPath: string) => (stateOf(rootPath).epoch += 1),
    whenIdle,
    async whenAllIdle() {
      await Promise.all([...roots.keys()].map((rootPath) => whenIdle(rootPath)));
    },
    capture,
    isCurrentAndIdle(rootPath: string, epoch: number) {
      const now = capture(rootPath);
      return now.idle && now.epoch === epoch;
    },
    release(rootPath: string) {
      if (stateOf(rootPath).pending === 0) roots.delete(path.resolve(rootPath));
    },
  });
}

function createCancellation(): Error {
  const error = new Error('Workspace durability wait was cancelled.');
  return Object.assign(error, { name: 'AbortError', code: 'ABORT_ERR' });
}
