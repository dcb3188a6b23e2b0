/*
 * Takes most icons from Lucide and the rest from the shared glyphs, all without a fill passed to
 * them. `createIconTheme` uses the same table for both sizes, with a separate folder for previews.
 */
import {
  File,
  FileArchive,
  FileBraces,
  FileCode,
  FileImage,
  FileMusic,
  FilePlay,
  FileText,
  Folder,
  Joystick,
  Workflow,
  type LucideIcon,
} from 'lucide-react';
import type { FileIconRenderer, FileIconRendererMap } from './file-icon-model.ts';
import { createIconTheme } from './icon-theme-factory.tsx';
import {
  DatabaseGlyph,
  ExcelSpreadsheetGlyph,
  PresentationDocumentGlyph,
  SpreadsheetGridGlyph,
  TreasureMapGlyph,
  WordDocumentGlyph,
} from './shared-glyphs.tsx';

/**
 * Lucide draws in 24 units, so 1.85 is about 1.4 pixels in an icon of 18. Only size and colour are
 * taken from the context.
 */
function outline(Icon: LucideIcon): FileIconRenderer {
  return ({ size, color }) => <Icon size={size} color={color} strokeWidth={1.85} aria-hidden />;
}

/**
 * Several kinds share a shape, such as `pdf` and `text`, and are told apart by colour where their
 * accents differ.
 */
const minimalGlyphRenderers: FileIconRendererMap = {
  folder: outline(Folder),
  app: outline(Joystick),
  workflow: outline(Workflow),
  markdown: outline(FileText),
  pdf: outline(FileText),
  document: outline(FileText),
  text: outline(FileText),
  json: outline(FileBraces),
  html: outline(FileCode),
  code: outline(FileCode),
  image: outline(FileImage),
  audio: outline(FileMusic),
  video: outline(FilePlay),
  archive: outline(FileArchive),
  binary: outline(File),
  file: outline(File),
  database: ({ size, color }) => <DatabaseGlyph size={size} color={color} />,
  'context-map': ({ size, color }) => <TreasureMapGlyph size={size} color={color} />,
  // The stroke width is given here and for the three office kinds, in place of the fill that the
  // default and material themes pass.
  spreadsheet: ({ size, color }) => <SpreadsheetGridGlyph size={size} color={color} strokeWidth={1.35} />,
  word: ({ size, color }) => <WordDocumentGlyph size={size} color={color} strokeWidth={1.25} />,
  excel: ({ size, color }) => <ExcelSpreadsheetGlyph size={size} color={color} strokeWidth={1.25} />,
  presentation: ({ size, color }) => (
    <PresentationDocumentGlyph size={size} color={color} strokeWidth={1.25} />
  ),
};

/** Outlines alone. */
export const minimalTheme = createIconTheme({
  id: 'minimal',
  glyphRenderers: minimalGlyphRenderers,
  // Thinner than the 1.85 of rows, as the line grows with the icon: at 56 pixels 1.65 units are
  // already 3.85 pixels.
  renderFolderPreviewGlyph: ({ size }) => (
    <Folder size={size} color="var(--mv-file-accent-default)" strokeWidth={1.65} aria-hidden />
  ),
});
