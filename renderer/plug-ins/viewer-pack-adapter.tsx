/*
 * Connects the viewers' routing to the installed packs. The hook follows the preference and the
 * list of packs, and turns them into an adapter with the list and two ways to draw: the surface of
 * a pack, or an offer to install one. While the setting is off the list is not followed either.
 */
import { useMemo, useSyncExternalStore } from 'react';
import { EMPTY_VIEWER_PACK_SNAPSHOT } from '#shared/plug-ins/viewer-pack-records.ts';
import type { ViewerEnvironment } from '#ui/viewers/viewer-contract.ts';
import type { ViewerExtensionHostAdapter } from '#ui/viewers/viewer-pack-routing.ts';
import { usePreference } from '../preferences/preference.ts';
import { experimentalSettings } from '../preferences/preferences.ts';
import { DesktopViewerPackFallback } from './viewer-pack-fallback.tsx';
import { DesktopViewerPackSurface } from './viewer-pack-surface.tsx';
import { installedViewerPacks, viewerPacks } from './viewer-packs.ts';

interface ShownDocument {
  /** The folder that holds the document, and its place in there. */
  readonly rootPath: string;
  readonly relativePath: string;
  readonly openExternalFile: ViewerEnvironment['openExternalFile'];
}

/** Lets packs show the document where no built-in viewer can; null while they are switched off. */
export function useViewerPackAdapter({
  rootPath,
  relativePath,
  openExternalFile,
}: ShownDocument): ViewerExtensionHostAdapter | null {
  const { enableViewerPlugins } = usePreference(experimentalSettings);
  const source = enableViewerPlugins ? installedViewerPacks : null;
  // `subscribe` is passed without its object, so it must work without `this`. `getState` has to
  // return the same object until something changes, or React would render again and again.
  const snapshot = useSyncExternalStore(
    source?.subscribe ?? subscribeToNothing,
    () => source?.getState() ?? null,
  );
  // Keeps one adapter until an input changes, so those who compare it by identity are not
  // disturbed by other renders.
  return useMemo(() => {
    if (!viewerPacks || !source) return null;
    const packs = viewerPacks;
    // Routing gets an empty list while the packs are still unknown; `isKnown` below keeps that
    // apart from a list that really is empty.
    return {
      snapshot: snapshot ?? EMPTY_VIEWER_PACK_SNAPSHOT,
      renderSurface: ({ document, contribution }) => (
        <DesktopViewerPackSurface
          packs={packs}
          document={document}
          contribution={contribution}
          rootPath={rootPath}
          relativePath={relativePath}
          openExternalFile={openExternalFile}
        />
      ),
      renderInstallFallback: ({ document }) => (
        <DesktopViewerPackFallback
          packs={packs}
          isKnown={snapshot !== null}
          document={document}
          openExternalFile={openExternalFile}
        />
      ),
    };
  }, [source, snapshot, rootPath, relativePath, openExternalFile]);
}

/**
 * One function for all renders: with a new one each time, React would unsubscribe and subscribe
 * after every render.
 */
const subscribeToNothing = () => () => {};
