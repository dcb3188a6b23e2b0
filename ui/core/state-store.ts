/** A state as others see it. Components follow it with `useStoreState`. */
export interface StateSource<State> {
  readonly getState: () => State;
  readonly subscribe: (listener: () => void) => () => void;
}

/** Holds a state that the page shows. It is never changed, only replaced; an equal one tells nobody. */
export interface StateStore<State> extends StateSource<State> {
  /** Changes these fields only. */
  readonly set: (fields: Partial<State>) => void;
  readonly replace: (state: State) => void;
}

/** `follow` runs whenever somebody begins to look, and what it returns when nobody does any more. */
export function createStateStore<State>(
  initial: State,
  follow?: () => void | (() => void),
): StateStore<State> {
  const listeners = new Set<() => void>();
  let state = initial;
  let stopFollowing: void | (() => void);

  function replace(next: State): void {
    if (Object.is(next, state)) return;
    state = next;
    for (const listener of listeners) listener();
  }

  return Object.freeze({
    getState: () => state,
    subscribe(listener: () => void) {
      listeners.add(listener);
      if (listeners.size === 1) stopFollowing = follow?.();
      return () => {
        if (listeners.delete(listener) && listeners.size === 0) stopFollowing?.();
      };
    },
    replace,
    set(fields: Partial<State>) {
      const isSame = Object.entries(fields).every(([name, value]) =>
        Object.is(value, state[name as keyof State]),
      );
      if (!isSame) replace({ ...state, ...fields });
    },
  });
}
