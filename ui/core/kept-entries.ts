interface KeptEntries<Value> {
  /** Unchecked: an earlier version may have written it. */
  get(name: string): Value | undefined;
  /** Undefined forgets it. */
  keep(name: string, value: Value | undefined): void;
}

/** What the next start should know, in the page's storage: as many entries as given, of those that were kept last. */
export function createKeptEntries<Value>(key: string, most: number): KeptEntries<Value> {
  function read(): Partial<Record<string, Value>> {
    try {
      return (JSON.parse(localStorage.getItem(key) ?? '{}') as Record<string, Value> | null) ?? {};
    } catch {
      return {};
    }
  }

  return Object.freeze({
    get: (name: string) => read()[name],
    keep(name: string, value: Value | undefined) {
      const { [name]: _, ...others } = read();
      const newest = [...Object.entries(others), [name, value] as const].slice(-most);
      try {
        localStorage.setItem(key, JSON.stringify(Object.fromEntries(newest)));
      } catch {
        // There is no room: whoever works must not notice.
      }
    },
  });
}
