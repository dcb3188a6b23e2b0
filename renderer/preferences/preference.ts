import { useSyncExternalStore } from 'react';
import { createStateStore } from '#ui/core/state-store.ts';

/** Choices of the user, in the page's local storage. */
export interface Preference<Value> {
  readonly get: () => Value;
  /** Changes these fields only: another window may have changed others. */
  readonly set: (fields: Partial<Value>) => void;
  readonly subscribe: (listener: () => void) => () => void;
}

/**
 * `parse` must return a valid value for any text, also for null. All windows share the choices, unless each has its own:
 * then the next one begins with the latest.
 */
export function createPreference<Value>(
  name: string,
  parse: (text: string | null) => Value,
  { isShared = true }: { readonly isShared?: boolean } = {},
): Preference<Value> {
  const key = `marrovek.desktop.${name}`;
  const read = () => parse(localStorage.getItem(key));
  const { getState, subscribe, replace } = createStateStore(read());
  /** The storage is full, so the choices last only as long as the page. */
  let isUnsaved = false;
  addEventListener('storage', (event) => {
    if (isShared && (event.key === key || event.key === null)) replace(read());
  });
  return Object.freeze({
    get: getState,
    set(fields: Partial<Value>) {
      const next = { ...(isUnsaved || !isShared ? getState() : read()), ...fields };
      try {
        localStorage.setItem(key, JSON.stringify(next));
        isUnsaved = false;
      } catch (error) {
        isUnsaved = true;
        console.warn(`The preference "${name}" lasts only as long as this window:`, error);
      }
      replace(next);
    },
    subscribe,
  });
}

export function usePreference<Value>({ subscribe, get }: Preference<Value>): Value {
  return useSyncExternalStore(subscribe, get);
}
