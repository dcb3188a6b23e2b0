import type { ViewerPackContributionSnapshot } from '#shared/plug-ins/viewer-pack-records.ts';
import { EMPTY_VIEWER_PACK_SNAPSHOT } from '#shared/plug-ins/viewer-pack-records.ts';
import { hasService, type DesktopWith } from '#shared/has-service.ts';
import { createStateStore, type StateSource } from '#ui/core/state-store.ts';

export type ViewerPackPort = DesktopWith<'external-viewer-packs'>['viewerPacks'];

const desktop = globalThis.marrovekDesktop;

/** Null in a build that has no packs. */
export const viewerPacks =
  desktop && hasService(desktop, 'external-viewer-packs') ? desktop.viewerPacks : null;

/** All installed packs, also those that other windows install; null until they are known. */
export const installedViewerPacks = viewerPacks && followPacks(viewerPacks);

function followPacks({
  getSnapshot,
  onSnapshotChanged,
}: Pick<
  ViewerPackPort,
  'getSnapshot' | 'onSnapshotChanged'
>): StateSource<ViewerPackContributionSnapshot | null> {
  /** An answer may be older than what has been told meanwhile. */
  function take(snapshot: ViewerPackContributionSnapshot): void {
    if (snapshot.sequence >= (store.getState()?.sequence ?? 0)) store.replace(snapshot);
  }
  const store = createStateStore<ViewerPackContributionSnapshot | null>(null, () => {
    getSnapshot().then(take, (error: unknown) => {
      console.warn('Unable to list the viewer packs:', error);
      if (store.getState() === null) store.replace(EMPTY_VIEWER_PACK_SNAPSHOT);
    });
    return onSnapshotChanged(take);
  });
  return store;
}
