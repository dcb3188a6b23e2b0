import type { ReactNode } from 'react';
import type { ViewerSurfacePreparation } from '#shared/viewers/preset-viewer-manifest.ts';
import type {
  ViewerPackContribution,
  ViewerPackFormat,
  ViewerPackSnapshot,
} from '#shared/viewers/viewer-pack-records.ts';
import { resolveFileFormat, UNKNOWN_FORMAT } from '../core/file-formats.ts';
import { normalizeDocumentSourceKind } from './document-source-kind.ts';
import type { EditorDocument } from './viewer-contract.ts';
import { resolveEditorViewer } from './viewer-registry.ts';

/** Absent where there are no plug-ins. What it leaves out, the host cannot do. */
export interface ViewerExtensionHostAdapter {
  readonly snapshot: ViewerPackSnapshot;
  readonly renderSurface?: (view: {
    readonly document: EditorDocument;
    readonly contribution: ViewerPackContribution;
  }) => ReactNode;
  /** For a document that no plug-in opens yet. */
  readonly renderInstallFallback?: (view: { readonly document: EditorDocument }) => ReactNode;
}

export type ViewerRouteResult =
  | { readonly kind: 'core' }
  | { readonly kind: 'plugin'; readonly contribution: ViewerPackContribution }
  /** Several fit equally well. */
  | { readonly kind: 'chooser'; readonly candidates: readonly ViewerPackContribution[] }
  | { readonly kind: 'unsupported'; readonly reason: 'cloud-source' | 'no-match' };

/**
 * Who shows the document: a built-in viewer wherever there is one, and a plug-in only for what lies on this machine.
 * A text of unknown kind can be shown here too, but a plug-in may know it better.
 * The main process decides again before it starts one.
 */
export function resolveViewerRouteForDocument(
  document: EditorDocument,
  snapshot: ViewerPackSnapshot,
): ViewerRouteResult {
  const { viewer, format, resolvedExtension } = resolveEditorViewer(document);
  const isPlaceholder = viewer.capability === 'placeholder';
  const isUnknownText =
    format.category === 'text' && resolveFileFormat({ name: document.name }) === UNKNOWN_FORMAT;
  if (!isPlaceholder && !isUnknownText) return { kind: 'core' };
  const without = (reason: 'cloud-source' | 'no-match'): ViewerRouteResult =>
    isPlaceholder ? { kind: 'unsupported', reason } : { kind: 'core' };
  if (normalizeDocumentSourceKind(document.sourceKind) !== 'local') return without('cloud-source');
  const extensions = new Set([...endingsOf(document.name), normalizeExtension(resolvedExtension ?? '')]);
  const candidates = findPackCandidates(snapshot, extensions, normalizeMimeType(document.mimeType ?? ''));
  const [first] = candidates;
  if (!first) return without('no-match');
  return candidates.length === 1 ? { kind: 'plugin', contribution: first } : { kind: 'chooser', candidates };
}

export function resolveViewerSurfacePreparationForDocument(
  document: EditorDocument,
  adapter: ViewerExtensionHostAdapter | null | undefined,
): ViewerSurfacePreparation {
  if (adapter?.renderSurface) {
    const { kind } = resolveViewerRouteForDocument(document, adapter.snapshot);
    if (kind === 'plugin' || kind === 'chooser') return 'requires-visible'; // it is drawn outside the page
  }
  return resolveEditorViewer(document).viewer.surfacePreparation;
}

/** Any extension counts more than a media type, and a longer extension more than a shorter one. */
function findPackCandidates(
  { contributions }: ViewerPackSnapshot,
  extensions: ReadonlySet<string>,
  mimeType: string,
): readonly ViewerPackContribution[] {
  const scoreOf = (format: ViewerPackFormat): number => {
    const found = format.extensions.map(normalizeExtension).filter((each) => each && extensions.has(each));
    if (found.length > 0) return 1000 + Math.max(...found.map(({ length }) => length));
    return mimeType && format.mimeTypes.map(normalizeMimeType).includes(mimeType) ? 100 : 0;
  };
  const scored = contributions
    .filter(({ enabled }) => enabled)
    .map((contribution) => ({ contribution, score: Math.max(0, ...contribution.formats.map(scoreOf)) }));
  const best = Math.max(1, ...scored.map(({ score }) => score));
  return scored
    .filter(({ score }) => score === best)
    .map(({ contribution }) => contribution)
    .toSorted((one, other) => (one.pluginId < other.pluginId ? -1 : 1));
}

/** "a.tar.gz" ends in ".tar.gz" and in ".gz". */
function endingsOf(name: string): readonly string[] {
  const baseName = name.split(/[/\\]/).at(-1)!.toLowerCase();
  return [...baseName.matchAll(/\.(?=.)/g)].map(({ index }) => baseName.slice(index));
}

function normalizeExtension(extension: string): string {
  const trimmed = extension.trim().toLowerCase();
  return trimmed === '' || trimmed.startsWith('.') ? trimmed : `.${trimmed}`;
}

function normalizeMimeType(mimeType: string): string {
  return mimeType.toLowerCase().split(';', 1)[0]!.trim();
}
