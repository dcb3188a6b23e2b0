/** A state that React follows with `useSyncExternalStore`. */
export interface StateStore<State> {
  readonly getState: () => State;
  /**
   * Returns the function that ends the subscription.
   */
  readonly subscribe: (listener: () => void) => () => void;
  /** Changes these fields only. */
  readonly set: (fields: Partial<State>) => void;
}

export function createStateStore<State extends object>(initial: State): StateStore<State> {
  const listeners = new Set<() => void>();
  let state = initial;
  return Object.freeze({
    getState: () => state,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    set(fields: Partial<State>) {
      // If no field differs, no listener runs and the snapshot keeps its identity.
      const isSame = Object.entries(fields).every(([name, value]) =>
        Object.is(value, state[name as keyof State]),
      );
      if (isSame) return;
      // A new object instead of a mutation, because React compares snapshots by identity. It is in
      // place before the listeners run, as they read it through `getState`.
      state = { ...state, ...fields };
      for (const listener of listeners) listener();
    },
  });
}
