import {
  PRESET_VIEWER_MANIFEST,
  type PresetViewerDefinition,
  type PresetViewerId,
} from '#shared/viewers/preset-viewer-manifest.ts';
import type { EditorViewerMatch, PresetViewerComponent } from './viewer-contract.ts';

/** What a pane has to know of the viewer in it. */
interface EditorProviderPolicy {
  /** The pane offers the document's source beside this view. */
  readonly sourceToggle?: boolean;
  /** The viewer also shows what lies beside the document, such as the pictures of a web page. */
  readonly resourceDependencies?: 'document-directory';
}

interface ViewerImplementation {
  readonly id: PresetViewerId;
  /** Looks only at what it is given; asked often, and in the order of the registry. */
  readonly match: (match: EditorViewerMatch) => boolean;
  readonly providerPolicy?: EditorProviderPolicy;
  /** The viewer, or for a heavy one what loads it when it is first needed. */
  readonly component: PresetViewerComponent | ViewerLoader;
}

export type PresetViewerContribution = PresetViewerDefinition & Omit<ViewerImplementation, 'id'>;

export interface ViewerLoader {
  /** Completes when the viewer can be shown. A load that has failed is tried again. */
  readonly preload: () => Promise<PresetViewerComponent>;
  /** The last load, also when it has failed. */
  readonly loaded: () => Promise<PresetViewerComponent>;
}

/** Joins a viewer with what the manifest says of it. */
export function definePresetViewer({
  id,
  ...implementation
}: ViewerImplementation): PresetViewerContribution {
  const definition = PRESET_VIEWER_MANIFEST.find((each) => each.id === id)!;
  return Object.freeze({ ...definition, ...implementation });
}

export function loadViewer(load: () => Promise<{ readonly default: PresetViewerComponent }>): ViewerLoader {
  let loading: Promise<PresetViewerComponent> | null = null;
  let hasFailed = false;
  const preload = (): Promise<PresetViewerComponent> => {
    if (loading && !hasFailed) return loading;
    hasFailed = false;
    loading = load().then((module) => module.default);
    loading.catch(() => void (hasFailed = true));
    return loading;
  };
  return Object.freeze({ preload, loaded: () => loading ?? preload() });
}
