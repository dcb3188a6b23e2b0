import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type {
  ViewerPackContribution,
  ViewerPackSessionDescriptor,
} from '#shared/documents/viewers/viewer-pack-records.ts';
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

/**
 * What the host's surface of a pack is drawn from.
 *
 * @public for the host of packs
 */
export interface ViewerPackHostSurfaceProps {
  /** Null until the pack has started. */
  readonly session: ViewerPackSessionDescriptor | null;
  readonly documentPath: string;
  readonly documentName: string;
  readonly onBoundsChange?: (bounds: {
    readonly x: number;
    readonly y: number;
    readonly width: number;
    readonly height: number;
  }) => void;
}
