/*
 * Draws a document with a viewer from a plug-in when the routing of the document calls for one. A
 * single match is drawn at once, and several matches lead to a chooser whose pick is drawn the
 * same way. A null result tells the caller to go on with its own viewers.
 */
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { ViewerPackContribution } from '#shared/viewers/viewer-pack-records.ts';
import type { EditorDocument } from '../viewers/viewer-contract.ts';
import {
  resolveViewerRouteForDocument,
  type ViewerExtensionHostAdapter,
} from '../viewers/viewer-pack-routing.ts';
import './external-viewer.css';

type RenderSurface = NonNullable<ViewerExtensionHostAdapter['renderSurface']>;

/** The plug-in's view of a document, the choice between several, or an offer to install one; null for none of these. */
export function renderExternalViewer(
  document: EditorDocument,
  adapter: ViewerExtensionHostAdapter,
): ReactNode {
  const { snapshot, renderSurface, renderInstallFallback } = adapter;
  const route = resolveViewerRouteForDocument(document, snapshot);
  // Both this route and the chooser need the host's `renderSurface`. Without it they fall through
  // to the end and give null.
  if (route.kind === 'plugin' && renderSurface) {
    return renderPack(document, route.contribution, renderSurface);
  }
  if (route.kind === 'chooser' && renderSurface) {
    return (
      <ExternalViewerChooser
        document={document}
        candidates={route.candidates}
        renderSurface={renderSurface}
      />
    );
  }
  // An install offer is made only when no viewer matched, not when the document is unsupported for
  // another reason. The final `|| null` turns false, or an absent offer, into the null that
  // callers test for.
  const isUnknown = route.kind === 'unsupported' && route.reason === 'no-match';
  return (isUnknown && renderInstallFallback?.({ document })) || null;
}

function renderPack(
  document: EditorDocument,
  contribution: ViewerPackContribution,
  renderSurface: RenderSurface,
): ReactNode {
  return (
    <div className="external-viewer-adapter" data-plugin-id={contribution.pluginId}>
      {renderSurface({ document, contribution })}
    </div>
  );
}

function ExternalViewerChooser({
  document,
  candidates,
  renderSurface,
}: {
  readonly document: EditorDocument;
  readonly candidates: readonly ViewerPackContribution[];
  readonly renderSurface: RenderSurface;
}): ReactNode {
  const { t } = useLocalization();
  // Holds the contribution itself rather than its position, so a reordered candidate list does not
  // change the pick. It lives only in this component, so unmounting it forgets the choice.
  const [chosen, setChosen] = useState<ViewerPackContribution | null>(null);
  if (chosen) return renderPack(document, chosen, renderSurface);
  // The key joins plug-in id and version, so two versions of one plug-in stay separate buttons.
  // `dir="auto"` lets each text set its own direction, whatever the language of the interface.
  return (
    <div className="external-viewer-chooser">
      <h2>{t('editor.viewer.chooseFor', { name: bidiIsolate(document.name) })}</h2>
      {candidates.map((candidate) => (
        <button
          key={`${candidate.pluginId}@${candidate.version}`}
          type="button"
          onClick={() => setChosen(candidate)}
        >
          <strong dir="auto">{candidate.label}</strong>
          <span dir="auto">{`${candidate.publisher} · v${candidate.version}`}</span>
        </button>
      ))}
    </div>
  );
}
