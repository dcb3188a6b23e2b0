/*
 * Gives the surface of a viewer pack its place in the page, or says that there is none. The
 * drawing is left to `renderSurface`, which gets the document and the contribution and whose
 * result is put into the wrapper as it is.
 */
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { ViewerPackContribution } from '#shared/plug-ins/viewer-pack-records.ts';
import { EmptyState } from '../kit/controls/empty-state.tsx';
import './external-viewer-adapter.css';
import type { EditorDocument } from './viewer-contract.ts';
import type { ExternalViewerSurfaceRenderer } from './viewer-pack-routing.ts';

export interface ExternalViewerAdapterProps {
  readonly document: EditorDocument;
  readonly contribution: ViewerPackContribution;
  readonly renderSurface?: ExternalViewerSurfaceRenderer | null;
}

/** The place of a viewer pack in the page. The host starts the pack and shows it there. */
export function ExternalViewerAdapter({
  document,
  contribution,
  renderSurface,
}: ExternalViewerAdapterProps): ReactNode {
  const { t } = useLocalization();
  // Both null and a missing renderer end here, so the user reads the label of the pack and a
  // reason instead of finding an empty pane.
  if (!renderSurface) {
    return (
      <div className="external-viewer-adapter external-viewer-adapter-unavailable">
        <EmptyState title={bidiIsolate(contribution.label)} description={t('editor.viewer.noHostSurface')} />
      </div>
    );
  }
  return (
    <div className="external-viewer-adapter" data-plugin-id={contribution.pluginId}>
      {renderSurface({ document, contribution })}
    </div>
  );
}
