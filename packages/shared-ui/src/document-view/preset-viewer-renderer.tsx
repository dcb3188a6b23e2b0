import { createElement, Suspense, use, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { PresetViewerContribution, ViewerLoader } from '../viewers/preset-viewer.ts';
import type { PresetViewerRenderContext } from '../viewers/viewer-contract.ts';
import { DocumentSurfacePending } from './document-surface-readiness.tsx';

interface PresetViewerRendererProps {
  readonly viewer: PresetViewerContribution;
  readonly context: PresetViewerRenderContext;
  readonly loadingIndicator?: ReactNode;
}

/** Draws a document with its viewer. Style sheets find the kind of viewer on the element around it. */
export function PresetViewerRenderer({
  viewer,
  context,
  loadingIndicator,
}: PresetViewerRendererProps): ReactNode {
  const { t } = useLocalization();
  const { component: Viewer } = viewer;
  return (
    <div
      className="mv-viewer-surface-boundary"
      data-viewer-id={viewer.id}
      data-viewer-surface-family={viewer.surfaceFamily}
      data-viewer-surface-traits={viewer.surfaceTraits.join(' ') || undefined}
      data-viewer-content-sandbox={viewer.contentSandbox}
    >
      {typeof Viewer === 'function' ? (
        <Viewer {...context} />
      ) : (
        <Suspense
          fallback={
            <DocumentSurfacePending label={t('editor.loadingViewer')}>
              {loadingIndicator}
            </DocumentSurfacePending>
          }
        >
          <LoadedViewer loader={Viewer} context={context} />
        </Suspense>
      )}
    </div>
  );
}

function LoadedViewer({
  loader,
  context,
}: {
  readonly loader: ViewerLoader;
  readonly context: PresetViewerRenderContext;
}): ReactNode {
  return createElement(use(loader.loaded()), context);
}

/** Begins to load a heavy viewer while its document is still being read. */
export async function preloadPresetViewer({ component }: PresetViewerContribution): Promise<void> {
  if (typeof component !== 'function') await component.preload();
}
