import type { Off, Source } from './port.ts';

export interface EventSource<Events> extends Source<Events> {
  emit<Name extends keyof Events>(name: Name, event: Events[Name]): void;
}

/** Calls listeners in the order of their registration; one that fails does not keep the others from hearing. */
export function createEventSource<Events>(): EventSource<Events> {
  const listeners = new Map<keyof Events, ((event: never) => void)[]>();

  function on<Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void): Off {
    // Whoever keeps the way to stop no longer keeps the listener, which may lie in another world of the page.
    let heard: typeof listener | null = listener;
    const entry = (event: Events[Name]) => heard?.(event);
    // A new list each time: an emit that is under way goes on with the one it began with.
    listeners.set(name, [...(listeners.get(name) ?? []), entry]);
    return () => {
      heard = null;
      const left = (listeners.get(name) ?? []).filter((other) => other !== entry);
      listeners.set(name, left);
    };
  }

  function emit<Name extends keyof Events>(name: Name, event: Events[Name]): void {
    for (const listener of listeners.get(name) ?? []) {
      try {
        (listener as (event: Events[Name]) => void)(event);
      } catch (error) {
        console.error(`A listener of "${String(name)}" failed:`, error);
      }
    }
  }

  return Object.freeze({ on, emit });
}

/** An event that its listeners may refuse, and the answer after all of them were called. */
export function createRefusable<Details extends object>(details: Details) {
  let refused = false;
  return {
    event: Object.freeze({ ...details, refuse: () => void (refused = true) }),
    isRefused: () => refused,
  };
}
