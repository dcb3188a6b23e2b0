import { createGitCancellation } from '#local-api/git/git-failure.ts';

/**
 * Changes of a repository wait for each other, by keys that name what they change. A read waits until nobody changes
 * what it looks at, and keeps nobody waiting itself.
 */
export interface GitOperationCoordinator {
  run<Result>(key: string, operation: () => Result | Promise<Result>): Promise<Result>;
  /** Holds all keys at once, or none: two such operations cannot wait for each other. */
  runAll<Result>(keys: readonly string[], operation: () => Result | Promise<Result>): Promise<Result>;
  /**
   * For what can wait for a better moment: null when somebody holds one of the keys or waits for it. The signal tells that
   * somebody else wants one meanwhile.
   */
  tryRunAll<Result>(
    keys: readonly string[],
    operation: (wanted: AbortSignal) => Result | Promise<Result>,
  ): Promise<Result> | null;
  /** Completes when all operations that were there at the call have ended. */
  whenIdle(key: string, options?: { readonly signal?: AbortSignal }): Promise<void>;
  /** Likewise for every key. */
  whenAllIdle(): Promise<void>;
}

/** What belongs to one checkout: its files and its index. */
export function worktreeLockKey(gitDir: string): string {
  return `worktree:${gitDir}`;
}

/** What all worktrees of a repository share: branches, remotes and the stash. */
export function repositoryLockKey(commonDir: string): string {
  return `repository:${commonDir}`;
}

export function createGitOperationCoordinator(): GitOperationCoordinator {
  /** The end of the latest operation that holds a key or waits for it. */
  const tails = new Map<string, Promise<void>>();
  /** Asks whoever has last taken a key while it was free to make room. */
  const guests = new Map<string, AbortController>();

  async function runAll<Result>(
    keys: readonly string[],
    operation: () => Result | Promise<Result>,
  ): Promise<Result> {
    for (const key of keys) guests.get(key)?.abort();
    const earlier = keys.flatMap((key) => tails.get(key) ?? []);
    const { promise: ended, resolve: end } = Promise.withResolvers<void>();
    for (const key of keys) tails.set(key, ended); // all in one step, so nobody ever holds only some
    try {
      await Promise.all(earlier);
      return await operation();
    } finally {
      for (const key of keys) if (tails.get(key) === ended) tails.delete(key);
      end();
    }
  }

  async function whenIdle(key: string, { signal }: { readonly signal?: AbortSignal } = {}): Promise<void> {
    const tail = tails.get(key);
    if (!tail) return;
    if (!signal) return tail;
    const { promise: cancelled, resolve: cancel } = Promise.withResolvers<void>();
    const stopWaiting = () => cancel();
    signal.addEventListener('abort', stopWaiting);
    if (!signal.aborted) await Promise.race([tail, cancelled]);
    signal.removeEventListener('abort', stopWaiting);
    if (signal.aborted) throw createGitCancellation('Git status wait was cancelled.');
  }

  return Object.freeze({
    run: <Result>(key: string, operation: () => Result | Promise<Result>) => runAll([key], operation),
    runAll,
    tryRunAll<Result>(keys: readonly string[], operation: (wanted: AbortSignal) => Result | Promise<Result>) {
      if (keys.some((key) => tails.has(key))) return null;
      const guest = new AbortController();
      const result = runAll(keys, () => operation(guest.signal));
      for (const key of keys) guests.set(key, guest);
      return result;
    },
    whenIdle,
    async whenAllIdle() {
      for (const guest of guests.values()) guest.abort();
      await Promise.all(tails.values());
    },
  });
}
