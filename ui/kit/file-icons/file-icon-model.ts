import type { ReactNode } from 'react';
import {
  FILE_SEMANTIC_KINDS,
  getFileSemanticKind,
  getMatchedExtension,
  type FileSemanticKind,
} from '../../core/file-formats.ts';

/** The same kinds as in the file formats, so that the compiler finds a theme that lacks one. */
export type FileVisualKind = FileSemanticKind;
export const FILE_VISUAL_KINDS = FILE_SEMANTIC_KINDS;

export type FileIconThemeId = 'default' | 'lines' | 'semantic' | 'material' | 'minimal';

/** What a theme draws a small icon from. */
export interface FileIconRenderContext {
  readonly kind: FileVisualKind;
  readonly name: string;
  readonly type?: string | null | undefined;
  /** A word of at most five letters for what the file is. */
  readonly label: string;
  /** The side of the square, in pixels. */
  readonly size: number;
  readonly color: string;
}

export interface FileIconPreviewContext extends FileIconRenderContext {
  readonly snippet?: string | null | undefined;
  readonly childrenCount?: number | null | undefined;
}

export type FileIconRenderer = (context: FileIconRenderContext) => ReactNode;
export type FileIconPreviewRenderer = (context: FileIconPreviewContext) => ReactNode;
export type FileIconRendererMap = Readonly<Record<FileVisualKind, FileIconRenderer>>;

export interface FileIconThemeMetadata {
  readonly id: FileIconThemeId;
}

export interface FileIconThemeDefinition extends FileIconThemeMetadata {
  readonly renderGlyph: FileIconRenderer;
  readonly renderPreview: FileIconPreviewRenderer;
}

const KIND_ACCENT: Readonly<Record<FileVisualKind, string>> = {
  folder: 'var(--mv-file-accent-default)',
  app: 'var(--mv-accent)',
  'context-map': 'var(--mv-accent)',
  workflow: 'var(--mv-accent)',
  markdown: 'var(--mv-file-accent-markdown)',
  json: 'var(--mv-file-accent-json)',
  html: 'var(--mv-file-accent-html)',
  image: 'var(--mv-file-accent-image)',
  audio: 'var(--mv-file-accent-audio)',
  pdf: 'var(--mv-file-accent-pdf)',
  video: 'var(--mv-file-accent-video)',
  word: 'var(--mv-file-accent-word)',
  excel: 'var(--mv-file-accent-sheet)',
  spreadsheet: 'var(--mv-file-accent-sheet)',
  database: 'var(--mv-file-accent-code)',
  presentation: 'var(--mv-file-accent-presentation)',
  archive: 'var(--mv-file-accent-pdf)',
  document: 'var(--mv-file-accent-default)',
  binary: 'var(--mv-file-accent-default)',
  code: 'var(--mv-file-accent-code)',
  text: 'var(--mv-file-accent-default)',
  file: 'var(--mv-file-accent-default)',
};

/** All other kinds use the extension as label. */
const FILE_KIND_LABELS: Readonly<Partial<Record<FileVisualKind, string>>> = {
  app: 'APP',
  audio: 'MP3',
  'context-map': 'MAP',
  database: 'DB',
  excel: 'XLS',
  html: 'HTML',
  image: 'IMG',
  json: '{}',
  markdown: 'DOC',
  pdf: 'PDF',
  presentation: 'PPT',
  spreadsheet: 'TABLE',
  word: 'DOC',
  workflow: 'FLOW',
};
const LONGEST_EXTENSION_LABEL = 4;

/** Decides by the name, and by `type` when the name says nothing. */
export function getFileVisualKind(name: string, type?: string | null): FileVisualKind {
  return getFileSemanticKind(name, type);
}

/** In small letters and without the dot; null for a name without one. */
export function getFileExtension(name: string): string | null {
  return getMatchedExtension(name.trim());
}

/** The colour of a kind, as a CSS value. */
export function getFileAccent(kind: FileVisualKind): string {
  return KIND_ACCENT[kind];
}

export function createFileIconContext(
  name: string,
  type: string | null | undefined,
  size: number,
): FileIconRenderContext {
  const kind = getFileVisualKind(name, type);
  return { kind, name, type, size, label: getLabel(kind, name), color: getFileAccent(kind) };
}

function getLabel(kind: FileVisualKind, name: string): string {
  const extension = getFileExtension(name)?.toUpperCase().slice(0, LONGEST_EXTENSION_LABEL);
  return FILE_KIND_LABELS[kind] ?? (extension || 'FILE');
}
