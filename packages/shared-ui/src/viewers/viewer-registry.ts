/*
 * Chooses a viewer for a document from its format and extension, and derives from that choice
 * which inputs a file needs. A tree node is first turned into a minimal document, so both
 * questions go through the same matching. Nothing is kept between calls.
 */
import type { DocumentDataNode } from '../core/data-node.ts';
import {
  getFileSemanticKind,
  getResolvedFileExtension,
  resolveFileFormat,
  UNKNOWN_FORMAT,
} from '../core/file-formats.ts';
import type { DocumentInputNeeds } from '../document-inputs/document-input-runtime.ts';
import { fallbackViewerContribution } from './document-placeholder.tsx';
import type { PresetViewerContribution } from './preset-viewer.ts';
import { jsonViewerContribution, textViewerContribution } from './text-viewers.ts';
import type { EditorDocument, EditorViewerMatch } from './viewer-contract.ts';

/** The first that accepts a document shows it, so the order counts. */
const BUILTIN_VIEWER_CONTRIBUTIONS: readonly PresetViewerContribution[] = [
  jsonViewerContribution,
  textViewerContribution,
];

export interface ResolvedViewer extends Omit<EditorViewerMatch, 'document'> {
  readonly viewer: PresetViewerContribution;
}

export function resolveEditorViewer(document: EditorDocument): ResolvedViewer {
  const format = resolveFileFormat(document);
  const resolvedExtension = getResolvedFileExtension(document, format);
  const match = { document, format, resolvedExtension };
  // When no entry of the list matches, the fallback takes the document, so callers always get a
  // viewer and need no null check.
  const viewer = BUILTIN_VIEWER_CONTRIBUTIONS.find((each) => each.match(match)) ?? fallbackViewerContribution;
  return { viewer, format, resolvedExtension };
}

/** What has to be read for a file, told before anything of it is known but its entry. */
export function getDocumentInputNeeds(node: DocumentDataNode): DocumentInputNeeds {
  const { viewer, format } = resolveNodeViewer(node);
  const { source, providerPolicy } = viewer;
  // Compared by identity, so it holds only for the shared UNKNOWN_FORMAT object itself. Content is
  // then asked for whatever source the viewer names.
  const isUnknown = format === UNKNOWN_FORMAT; // a read tells whether it is text
  return {
    content: source === 'content' || source === 'content-and-resource' || isUnknown,
    fileUrl: source === 'resource' || source === 'content-and-resource',
    folder: providerPolicy?.resourceDependencies === 'document-directory',
  };
}

function resolveNodeViewer({ path, name, type, mimeType }: DocumentDataNode): ResolvedViewer {
  const kind = getFileSemanticKind(name, type);
  // A node whose kind comes out as folder is matched as a plain file; other kinds pass unchanged.
  return resolveEditorViewer({ path, name, type: kind === 'folder' ? 'file' : kind, mimeType });
}
