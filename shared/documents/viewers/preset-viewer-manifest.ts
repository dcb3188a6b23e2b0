import { parsePresetViewerManifest, type PresetViewerDefinition } from './parse-preset-viewer-manifest.ts';
import type { CoreViewerCapability } from './preset-viewer-contract.ts';
import manifest from './presetViewerManifest.json' with { type: 'json' };

/*
 * The built-in viewers, as far as every process has to know them. The page holds an implementation for each; the main
 * process asks which documents none of them can show.
 */
export const PRESET_VIEWER_MANIFEST = parsePresetViewerManifest(manifest);

const byId = new Map(PRESET_VIEWER_MANIFEST.viewers.map((viewer) => [viewer.id, viewer]));
const byViewerId = new Map(
  PRESET_VIEWER_MANIFEST.viewers.flatMap((viewer) =>
    [viewer.id, ...viewer.formatViewerIds].map((viewerId) => [viewerId, viewer]),
  ),
);

export function getPresetViewerDefinition(id: string): PresetViewerDefinition {
  const definition = byId.get(id);
  if (definition) return definition;
  throw new TypeError(`Preset viewer ${id || '<empty>'} is not declared in the canonical manifest.`);
}

/** By its own id or by one that file formats use. */
export function getPresetViewerDefinitionForViewerId(viewerId: string): PresetViewerDefinition {
  const definition = byViewerId.get(viewerId);
  if (definition) return definition;
  throw new TypeError(`Core viewer ${viewerId || '<empty>'} is not declared in the canonical manifest.`);
}

export function coreViewerCapability(viewerId: string): CoreViewerCapability {
  return getPresetViewerDefinitionForViewerId(viewerId).capability;
}
