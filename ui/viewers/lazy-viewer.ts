/*
 * Lets a component that is still loading be rendered like any other. Rendering and preloading
 * share one promise, and once that has resolved the component comes straight from memory.
 */
import { createElement, use, type ComponentType, type ReactNode } from 'react';
import type { PresetViewerRenderContext } from './viewer-contract.ts';

type ViewerComponent = ComponentType<PresetViewerRenderContext>;

export interface LazyViewer {
  /** Suspends until the viewer has loaded. */
  readonly Viewer: (context: PresetViewerRenderContext) => ReactNode;
  /** Loads the viewer ahead. A load that has failed is tried again. */
  readonly preload: () => Promise<ViewerComponent>;
  readonly isLoaded: () => boolean;
}

export function createLazyViewer(load: () => Promise<{ readonly default: ViewerComponent }>): LazyViewer {
  let loaded: ViewerComponent | null = null;
  let loading: Promise<ViewerComponent> | null = null;
  let hasFailed = false;
  const preload = (): Promise<ViewerComponent> => {
    if (loading && !hasFailed) return loading;
    hasFailed = false;
    loading = load().then((module) => (loaded = module.default));
    // Handles the rejection, so that a preload nobody awaits raises no unhandled error. The failed
    // promise stays in `loading`: rendering throws its error until `preload` puts a new one there.
    loading.catch(() => void (hasFailed = true));
    return loading;
  };
  return Object.freeze({
    Viewer: (context) => createElement(loaded ?? use(loading ?? preload()), context),
    preload,
    isLoaded: () => loaded !== null,
  } satisfies LazyViewer);
}
