import { useSyncExternalStore } from 'react';
import type { ResourceDrag, ResourceTransferBridge } from '#shared/files/resource-transfer-bridge.ts';

interface ResourceDragStateStore {
  readonly getSnapshot: () => ResourceDrag | null;
  readonly subscribe: (listener: () => void) => () => void;
}

type ResourceDragBridge = Pick<
  ResourceTransferBridge,
  'resourceDragSessionSupported' | 'previewResourceDrag' | 'onResourceDragState'
>;

/** `dragleave` also comes when the pointer only enters another element, so wait before believing it. */
const LEAVE_MS = 80;

/**
 * Knows which entries are being dragged when the operating system runs the drag, also one from another window. The
 * browser shows the page only that there are files.
 */
export function createResourceDragStateStore(
  desktop: ResourceDragBridge | undefined,
): ResourceDragStateStore {
  const listeners = new Set<() => void>();
  let state: ResourceDrag | null = null;
  /** Whether the main process has told what the current drag holds. */
  let knowledge: 'none' | 'asked' | 'known' = 'none';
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

  async function ask({ previewResourceDrag }: ResourceDragBridge): Promise<void> {
    const asked = generation;
    knowledge = 'asked';
    const drag = await previewResourceDrag().catch(() => undefined);
    if (asked !== generation) return;
    knowledge = drag === undefined ? 'none' : 'known';
    if (drag !== undefined) setState(drag);
  }

  function listen(bridge: ResourceDragBridge): () => void {
    const ended = new AbortController();
    const options = { capture: true, signal: ended.signal };
    const unsubscribe = bridge.onResourceDragState(({ id, entries }) => {
      if (entries === null && id !== state?.id) return; // the end of an earlier drag
      reset();
      if (entries === null) return;
      knowledge = 'known';
      setState({ id, entries });
    });
    addEventListener(
      'dragenter',
      ({ dataTransfer }) => {
        clearTimeout(leaving);
        if (knowledge === 'none' && dataTransfer?.types.includes('Files')) void ask(bridge);
      },
      options,
    );
    addEventListener('dragover', () => clearTimeout(leaving), options);
    addEventListener(
      'dragleave',
      ({ relatedTarget }) => {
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
      if (listeners.size === 0 && desktop?.resourceDragSessionSupported) stop = listen(desktop);
      listeners.add(listener);
      return () => {
        if (listeners.delete(listener) && listeners.size === 0) stop();
      };
    },
  });
}

/** One for the whole page. */
const resourceDragStateStore = createResourceDragStateStore(globalThis.marrovekDesktop);

export function useResourceDragPreview(): ResourceDrag | null {
  return useSyncExternalStore(resourceDragStateStore.subscribe, resourceDragStateStore.getSnapshot);
}
