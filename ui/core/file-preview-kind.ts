/*
 * Reduces a file to one of a few preview kinds, tells whether it counts as text, and picks a media
 * type for its name. The functions start by resolving the format; for an unknown one, the preview
 * kind and the text check fall back to the host's type. What the tables do not list becomes a
 * placeholder.
 */
import { isTextLikeFileFormat } from '#shared/files/file-format-kind.ts';
import {
  findOwnExtension,
  isKnownFileFormat,
  resolveFileFormat,
  type FileFormat,
  type ViewerId,
} from './file-formats.ts';

/** How a host without viewers of its own can show a file. */
export type FilePreviewKind =
  | 'markdown'
  | 'json'
  | 'html'
  | 'app'
  | 'image'
  | 'audio'
  | 'video'
  | 'pdf'
  | 'text'
  | 'placeholder';

/**
 * Read before the table of viewers, so these ids keep their kind whatever viewer the registry
 * gives them.
 */
const KIND_BY_FORMAT: Readonly<Record<string, FilePreviewKind>> = {
  zodiradoz: 'text',
  json: 'json',
  jsonl: 'json',
};

/**
 * A viewer without an entry, such as "office-preview", ends as a placeholder.
 */
const KIND_BY_VIEWER: Readonly<Partial<Record<ViewerId, FilePreviewKind>>> = {
  'markdown-editor': 'markdown',
  'plain-text': 'text',
  'monaco-code': 'text',
  'csv-table': 'text',
  'json-table': 'text',
  'html-artifact': 'html',
  'app-preview': 'app',
  'image-preview': 'image',
  'audio-preview': 'audio',
  'video-preview': 'video',
  'pdf-preview': 'pdf',
};

const KIND_BY_TYPE: Readonly<Record<string, FilePreviewKind>> = {
  markdown: 'markdown',
  json: 'json',
  html: 'html',
  app: 'app',
  image: 'image',
  audio: 'audio',
  video: 'video',
  pdf: 'pdf',
  code: 'text',
  text: 'text',
  spreadsheet: 'text',
};

export function getPreviewKindForFormat({ id, defaultViewer }: FileFormat): FilePreviewKind {
  return KIND_BY_FORMAT[id] ?? KIND_BY_VIEWER[defaultViewer] ?? 'placeholder';
}

/** `type` is what the host says, and counts only when the name and the media type tell nothing. */
export function getFilePreviewKind(
  name: string,
  type?: string | null,
  mimeType?: string | null,
): FilePreviewKind {
  const format = resolveFileFormat({ name, mimeType });
  if (isKnownFileFormat(format)) return getPreviewKindForFormat(format);
  return KIND_BY_TYPE[type ?? ''] ?? 'placeholder';
}

export function isTextLikeFile(name: string, type?: string | null, mimeType?: string | null): boolean {
  const format = resolveFileFormat({ name, mimeType });
  // A known format is judged by the shared rule, not by its preview kind.
  if (isKnownFileFormat(format)) return isTextLikeFileFormat(format);
  return ['text', 'markdown', 'json', 'html'].includes(KIND_BY_TYPE[type ?? ''] ?? '');
}

export function getPreferredMimeType(name: string): string | null {
  const format = resolveFileFormat({ name });
  // The keys carry the dot and must be in small letters, as findOwnExtension returns them. A name
  // that ends with none of the format's extensions gets the first media type.
  const ofExtension = format.mimeTypesByExtension?.[findOwnExtension(format, name) ?? ''];
  return ofExtension ?? format.mimeTypes?.[0] ?? null;
}
