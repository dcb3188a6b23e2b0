import type { CoreViewerCapability } from '../documents/viewers/preset-viewer-contract.ts';
import { coreViewerCapability } from '../documents/viewers/preset-viewer-manifest.ts';
import {
  EMPTY_VIEWER_PACK_SNAPSHOT,
  type ViewerPackCatalogRecommendation,
  type ViewerPackContribution,
  type ViewerPackContributionSnapshot,
  type ViewerPackFormatContribution,
} from './viewer-pack-records.ts';

export type ViewerRouteResult =
  | { readonly kind: 'core'; readonly viewerId: string; readonly capability: CoreViewerCapability }
  | {
      readonly kind: 'plugin';
      readonly pluginId: string;
      readonly version: string;
      readonly contentHash: string;
      readonly entry: string;
      readonly contribution: ViewerPackContribution;
    }
  /** Several fit equally well. */
  | { readonly kind: 'chooser'; readonly candidates: readonly ViewerPackContribution[] }
  | { readonly kind: 'install-cta'; readonly recommendations: readonly ViewerPackCatalogRecommendation[] }
  | { readonly kind: 'unsupported'; readonly reason: ViewerRoutePlaceholderReason };

export type ViewerRoutePlaceholderReason =
  | 'cloud-source'
  | 'no-match'
  | 'disabled'
  | 'incompatible'
  | 'revoked';

interface PackSearch {
  readonly extensions: readonly string[];
  readonly mimeTypes: readonly string[];
  readonly snapshot: ViewerPackContributionSnapshot | null;
}

export interface ResolveViewerRouteInput extends PackSearch {
  readonly coreViewerId: string;
  /** That of the viewer unless given. */
  readonly coreViewerCapability?: CoreViewerCapability;
  /** Only what lies on this machine may be handed to a pack. */
  readonly sourceKind: 'local' | 'cloud' | 'unknown';
  /** The user's choice among packs that fit equally well. */
  readonly preferredPluginId?: string | null;
}

/**
 * Who shows a document: a built-in viewer wherever there is one, else a pack. The page asks to know what to draw, and
 * the main process before it starts a pack.
 */
export function resolveViewerRoute(input: ResolveViewerRouteInput): ViewerRouteResult {
  const { coreViewerId: viewerId, preferredPluginId } = input;
  const capability = input.coreViewerCapability ?? coreViewerCapability(viewerId);
  if (!isPluginEligibleCoreCapability(capability)) return { kind: 'core', viewerId, capability };
  if (input.sourceKind !== 'local') return { kind: 'unsupported', reason: 'cloud-source' };
  const candidates = findPackCandidates(input);
  const [first] = candidates;
  if (!first) return { kind: 'unsupported', reason: 'no-match' };
  const preferred = candidates.find(({ pluginId }) => pluginId === preferredPluginId);
  if (!preferred && candidates.length > 1) return { kind: 'chooser', candidates };
  const contribution = preferred ?? first;
  const { pluginId, version, contentHash, viewer } = contribution;
  return { kind: 'plugin', pluginId, version, contentHash, entry: viewer.entry, contribution };
}

function isPluginEligibleCoreCapability(capability: CoreViewerCapability): boolean {
  return capability === 'placeholder';
}

/**
 * The enabled packs that fit best. Any extension counts more than a media type, and a longer extension more than a
 * shorter one.
 */
export function findPackCandidates({
  extensions,
  mimeTypes,
  snapshot,
}: PackSearch): readonly ViewerPackContribution[] {
  const wantedExtensions = new Set(extensions.map(normalizeExtension).filter(Boolean));
  const wantedMimeTypes = new Set(mimeTypes.map(normalizeMimeType).filter(Boolean));
  const scoreOf = (format: ViewerPackFormatContribution): number => {
    const found = format.extensions.map(normalizeExtension).filter((each) => wantedExtensions.has(each));
    if (found.length > 0) return 1000 + Math.max(...found.map(({ length }) => length));
    return format.mimeTypes.some((each) => wantedMimeTypes.has(normalizeMimeType(each))) ? 100 : 0;
  };
  const scored = (snapshot ?? EMPTY_VIEWER_PACK_SNAPSHOT).contributions
    .filter(({ enabled }) => enabled)
    .map((contribution) => ({ contribution, score: Math.max(0, ...contribution.formats.map(scoreOf)) }));
  const best = Math.max(1, ...scored.map(({ score }) => score));
  return scored
    .filter(({ score }) => score === best)
    .map(({ contribution }) => contribution)
    .toSorted((one, other) => (one.pluginId < other.pluginId ? -1 : 1));
}

/** "a.tar.gz" ends in ".tar.gz" and in ".gz". */
export function listEndings(name: string): readonly string[] {
  const baseName = name.split(/[/\\]/).at(-1)!;
  return [...baseName.matchAll(/\.(?=.)/g)].map(({ index }) => baseName.slice(index));
}

export function normalizeExtension(extension: string): string {
  const trimmed = extension.trim().toLowerCase();
  return trimmed === '' || trimmed.startsWith('.') ? trimmed : `.${trimmed}`;
}

export function normalizeMimeType(mimeType: string): string {
  return mimeType.toLowerCase().split(';', 1)[0]!.trim();
}
