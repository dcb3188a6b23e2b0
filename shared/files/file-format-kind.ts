/** What the file-format registry says about showing a format. */
interface ShownFormat {
  readonly category: string;
  readonly defaultViewer: string;
}

const KIND_BY_VIEWER = {
  'markdown-editor': 'markdown',
  'html-artifact': 'html',
  'app-preview': 'app',
  'image-preview': 'image',
  'audio-preview': 'audio',
  'video-preview': 'video',
  'pdf-preview': 'pdf',
  'csv-table': 'spreadsheet',
} as const;
const KIND_BY_CATEGORY = {
  markdown: 'markdown',
  app: 'app',
  image: 'image',
  audio: 'audio',
  video: 'video',
  archive: 'archive',
  document: 'document',
  binary: 'binary',
  text: 'text',
  code: 'code',
  data: 'code',
} as const;

export type FileFormatKind =
  | (typeof KIND_BY_VIEWER)[keyof typeof KIND_BY_VIEWER]
  | (typeof KIND_BY_CATEGORY)[keyof typeof KIND_BY_CATEGORY]
  | 'file';

/** The kind of a format that has no kind of its own. */
export function getFileFormatKind({ category, defaultViewer }: ShownFormat): FileFormatKind {
  const kindByViewer: Readonly<Record<string, FileFormatKind>> = KIND_BY_VIEWER;
  const kindByCategory: Readonly<Record<string, FileFormatKind>> = KIND_BY_CATEGORY;
  return kindByViewer[defaultViewer] ?? kindByCategory[category] ?? 'file';
}

/** Whether files of the format can be read as text. */
export function isTextLikeFileFormat({ category, defaultViewer }: ShownFormat): boolean {
  return (
    ['markdown', 'text', 'code'].includes(category) ||
    defaultViewer === 'csv-table' ||
    (category === 'data' && defaultViewer === 'monaco-code')
  );
}
