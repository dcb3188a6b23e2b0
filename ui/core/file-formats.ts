import { getFileFormatKind } from '#shared/files/file-format-kind.ts';
import { createFileFormatLookup, type NamedFormat } from '#shared/files/file-format-lookup.ts';
import registry from '#shared/files/fileFormats.json' with { type: 'json' };

/*
 * What a file is, from its name and failing that from its media type: its format, the kind that trees and icons show,
 * and the viewer that opens it. All of it comes from one data file, so the three cannot drift apart.
 */

/** Icon themes cover this list and keep its order. */
export const FILE_SEMANTIC_KINDS = [
  'folder',
  'app',
  'context-map',
  'workflow',
  'markdown',
  'json',
  'html',
  'image',
  'audio',
  'pdf',
  'video',
  'word',
  'excel',
  'spreadsheet',
  'database',
  'presentation',
  'archive',
  'document',
  'binary',
  'code',
  'text',
  'file',
] as const;
export type FileSemanticKind = (typeof FILE_SEMANTIC_KINDS)[number];

export type FileCategory =
  | 'image'
  | 'audio'
  | 'video'
  | 'app'
  | 'markdown'
  | 'text'
  | 'code'
  | 'data'
  | 'document'
  | 'archive'
  | 'binary';

export type GenericViewerId =
  | 'app-preview'
  | 'context-map-viewer'
  | 'markdown-editor'
  | 'plain-text'
  | 'monaco-code'
  | 'csv-table'
  | 'html-artifact'
  | 'image-preview'
  | 'audio-preview'
  | 'video-preview'
  | 'pdf-preview'
  | 'database-preview'
  | 'office-preview'
  | 'binary-placeholder';
export type SpecialViewerId = 'json-table';
export type ViewerId = GenericViewerId | SpecialViewerId;

export type IngestStrategy = 'raw' | 'parse-text' | 'parse-structured' | 'ocr';

export interface FileFormat extends NamedFormat {
  readonly id: string;
  readonly label: string;
  /** Where viewer and category do not say enough. */
  readonly semanticKind?: FileSemanticKind;
  /** The preferred one first. */
  readonly mimeTypes?: readonly string[];
  /** Where the extensions of a format have types of their own. */
  readonly mimeTypesByExtension?: Readonly<Record<string, string>>;
  readonly category: FileCategory;
  readonly defaultViewer: ViewerId;
  readonly availableViewers?: readonly ViewerId[];
  readonly editable: boolean;
  readonly ingestStrategy: IngestStrategy;
  /** The language of the code and text editors. */
  readonly monacoLanguage?: string;
}

export interface ResolveInput {
  readonly name?: string | null | undefined;
  readonly mimeType?: string | null | undefined;
}

export const FILE_FORMATS = registry.formats as readonly FileFormat[];
export const UNKNOWN_FORMAT = registry.unknownFormat as FileFormat;

const UNKNOWN_IMAGE: FileFormat = {
  ...UNKNOWN_FORMAT,
  id: 'image-unknown',
  label: 'Image',
  category: 'image',
  defaultViewer: 'image-preview',
};
const UNKNOWN_TEXT: FileFormat = {
  ...UNKNOWN_FORMAT,
  id: 'text-unknown',
  label: 'Text',
  category: 'text',
  defaultViewer: 'plain-text',
  editable: true,
  monacoLanguage: 'plaintext',
};

const formatsByName = createFileFormatLookup(FILE_FORMATS);
const formatsByMimeType = new Map(
  FILE_FORMATS.flatMap((format) => (format.mimeTypes ?? []).map((type) => [type.toLowerCase(), format])),
);

/** The name decides; the media type counts only when no format claims the name. */
export function resolveFileFormat({ name, mimeType }: ResolveInput): FileFormat {
  const named = name ? formatsByName.find(name) : null;
  if (named) return named;
  const type = bareMimeType(mimeType);
  const typed = formatsByMimeType.get(type);
  if (typed) return typed;
  if (type.startsWith('image/')) return UNKNOWN_IMAGE;
  const isText = /^text\/|^application\/(?:java|type)script$/.test(type);
  return isText ? UNKNOWN_TEXT : UNKNOWN_FORMAT;
}

export function isKnownFileFormat(format: FileFormat): boolean {
  return format.id !== UNKNOWN_FORMAT.id;
}

/**
 * `type` is what the host says, and counts only when the name tells nothing. For a folder do not ask: "assets.zip" may
 * be one.
 */
export function getFileSemanticKind(
  name: string,
  type?: string | null,
  mimeType?: string | null,
): FileSemanticKind {
  const format = resolveFileFormat({ name, mimeType });
  if (isKnownFileFormat(format)) return getSemanticKindForFormat(format);
  return isSemanticKind(type) ? type : 'file';
}

export function getSemanticKindForFormat(format: FileFormat): FileSemanticKind {
  const { id, semanticKind } = format;
  if (semanticKind !== undefined && !isSemanticKind(semanticKind)) {
    throw new TypeError(`Unknown semantic kind for file format ${id}: ${String(semanticKind)}`);
  }
  return semanticKind ?? getFileFormatKind(format);
}

/** Tells viewers of a whole family, such as .doc and .docx, which of its formats this is; without a dot. */
export function getResolvedFileExtension(
  input: ResolveInput,
  format: FileFormat = resolveFileFormat(input),
): string | null {
  const extension = input.name ? findOwnExtension(format, input.name) : null;
  if (extension !== null) return extension.slice(1);
  const type = bareMimeType(input.mimeType);
  const typed = Object.entries(format.mimeTypesByExtension ?? {}).find(
    ([, own]) => own.toLowerCase() === type,
  );
  return typed?.[0].slice(1) ?? null;
}

/** What a file's icon may be labelled with: "tar.gz", "md"; empty after a final dot, null without one. */
export function getMatchedExtension(name: string): string | null {
  const registered = formatsByName.findExtension(name);
  if (registered !== null) return registered.slice(1);
  return /\.([^./\\]*)$/.exec(name)?.[1]?.toLowerCase() ?? null;
}

/** The longest extension of the format that ends the name, with its dot. */
export function findOwnExtension(format: FileFormat, name: string): string | null {
  const lowerCaseName = name.toLowerCase();
  const endings = (format.extensions ?? [])
    .map((extension) => extension.toLowerCase())
    .filter((extension) => lowerCaseName.endsWith(extension));
  return endings.toSorted((one, other) => other.length - one.length)[0] ?? null;
}

function bareMimeType(mimeType: string | null | undefined): string {
  return mimeType?.split(';', 1)[0]?.trim().toLowerCase() ?? '';
}

function isSemanticKind(value: string | null | undefined): value is FileSemanticKind {
  return FILE_SEMANTIC_KINDS.some((kind) => kind === value);
}
