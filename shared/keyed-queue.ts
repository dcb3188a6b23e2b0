export interface KeyedQueue<Key> {
  /** Runs `operation` behind all earlier ones of the same key, however they ended. */
  run<Result>(key: Key, operation: () => Result | Promise<Result>): Promise<Result>;
}

/** One operation at a time for each key; those of different keys run side by side. */
export function createKeyedQueue<Key>(): KeyedQueue<Key> {
  const lastByKey = new Map<Key, Promise<unknown>>();

  async function run<Result>(key: Key, operation: () => Result | Promise<Result>): Promise<Result> {
    const result = lastByKey.get(key)?.then(operation) ?? Promise.try(operation);
    const settled = result.catch(() => {});
    lastByKey.set(key, settled);
    try {
      return await result;
    } finally {
      if (lastByKey.get(key) === settled) lastByKey.delete(key);
    }
  }

  return Object.freeze({ run });
}
