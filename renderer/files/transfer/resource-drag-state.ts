import type { ResourceDrag, ResourceTransferBridge } from '#shared/files/resource-transfer-bridge.ts';
import { createStateStore, type StateSource } from '#ui/core/state-store.ts';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';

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
): StateSource<ResourceDrag | null> {
  const { getState, subscribe, replace } = createStateStore<ResourceDrag | null>(null, () =>
    desktop?.resourceDragSessionSupported ? listen(desktop) : undefined,
  );
  /** Whether the main process has told what the current drag holds. */
  let knowledge: 'none' | 'asked' | 'known' = 'none';
  let generation = 0;
  let leaving: ReturnType<typeof setTimeout> | undefined;

  function reset(): void {
    clearTimeout(leaving);
    generation += 1;
    knowledge = 'none';
    replace(null);
  }

  async function ask({ previewResourceDrag }: ResourceDragBridge): Promise<void> {
    const asked = generation;
    knowledge = 'asked';
    const drag = await previewResourceDrag().catch(() => undefined);
    if (asked !== generation) return;
    knowledge = drag === undefined ? 'none' : 'known';
    if (drag !== undefined) replace(drag);
  }

  function listen(bridge: ResourceDragBridge): () => void {
    const ended = new AbortController();
    const options = { capture: true, signal: ended.signal };
    const unsubscribe = bridge.onResourceDragState(({ id, entries }) => {
      if (entries === null && id !== getState()?.id) return; // the end of an earlier drag
      reset();
      if (entries === null) return;
      knowledge = 'known';
      replace({ id, entries });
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

  return { getState, subscribe };
}

/** One for the whole page. */
const resourceDragStateStore = createResourceDragStateStore(globalThis.marrovekDesktop);

export function useResourceDragPreview(): ResourceDrag | null {
  return useStoreState(resourceDragStateStore);
}
