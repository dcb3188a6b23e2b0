import type { ReactNode } from 'react';
import type { ViewerSurfacePreparation } from '#shared/documents/viewers/preset-viewer-contract.ts';
import {
  EMPTY_VIEWER_PACK_SNAPSHOT,
  type ViewerPackContribution,
  type ViewerPackContributionSnapshot,
} from '#shared/plug-ins/viewer-pack-records.ts';
import {
  listEndings,
  resolveViewerRoute,
  type ViewerRouteResult,
} from '#shared/plug-ins/viewer-pack-route.ts';
import { resolveFileFormat, UNKNOWN_FORMAT } from '../core/file-formats.ts';
import { normalizeDocumentSourceKind } from './document-source-kind.ts';
import type { EditorDocument } from './viewer-contract.ts';
import { resolveEditorViewer } from './viewer-registry.ts';

/** Absent where there are no viewer packs. What it leaves out, the host cannot do. */
export interface ViewerExtensionHostAdapter {
  readonly snapshot: ViewerPackContributionSnapshot;
  readonly renderSurface?: ExternalViewerSurfaceRenderer | null;
  readonly renderInstallFallback?: ViewerExtensionInstallFallbackRenderer | null;
}

/** Starts the pack and draws the place where it shows the document. */
export type ExternalViewerSurfaceRenderer = (view: {
  readonly document: EditorDocument;
  readonly contribution: ViewerPackContribution;
}) => ReactNode;

/** For a document that no pack opens yet. */
export type ViewerExtensionInstallFallbackRenderer = (view: {
  readonly document: EditorDocument;
}) => ReactNode;

export function resolveViewerRouteForDocument(
  document: EditorDocument,
  snapshot: ViewerPackContributionSnapshot | null = EMPTY_VIEWER_PACK_SNAPSHOT,
): ViewerRouteResult {
  const { viewer, format, resolvedExtension } = resolveEditorViewer(document);
  const { id: coreViewerId, capability } = viewer;
  // A text of unknown kind can be shown here, but a pack that names its extension knows it better.
  const isUnknownText =
    format.category === 'text' && resolveFileFormat({ name: document.name }) === UNKNOWN_FORMAT;
  const route = resolveViewerRoute({
    coreViewerId,
    coreViewerCapability: isUnknownText ? 'placeholder' : capability,
    extensions: [...listEndings(document.name), resolvedExtension ?? ''],
    mimeTypes: isUnknownText ? [] : [document.mimeType ?? ''],
    snapshot,
    sourceKind: normalizeDocumentSourceKind(document.sourceKind),
  });
  const isShownHere = isUnknownText && route.kind === 'unsupported';
  return isShownHere ? { kind: 'core', viewerId: coreViewerId, capability } : route;
}

export function resolveViewerSurfacePreparationForDocument(
  document: EditorDocument,
  adapter: ViewerExtensionHostAdapter | null | undefined,
): ViewerSurfacePreparation {
  if (adapter?.renderSurface) {
    const { kind } = resolveViewerRouteForDocument(document, adapter.snapshot);
    if (kind === 'plugin' || kind === 'chooser') return 'requires-visible'; // it may be drawn outside the page
  }
  return resolveEditorViewer(document).viewer.surfacePreparation;
}
