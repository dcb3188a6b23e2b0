export interface KeyedQueue<Key> {
  /** Runs `operation` behind all earlier ones of the same key, however they ended. */
  run<Result>(key: Key, operation: () => Result | Promise<Result>): Promise<Result>;
  /** Those whose operations have not all ended. */
  busyKeys(): readonly Key[];
}

/** One operation at a time for each key; those of different keys run side by side. */
export function createKeyedQueue<Key>(): KeyedQueue<Key> {
  const lastByKey = new Map<Key, Promise<void>>();

  async function run<Result>(key: Key, operation: () => Result | Promise<Result>): Promise<Result> {
    const earlier = lastByKey.get(key);
    const { promise: ended, resolve: end } = Promise.withResolvers<void>();
    lastByKey.set(key, ended); // first: the operation may ask for another one
    try {
      if (earlier) await earlier;
      return await operation();
    } finally {
      if (lastByKey.get(key) === ended) lastByKey.delete(key);
      end();
    }
  }

  return Object.freeze({ run, busyKeys: () => [...lastByKey.keys()] });
}
