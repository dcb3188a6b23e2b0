/*
 * Turns the route found for a document among the viewer packs into an element, or into null, so
 * that the caller goes on with its own viewers. A single match is drawn by the adapter directly.
 * Several matches lead to a chooser, which keeps the user's pick in its own state and then draws
 * the same adapter.
 */
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { ViewerPackContribution } from '#shared/plug-ins/viewer-pack-records.ts';
import { ExternalViewerAdapter } from '../../viewers/external-viewer-adapter.tsx';
import type { EditorDocument } from '../../viewers/viewer-contract.ts';
import {
  resolveViewerRouteForDocument,
  type ExternalViewerSurfaceRenderer,
  type ViewerExtensionHostAdapter,
} from '../../viewers/viewer-pack-routing.ts';
import './external-viewer.css';

/**
 * The pack's view of a document, the choice between several, or an offer to install one; null for none of these.
 *
 * @param isRead Until then, a document that no pack knows may still be a text.
 */
export function renderExternalViewer(
  document: EditorDocument,
  adapter: ViewerExtensionHostAdapter,
  isRead: boolean,
): ReactNode {
  const { snapshot, renderSurface, renderInstallFallback } = adapter;
  const route = resolveViewerRouteForDocument(document, snapshot);
  // Without renderSurface, a route to a pack or a chooser falls through to null below.
  if (route.kind === 'plugin' && renderSurface) {
    const { contribution } = route;
    return <ExternalViewerAdapter {...{ document, contribution, renderSurface }} />;
  }
  if (route.kind === 'chooser' && renderSurface) {
    const { candidates } = route;
    return <ExternalViewerChooser {...{ document, candidates, renderSurface }} />;
  }
  // Documents that are unsupported for another reason than "no-match" get no offer.
  const isUnknown = route.kind === 'unsupported' && route.reason === 'no-match';
  // The || turns false and undefined into null, so the caller can test the result for truth.
  return (isUnknown && isRead && renderInstallFallback?.({ document })) || null;
}

function ExternalViewerChooser({
  document,
  candidates,
  renderSurface,
}: {
  readonly document: EditorDocument;
  readonly candidates: readonly ViewerPackContribution[];
  readonly renderSurface: ExternalViewerSurfaceRenderer;
}): ReactNode {
  const { t } = useLocalization();
  // Kept as the pack's id and for as long as the chooser is mounted. When the chosen pack is no
  // longer among the candidates, nothing is found and the choice is shown again.
  const [chosen, choose] = useState<string | null>(null);
  const contribution = candidates.find(({ pluginId }) => pluginId === chosen); // it may be another version by now
  if (contribution) return <ExternalViewerAdapter {...{ document, contribution, renderSurface }} />;
  return (
    <div className="external-viewer-chooser">
      <h2>{t('editor.viewer.chooseFor', { name: bidiIsolate(document.name) })}</h2>
      {candidates.map((candidate) => (
        <button
          key={`${candidate.pluginId}@${candidate.version}`}
          type="button"
          onClick={() => choose(candidate.pluginId)}
        >
          <strong dir="auto">{candidate.label}</strong>
          <span dir="auto">{`${candidate.publisher} · v${candidate.version}`}</span>
        </button>
      ))}
    </div>
  );
}
