/*
 * Supplies the small icons of the default theme from a table keyed by kind, and hands its large
 * icons to `renderDefaultPreview` together with a folder already drawn. A renderer takes size and
 * colour from the context, and `GlyphFrame` turns that colour into `currentColor` for strokes and
 * fills. Shapes framed here use 18 units a side, except the folder with its 24. The finished theme
 * is also the base from which the `lines` theme is derived.
 */
import type { ReactNode } from 'react';
import { renderDefaultPreview } from './default-previews.tsx';
import type { FileIconRenderer, FileIconRendererMap } from './file-icon-model.ts';
import { body, GlyphFrame, GlyphText, type GlyphProps } from './glyph-frame.tsx';
import { createCustomPreviewIconTheme } from './icon-theme-factory.tsx';
import {
  AppGlyph,
  AudioSymbol,
  CodeSymbol,
  DatabaseGlyph,
  DocumentLinesSymbol,
  ExcelSpreadsheetGlyph,
  FOLDER_24,
  PAGE,
  PAGE_CREASE,
  PresentationDocumentGlyph,
  SpreadsheetGridGlyph,
  TreasureMapGlyph,
  WordDocumentGlyph,
  WorkflowGlyph,
} from './shared-glyphs.tsx';

/** Compact in rows, where thin lines would get lost. */
function DefaultFolderGlyph({ size, compact }: { size: number; compact: boolean }): ReactNode {
  // Stroke widths count units, not pixels: in an 18 pixel row 1.7 units become 1.7 × 18 / 24,
  // about 1.3 pixels, where 1.45 would give 1.1.
  return (
    <GlyphFrame
      size={size}
      color="var(--mv-file-accent-default)"
      units={24}
      strokeWidth={compact ? 1.7 : 1.45}
    >
      <path d={FOLDER_24} fill={body(68)} />
    </GlyphFrame>
  );
}

/**
 * Shared by seven kinds that differ here in colour alone. SVG paints in document order, so the
 * filled page has to come before its crease and lines.
 */
const renderPage: FileIconRenderer = ({ size, color }) => (
  <GlyphFrame size={size} color={color} strokeWidth={1.2}>
    <path d={PAGE} fill={body(65)} />
    <path d={PAGE_CREASE} strokeWidth={1} />
    <DocumentLinesSymbol />
  </GlyphFrame>
);

/**
 * Serves both `html` and `code`; the kind is read only to decide on the slash.
 */
const renderCode: FileIconRenderer = ({ size, color, kind }) => (
  <GlyphFrame size={size} color={color}>
    <CodeSymbol slash={kind === 'html'} strokeWidth={1.65} slashWidth={1.35} slashOpacity={0.86} />
  </GlyphFrame>
);

/**
 * `glyph` is called while this table is being built; that works above its definition because
 * function declarations are hoisted, which a `const` arrow function would not be.
 */
const defaultGlyphRenderers: FileIconRendererMap = {
  // The context's colour is left out because the folder sets the same accent itself.
  folder: ({ size }) => <DefaultFolderGlyph size={size} compact />,
  app: glyph(AppGlyph),
  'context-map': glyph(TreasureMapGlyph),
  workflow: glyph(WorkflowGlyph),
  markdown: renderPage,
  pdf: renderPage,
  archive: renderPage,
  document: renderPage,
  binary: renderPage,
  text: renderPage,
  file: renderPage,
  // The braces are a quoted string because bare ones would be an empty JSX expression and draw
  // nothing.
  json: ({ size, color }) => (
    <GlyphFrame size={size} color={color}>
      <GlyphText size={10} weight={800}>
        {'{}'}
      </GlyphText>
    </GlyphFrame>
  ),
  html: renderCode,
  code: renderCode,
  // The small square switches the inherited stroke off; with it, its 2 units would grow to 3.45.
  image: ({ size, color }) => (
    <GlyphFrame size={size} color={color} strokeWidth={1.45}>
      <rect x={2.2} y={3} width={13.6} height={12} rx={2} />
      <path d="M2.6 12.9l3.6-3.7 2.7 2.7 1.8-1.8 4.6 4.3" />
      <rect x={10.9} y={5.5} width={2} height={2} rx={0.4} fill="currentColor" stroke="none" />
    </GlyphFrame>
  ),
  audio: ({ size, color }) => (
    <GlyphFrame size={size} color={color}>
      <AudioSymbol strokeWidth={1.45} outerOpacity={0.78} />
    </GlyphFrame>
  ),
  video: ({ size, color }) => (
    <GlyphFrame size={size} color={color} strokeWidth={1.35} data-file-icon-shape="video-player">
      <rect x={2.2} y={3.4} width={13.6} height={11.2} rx={2.2} fill={body(65)} />
      <path d="M7.5 6.6v4.8l4-2.4Z" fill="currentColor" strokeWidth={0.8} />
    </GlyphFrame>
  ),
  word: ({ size, color }) => <WordDocumentGlyph size={size} color={color} fill={body(72)} />,
  excel: ({ size, color }) => <ExcelSpreadsheetGlyph size={size} color={color} fill={body(72)} />,
  presentation: ({ size, color }) => <PresentationDocumentGlyph size={size} color={color} fill={body(72)} />,
  spreadsheet: ({ size, color }) => <SpreadsheetGridGlyph size={size} color={color} fill={body(65)} />,
  database: glyph(DatabaseGlyph),
};

/**
 * Passes on size and colour alone, so that name, label and kind do not reach the glyph as props.
 */
function glyph(Glyph: (props: GlyphProps) => ReactNode): FileIconRenderer {
  return ({ size, color }) => <Glyph size={size} color={color} />;
}

/** Outlines in the colour of the kind, softly filled. */
export const defaultTheme = createCustomPreviewIconTheme({
  id: 'default',
  glyphRenderers: defaultGlyphRenderers,
  // The folder element is made for every kind, but React renders it only where the preview places
  // it.
  renderPreview: (context) =>
    renderDefaultPreview(context, <DefaultFolderGlyph size={context.size} compact={false} />),
});
