/*
 * Holds the entries of a drag that the system runs and lets React read them. The main process
 * reports drags by itself, and is asked when files enter the page while nothing is known about
 * them. Page events tell when the drag has left or ended, and every such end goes through one
 * reset. The window is listened to only while the store has subscribers.
 */
import { useState, useSyncExternalStore } from 'react';
import type {
  ResourceDrag,
  ResourceTransferBridge,
} from '#shared/desktop-bridge/resource-transfer-bridge.ts';

/**
 * The shape useSyncExternalStore expects: the snapshot stays the same object until listeners are
 * told of a change.
 */
interface ResourceDragStateStore {
  readonly getSnapshot: () => ResourceDrag | null;
  readonly subscribe: (listener: () => void) => () => void;
}

/** `dragleave` also comes when the pointer only enters another element, so wait before believing it. */
const LEAVE_MS = 80;

/**
 * Knows which entries are being dragged when the operating system runs the drag, also one from another window. The
 * browser shows the page only that there are files.
 */
export function createResourceDragStateStore(
  desktop: Pick<
    ResourceTransferBridge,
    'resourceDragSessionSupported' | 'previewResourceDrag' | 'onResourceDragState'
  >,
): ResourceDragStateStore {
  const listeners = new Set<() => void>();
  let state: ResourceDrag | null = null;
  /** Whether the main process has told what the current drag holds. */
  let knowledge: 'none' | 'asked' | 'known' = 'none';
  // Goes up at each reset, so an answer can be matched to the drag it was asked for.
  let generation = 0;
  let leaving: ReturnType<typeof setTimeout> | undefined;
  let stop = (): void => {};

  function setState(next: ResourceDrag | null): void {
    if (next === state) return;
    state = next;
    for (const listener of listeners) listener();
  }
  function reset(): void {
    clearTimeout(leaving);
    generation += 1;
    knowledge = 'none';
    setState(null);
  }

  async function ask(): Promise<void> {
    const asked = generation;
    // Set before waiting, so that further dragenter events do not ask again.
    knowledge = 'asked';
    const drag = await desktop.previewResourceDrag().catch(() => undefined);
    // The drag ended or another was reported meanwhile; a late answer would bring back old
    // entries.
    if (asked !== generation) return;
    // Undefined stands for a failed request, after which the next dragenter may ask again. Null is
    // an answer and is kept as known.
    knowledge = drag === undefined ? 'none' : 'known';
    if (drag !== undefined) setState(drag);
  }

  function listen(): () => void {
    const ended = new AbortController();
    // Capturing at the window sees the events even if an element stops them on their way, and the
    // one signal removes all these listeners together.
    const options = { capture: true, signal: ended.signal };
    const unsubscribe = desktop.onResourceDragState(({ id, entries }) => {
      if (entries === null && id !== state?.id) return; // the end of an earlier drag
      // Also before a new drag is taken in: this cancels a pending leave and outdates a request
      // still under way.
      reset();
      if (entries === null) return;
      knowledge = 'known';
      setState({ id, entries });
    });
    addEventListener(
      'dragenter',
      ({ dataTransfer }) => {
        clearTimeout(leaving);
        if (knowledge === 'none' && dataTransfer?.types.includes('Files')) void ask();
      },
      options,
    );
    addEventListener('dragover', () => clearTimeout(leaving), options);
    addEventListener(
      'dragleave',
      ({ relatedTarget }) => {
        // A dragenter or dragover within the 80 ms clears the timer, and the entries stay.
        if (relatedTarget === null) leaving = setTimeout(reset, LEAVE_MS);
      },
      options,
    );
    addEventListener('drop', reset, options);
    addEventListener('dragend', reset, options);
    return () => {
      ended.abort();
      unsubscribe();
      reset();
    };
  }

  return Object.freeze({
    getSnapshot: () => state,
    subscribe(listener: () => void) {
      if (listeners.size === 0 && desktop.resourceDragSessionSupported) stop = listen();
      listeners.add(listener);
      return () => {
        // Deleting succeeds only once, so calling the same unsubscribe twice cannot stop the
        // listening a second time.
        if (listeners.delete(listener) && listeners.size === 0) stop();
      };
    },
  });
}

export function useResourceDragPreview(desktop: ResourceTransferBridge): ResourceDrag | null {
  // The initializer runs for the first render only; a bridge passed later does not replace the
  // store.
  const [store] = useState(() => createResourceDragStateStore(desktop));
  return useSyncExternalStore(store.subscribe, store.getSnapshot);
}
