import registry from '#shared/files/fileFormats.json' with { type: 'json' };
import {
  getFileFormatKind,
  isTextLikeFileFormat,
  type FileFormatKind,
} from '#shared/files/file-format-kind.ts';
import { createFileFormatLookup, type NamedFormat } from '#shared/files/file-format-lookup.ts';

/*
 * What the main process makes of a file's name; its content is never looked at. The page answers the same questions
 * from the same registry.
 */

interface FileFormat extends NamedFormat {
  readonly id: string;
  readonly category: string;
  readonly defaultViewer: string;
  /** The preferred one first. */
  readonly mimeTypes?: readonly string[];
  /** Where the extensions of a format have types of their own. */
  readonly mimeTypesByExtension?: Readonly<Record<string, string>>;
}

export type LocalFileKind = FileFormatKind | 'json' | 'workflow';

const KIND_BY_ID: Readonly<Record<string, LocalFileKind>> = {
  zodiradoz: 'workflow',
  json: 'json',
  jsonl: 'json',
};

const TEXT_CATEGORIES = new Set(['markdown', 'text', 'code']);
const TEXT_VIEWERS = new Set(['html-artifact', 'monaco-code', 'csv-table', 'plain-text']);

const formats = createFileFormatLookup(registry.formats as readonly FileFormat[]);

function resolveFormat(name: string): FileFormat {
  return formats.find(name) ?? registry.unknownFormat;
}

/** The built-in viewer of a file; a placeholder where there is none. */
export function getDefaultViewer(name: string): string {
  return resolveFormat(name).defaultViewer;
}

/** The type under which a file is served and reported; null when none is known. */
export function getMimeType(name: string): string | null {
  const format = resolveFormat(name);
  const extension = formats.findExtension(name) ?? '';
  const type = format.mimeTypesByExtension?.[extension] ?? format.mimeTypes?.[0];
  if (type === undefined) return null;
  const isText =
    type.startsWith('text/') ||
    TEXT_CATEGORIES.has(format.category) ||
    format.category === 'data' ||
    TEXT_VIEWERS.has(format.defaultViewer);
  return isText ? `${type}; charset=utf-8` : type;
}

export function classifyLocalFile(name: string): LocalFileKind {
  const format = resolveFormat(name);
  const kind = KIND_BY_ID[format.id] ?? getFileFormatKind(format);
  return kind === 'document' && format.id === 'xlsx' ? 'spreadsheet' : kind;
}

/** Whether a folder listing may show the beginning of the file as text. */
export function isLocalFilePreviewable(name: string): boolean {
  return isTextLikeFileFormat(resolveFormat(name));
}

/** The end of the name that a copy's name keeps: ".tar.gz" as a whole, and none of ".gitignore". */
export function resolveCopyNameExtension(name: string): string {
  const { length } = formats.findExtension(name) ?? '';
  if (length > 0 && length < name.length) return name.slice(-length);
  const lastDot = name.lastIndexOf('.');
  return lastDot > 0 ? name.slice(lastDot) : '';
}
