import type { EditorDocument } from '#ui/viewers/viewer-contract.ts';
import { resolveViewerRouteForDocument } from '#ui/viewers/viewer-pack-routing.ts';
import { experimentalSettings } from '../preferences/preferences.ts';
import { beginPackSessionAhead } from './pack-sessions.ts';
import { installedViewerPacks, viewerPacks } from './viewer-packs.ts';

/** Loads the pack that will show the document, if it is one that does; whoever opens it then has less to wait. */
export function startViewerPack(document: EditorDocument, rootPath: string, relativePath: string): void {
  if (!viewerPacks || !installedViewerPacks || !experimentalSettings.get().enableViewerPlugins) return;
  const route = resolveViewerRouteForDocument(
    { ...document, sourceKind: 'local' },
    installedViewerPacks.getState(),
  );
  if (route.kind !== 'plugin') return;
  beginPackSessionAhead(viewerPacks, { pluginId: route.pluginId, rootPath, relativePath });
}
