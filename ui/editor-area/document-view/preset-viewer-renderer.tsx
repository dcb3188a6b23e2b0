import { Suspense, useEffect, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useMadeFor } from '../../kit/hooks/use-made-for.ts';
import { createLazyViewer, type LazyViewer } from '../../viewers/lazy-viewer.ts';
import type {
  LazyPresetViewerContribution,
  PresetViewerContribution,
  PresetViewerRenderContext,
} from '../../viewers/viewer-contract.ts';
import { DocumentSurfacePending } from '../../viewers/surface/document-surface-pending.tsx';
import { EditorUnavailableState } from '../../viewers/surface/editor-unavailable-state.tsx';
import { usePresetViewerRuntimeHost } from './preset-viewer-runtime-host.tsx';

interface PresetViewerRendererProps {
  readonly viewer: PresetViewerContribution;
  readonly context: PresetViewerRenderContext;
  readonly loadingIndicator?: ReactNode;
}

/** Draws a document with its viewer. */
export function PresetViewerRenderer({
  viewer,
  context: source,
  loadingIndicator,
}: PresetViewerRendererProps): ReactNode {
  const { t } = useLocalization();
  const { canEdit, document } = source;
  // Whoever edits gets the text as it is stored, so that a save changes nothing else.
  const content = useMadeFor([viewer, canEdit, source.content], () =>
    canEdit ? source.content : (viewer.normalizeContent?.(source.content, document) ?? source.content),
  );
  const pending = (
    <DocumentSurfacePending label={t('editor.loadingViewer')}>{loadingIndicator}</DocumentSurfacePending>
  );
  return (
    <ViewerSurfaceBoundary viewer={viewer}>
      {useHasLoaded(viewer) ? (
        <Suspense fallback={pending}>
          <MountedViewer viewer={viewer} context={{ ...source, content }} />
        </Suspense>
      ) : (
        pending
      )}
    </ViewerSurfaceBoundary>
  );
}

/** Mounting a viewer that still loads would suspend it, and React shows nothing suspended for the next 300 ms. */
function useHasLoaded(viewer: PresetViewerContribution): boolean {
  const lazyViewer = findLazyViewer(viewer);
  const [settled, setSettled] = useState<LazyViewer | null>(null);
  const hasLoaded = lazyViewer === null || lazyViewer.isLoaded() || lazyViewer === settled;
  useEffect(() => {
    if (hasLoaded) return;
    const settle = () => setSettled(lazyViewer); // after a failure too, which the viewer then throws
    lazyViewer.preload().then(settle, settle);
  }, [hasLoaded, lazyViewer]);
  return hasLoaded;
}

function MountedViewer({ viewer, context }: PresetViewerRendererProps): ReactNode {
  const { t } = useLocalization();
  const host = usePresetViewerRuntimeHost();
  if (viewer.render) return viewer.render(context);
  if (viewer.load) {
    const { Viewer } = getLazyViewer(viewer);
    return <Viewer {...context} />;
  }
  if (host) return host.renderIsolatedSurface({ viewer, context });
  const { path } = context.document;
  return <EditorUnavailableState message={t('editor.viewer.noHostSurface')} documentPath={path} />;
}

/** Style sheets find here what kind of viewer is inside. */
function ViewerSurfaceBoundary({
  viewer,
  children,
}: {
  readonly viewer: PresetViewerContribution;
  readonly children: ReactNode;
}): ReactNode {
  return (
    <div
      className="mv-viewer-surface-boundary"
      data-viewer-id={viewer.id}
      data-viewer-surface-family={viewer.surfaceFamily}
      data-viewer-surface-traits={viewer.surfaceTraits.join(' ') || undefined}
      data-viewer-surface-isolation={viewer.surfaceIsolation}
      data-viewer-compute-isolation={viewer.computeIsolation}
      data-viewer-content-sandbox={viewer.contentSandbox}
      data-viewer-memory-class={viewer.resourcePolicy.memoryClass}
    >
      {children}
    </div>
  );
}

const lazyViewers = new WeakMap<LazyPresetViewerContribution, LazyViewer>();

function getLazyViewer(viewer: LazyPresetViewerContribution): LazyViewer {
  const known = lazyViewers.get(viewer);
  if (known) return known;
  const made = createLazyViewer(viewer.load);
  lazyViewers.set(viewer, made);
  return made;
}

/** What has to load before the viewer can draw. */
function findLazyViewer(viewer: PresetViewerContribution): LazyViewer | null {
  if (viewer.load) return getLazyViewer(viewer);
  return (viewer.render && viewer.waitsFor) ?? null;
}

/** Begins to load what draws a document while it is still being read. */
export async function preloadPresetViewer(viewer: PresetViewerContribution): Promise<void> {
  await findLazyViewer(viewer)?.preload();
}
