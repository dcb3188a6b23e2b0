/*
 * Picks the viewer that shows a document and derives from it what the host has to load beforehand.
 * The registry is built once, when the module loads, and a duplicate id, a wrong fallback or a
 * manifest entry without a viewer is caught right there. Questions about a document go through
 * resolveEditorViewer, which works out the format and extension and asks the registry. Files known
 * only from a listing are first turned into a small document, so that the same matching decides
 * for them too.
 */
import type {
  CoreViewerCapability,
  PresetViewerSource,
} from '#shared/documents/viewers/preset-viewer-contract.ts';
import { PRESET_VIEWER_MANIFEST } from '#shared/documents/viewers/preset-viewer-manifest.ts';
import { check } from '#shared/documents/viewers/record-checks.ts';
import type { DocumentDataNode } from '../core/data-node.ts';
import {
  getFileSemanticKind,
  getResolvedFileExtension,
  resolveFileFormat,
  UNKNOWN_FORMAT,
} from '../core/file-formats.ts';
import type { DocumentInputNeeds } from '../documents/inputs/document-input-runtime.ts';
import { appPreviewViewerContribution } from './app-preview/app-preview-contribution.tsx';
import { contextMapViewerContribution } from './context-map/context-map-viewer-contribution.ts';
import { csvTableViewerContribution } from './csv/csv-viewer-contribution.tsx';
import { databaseViewerContribution } from './database/database-viewer-contribution.ts';
import { fallbackViewerContribution } from './document-placeholder.tsx';
import { zodirAdozViewerContribution } from './flow/flow-viewer-contribution.ts';
import { htmlViewerContribution } from './html/html-viewer-contribution.tsx';
import { markdownViewerContribution } from './markdown/markdown-viewer-contribution.ts';
import {
  audioViewerContribution,
  imageViewerContribution,
  pdfViewerContribution,
  videoViewerContribution,
} from './media/media-viewers.tsx';
import { officeViewerContribution } from './office/office-viewer-contribution.ts';
import { normalizePresetViewerContribution } from './preset-viewer.ts';
import { jsonViewerContribution, textViewerContribution } from './text/text-viewers.tsx';
import type {
  EditorDocument,
  EditorProviderPolicy,
  EditorViewerMatch,
  PresetViewerContribution,
} from './viewer-contract.ts';

export interface PresetViewerRegistry {
  readonly contributions: readonly PresetViewerContribution[];
  readonly fallback: PresetViewerContribution;
  /** The first that accepts the document, else the fallback. */
  readonly resolve: (match: EditorViewerMatch) => PresetViewerContribution;
}

/** The first that accepts a document shows it, so the order counts. */
const BUILTIN_VIEWER_CONTRIBUTIONS: readonly PresetViewerContribution[] = Object.freeze([
  contextMapViewerContribution,
  appPreviewViewerContribution,
  markdownViewerContribution,
  zodirAdozViewerContribution,
  jsonViewerContribution,
  csvTableViewerContribution,
  htmlViewerContribution,
  imageViewerContribution,
  pdfViewerContribution,
  databaseViewerContribution,
  officeViewerContribution,
  audioViewerContribution,
  videoViewerContribution,
  textViewerContribution,
]);

/**
 * This runs while the module loads. It can stand above createPresetViewerRegistry only because
 * function declarations are hoisted; as a const arrow function it would fail here.
 */
export const PRESET_VIEWER_REGISTRY = createPresetViewerRegistry(
  BUILTIN_VIEWER_CONTRIBUTIONS,
  fallbackViewerContribution,
);
assertEveryViewerIsThere(PRESET_VIEWER_REGISTRY);

/**
 * Normalizes all viewers before their ids are compared, and freezes both the list and the
 * registry, so the order that decides a match stays as it was given.
 */
export function createPresetViewerRegistry(
  viewers: readonly PresetViewerContribution[],
  fallbackViewer: PresetViewerContribution,
): PresetViewerRegistry {
  const contributions = Object.freeze(viewers.map(normalizePresetViewerContribution));
  const fallback = normalizePresetViewerContribution(fallbackViewer);
  const ids = new Set<string>();
  // The fallback is counted in, so it cannot also stand in the ordinary list.
  for (const { id } of [...contributions, fallback]) {
    check(!ids.has(id), `Preset viewer id ${id} is registered more than once.`);
    ids.add(id);
  }
  const { fallbackViewerId } = PRESET_VIEWER_MANIFEST;
  check(fallback.id === fallbackViewerId, `The preset viewer fallback must be ${fallbackViewerId}.`);
  return Object.freeze({
    contributions,
    fallback,
    // The fallback's own match is not asked here; it is taken when no other viewer accepts.
    resolve: (match: EditorViewerMatch) => contributions.find((each) => each.match(match)) ?? fallback,
  });
}

/**
 * Looks in one direction only: a manifest of a, b and c with viewers for a and c reports b, while
 * a viewer that the manifest does not list passes unnoticed.
 */
export function assertEveryViewerIsThere({ contributions, fallback }: PresetViewerRegistry): void {
  const ids = new Set([...contributions, fallback].map(({ id }) => id));
  const missing = PRESET_VIEWER_MANIFEST.viewers.map(({ id }) => id).filter((id) => !ids.has(id));
  check(missing.length === 0, `Preset viewer manifest has no implementation for: ${missing.join(', ')}.`);
}

/**
 * Leaves out the document, so a caller can spread the result beside the document it already holds.
 */
export interface ResolvedViewer extends Omit<EditorViewerMatch, 'document'> {
  readonly viewer: PresetViewerContribution;
}

/**
 * The order matters: the extension is worked out with the help of the format, and the match needs
 * both.
 */
export function resolveEditorViewer(document: EditorDocument): ResolvedViewer {
  const format = resolveFileFormat(document);
  const resolvedExtension = getResolvedFileExtension(document, format);
  const viewer = PRESET_VIEWER_REGISTRY.resolve({ document, format, resolvedExtension });
  return { viewer, format, resolvedExtension };
}

/** Viewer packs may take what gets a placeholder. */
export function classifyEditorViewerCapability(document: EditorDocument): CoreViewerCapability {
  return resolveEditorViewer(document).viewer.capability;
}

export function getEditorProviderPolicy(document: EditorDocument): EditorProviderPolicy {
  return resolveEditorViewer(document).viewer.providerPolicy;
}

/** What is known of a file before anything of it is read. */
interface ListedFile {
  readonly name: string;
  readonly type?: string | null | undefined;
  readonly mimeType?: string | null | undefined;
}

export type EditorSourceRequirement = PresetViewerSource;

/** What the viewer of the file has to be given. */
export function getEditorSourceRequirement(file: ListedFile): EditorSourceRequirement {
  const document = describeListedFile(file);
  // A folder needs nothing, and no viewer is looked for.
  return document ? resolveEditorViewer(document).viewer.source : 'none';
}

export function shouldReadEditorContent(file: ListedFile): boolean {
  const source = getEditorSourceRequirement(file);
  // A viewer that takes only the resource gets no text read for it.
  return source === 'content' || source === 'content-and-resource';
}

/** Null for a folder. */
function describeListedFile({ name, type, mimeType }: ListedFile): EditorDocument | null {
  // A listing has no path, so the name stands in for it, and a viewer that matches by parent
  // folder sees none here. The type is the semantic kind, not the raw one from the listing.
  const kind = getFileSemanticKind(name, type);
  return kind === 'folder' ? null : { path: name, name, type: kind, mimeType };
}

/**
 * The needs do not exclude each other: content-and-resource asks for both the text and the URL. A
 * file of unknown format whose viewer wants nothing still gets content true and fileUrl false.
 */
export function getDocumentInputNeeds(node: DocumentDataNode): DocumentInputNeeds {
  const source = getEditorSourceRequirement(node);
  const isUnknown = resolveFileFormat(node) === UNKNOWN_FORMAT; // a read tells whether it is text
  return {
    content: shouldReadEditorContent(node) || isUnknown,
    fileUrl: source === 'resource' || source === 'content-and-resource',
    folder: getEditorProviderPolicy(node).resourceDependencies === 'document-directory',
  };
}
