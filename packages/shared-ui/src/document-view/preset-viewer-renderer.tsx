/*
 * Draws a document with a preset viewer, which may render directly, load its code on demand, or be
 * drawn by a runtime host in isolation. The content is prepared first, then passed down through a
 * boundary element and a Suspense fallback. Lazy viewers are kept in a module-wide map shared by
 * mounting and preloading, so code requested early is the code that is later shown.
 */
import { Suspense, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useMadeFor } from '../documents/use-made-for.ts';
import { createLazyViewer, type LazyViewer } from '../viewers/lazy-viewer.ts';
import { textFileViewer } from '../viewers/text-viewers.tsx';
import type {
  LazyPresetViewerContribution,
  PresetViewerContribution,
  PresetViewerRenderContext,
} from '../viewers/viewer-contract.ts';
import { DocumentSurfacePending } from './document-surface-readiness.tsx';
import { EditorUnavailableState } from './editor-unavailable-state.tsx';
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
  // For readers, the viewer may rewrite the text through `normalizeContent`. If it has no such
  // method, or the method gives null or undefined, the stored text is used.
  const { canEdit, document } = source;
  // Whoever edits gets the text as it is stored, so that a save changes nothing else.
  const content = useMadeFor([viewer, canEdit, source.content], () =>
    canEdit ? source.content : (viewer.normalizeContent?.(source.content, document) ?? source.content),
  );
  // The boundary lies outside Suspense, so its data attributes are already there for style sheets
  // while the fallback shows.
  return (
    <ViewerSurfaceBoundary viewer={viewer}>
      <Suspense
        fallback={
          <DocumentSurfacePending label={t('editor.loadingViewer')}>
            {loadingIndicator}
          </DocumentSurfacePending>
        }
      >
        <MountedViewer viewer={viewer} context={{ ...source, content }} />
      </Suspense>
    </ViewerSurfaceBoundary>
  );
}

function MountedViewer({ viewer, context }: PresetViewerRendererProps): ReactNode {
  const { t } = useLocalization();
  const host = usePresetViewerRuntimeHost();
  // The first way that is available wins: direct rendering, then lazy loading, then the isolated
  // surface of the host. The message remains for a viewer with neither `render` nor `load` when no
  // host is present.
  if (viewer.render) return viewer.render(context);
  if (viewer.load) {
    // The component must be the same one in each render. A newly made one would have React discard
    // the mounted viewer and its state.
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
  // Traits are joined by spaces, so `['a', 'b']` gives `a b`, which a `~=` selector can match word
  // by word. An empty list gives an empty string, which becomes undefined so that React leaves the
  // attribute out.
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

/**
 * Keyed by the contribution object, not its id: an equal but newly created contribution gets a
 * lazy viewer of its own. The weak keys let entries go with their contributions.
 */
const lazyViewers = new WeakMap<LazyPresetViewerContribution, LazyViewer>();

function getLazyViewer(viewer: LazyPresetViewerContribution): LazyViewer {
  const known = lazyViewers.get(viewer);
  if (known) return known;
  const made = createLazyViewer(viewer.load);
  lazyViewers.set(viewer, made);
  return made;
}

/** Begins to load what draws a document while it is still being read. */
export async function preloadPresetViewer(viewer: PresetViewerContribution): Promise<void> {
  // A failed load rejects here, so a caller that does not wait for it has to catch it. A viewer
  // that neither loads code nor edits has nothing to preload.
  if (viewer.load) await getLazyViewer(viewer).preload();
  else if (viewer.capability === 'edit') await textFileViewer.preload(); // all others that edit draw with it
}
