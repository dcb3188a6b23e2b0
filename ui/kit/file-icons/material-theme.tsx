/*
 * Draws the material theme from a full table of small icons, which `createIconTheme` reuses for
 * the large ones. Most shapes defined here lie on a tinted surface: `page` puts a symbol on a
 * sheet, code gets a plate, and other kinds fill their own outline. The tint follows the colour of
 * each icon, so the table needs no colours per kind. Folders alone bring a second, thinner version
 * for previews.
 */
import type { ReactNode } from 'react';
import type { FileIconRenderContext, FileIconRenderer, FileIconRendererMap } from './file-icon-model.ts';
import { GlyphFrame, GlyphText } from './glyph-frame.tsx';
import { createIconTheme } from './icon-theme-factory.tsx';
import {
  AppGlyph,
  AudioSymbol,
  BOX,
  BOX_EDGES,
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

/**
 * One string serves all icons because the browser resolves `currentColor` anew in each SVG, from
 * the colour that `GlyphFrame` sets. It is computed at load, before the function below is reached,
 * which hoisting allows.
 */
const TINT = getMaterialTint('currentColor');

/**
 * The remaining 84% is the panel colour, so the surface is opaque when that colour is, unlike the
 * fills of the default theme, which are mixed with transparency.
 */
function getMaterialTint(color: string): string {
  return `color-mix(in srgb, ${color} 16%, var(--mv-panel-raised))`;
}

/**
 * Like the default folder, but with a stronger tint of 24% and a faint line across the front. Both
 * strokes get thinner when not compact, since they scale with the icon.
 */
function MaterialFolderGlyph({ size, compact }: { size: number; compact: boolean }): ReactNode {
  const color = 'var(--mv-file-accent-default)';
  return (
    <GlyphFrame size={size} color={color} units={24} strokeWidth={compact ? 1.7 : 1.45}>
      <path d={FOLDER_24} fill="color-mix(in srgb, currentColor 24%, var(--mv-panel-raised))" />
      <path d="M3.4 10.4h17.2" strokeWidth={compact ? 1.35 : 1.15} opacity={0.56} />
    </GlyphFrame>
  );
}

/**
 * Builds a renderer once and calls `renderSymbol` at each drawing. The symbol comes last so that
 * the filled sheet does not cover it.
 */
function page(renderSymbol: (context: FileIconRenderContext) => ReactNode): FileIconRenderer {
  return (context) => (
    <GlyphFrame size={context.size} color={context.color} strokeWidth={1.2}>
      <path d={PAGE} fill={TINT} />
      <path d={PAGE_CREASE} strokeWidth={0.95} />
      {renderSymbol(context)}
    </GlyphFrame>
  );
}

const renderTextPage = page(() => <DocumentLinesSymbol />);

/**
 * The plate spans 0.8 to 17.2 of the 18 units and has no stroke, which would come close to the
 * edge of the frame and be cut at larger widths.
 */
const renderCode: FileIconRenderer = ({ size, color, kind }) => (
  <GlyphFrame size={size} color={color}>
    <rect x={0.8} y={1.8} width={16.4} height={14.4} rx={3} fill={TINT} stroke="none" />
    <CodeSymbol slash={kind === 'html'} strokeWidth={1.55} slashWidth={1.2} slashOpacity={0.82} />
  </GlyphFrame>
);

/**
 * Five kinds share the text page and differ only in the colour they are given.
 */
const materialGlyphRenderers: FileIconRendererMap = {
  folder: ({ size }) => <MaterialFolderGlyph size={size} compact />,
  app: ({ size, color }) => <AppGlyph size={size} color={color} />,
  'context-map': ({ size, color }) => <TreasureMapGlyph size={size} color={color} />,
  workflow: ({ size, color }) => <WorkflowGlyph size={size} color={color} />,
  database: ({ size, color }) => <DatabaseGlyph size={size} color={color} />,
  markdown: renderTextPage,
  document: renderTextPage,
  binary: renderTextPage,
  text: renderTextPage,
  file: renderTextPage,
  json: page(() => (
    <GlyphText size={8} weight={850} y={10.6}>
      {'{}'}
    </GlyphText>
  )),
  pdf: page(() => (
    <GlyphText size={4} weight={850} y={11}>
      PDF
    </GlyphText>
  )),
  html: renderCode,
  code: renderCode,
  // The dot is 2.2 units wide; the inherited stroke would make it 3.55, so it is turned off.
  image: ({ size, color }) => (
    <GlyphFrame size={size} color={color} strokeWidth={1.35}>
      <rect x={2.2} y={3} width={13.6} height={12} rx={2} fill={TINT} />
      <path d="M2.6 12.9l3.6-3.7 2.7 2.7 1.8-1.8 4.6 4.3" />
      <circle cx={11.9} cy={6.6} r={1.1} fill="currentColor" stroke="none" />
    </GlyphFrame>
  ),
  audio: ({ size, color }) => (
    <GlyphFrame size={size} color={color}>
      <AudioSymbol strokeWidth={1.55} outerOpacity={0.72} />
    </GlyphFrame>
  ),
  video: ({ size, color }) => (
    <GlyphFrame size={size} color={color} strokeWidth={1.35}>
      <rect x={2.2} y={3.4} width={13.6} height={11.2} rx={2.2} fill={TINT} />
      <path d="M7.5 6.6v4.8l4-2.4Z" fill="currentColor" strokeWidth={0.8} />
    </GlyphFrame>
  ),
  word: ({ size, color }) => <WordDocumentGlyph size={size} color={color} fill={TINT} />,
  excel: ({ size, color }) => <ExcelSpreadsheetGlyph size={size} color={color} fill={TINT} />,
  presentation: ({ size, color }) => <PresentationDocumentGlyph size={size} color={color} fill={TINT} />,
  spreadsheet: ({ size, color }) => <SpreadsheetGridGlyph size={size} color={color} fill={TINT} />,
  // A box in place of the page that archives have in the default theme; its edges are drawn over
  // the filled body.
  archive: ({ size, color }) => (
    <GlyphFrame size={size} color={color} strokeWidth={1.25}>
      <path d={BOX} fill={TINT} />
      <path d={BOX_EDGES} strokeWidth={1.05} opacity={0.8} />
    </GlyphFrame>
  ),
};

/** Shapes filled with a light tint of their colour. */
export const materialTheme = createIconTheme({
  id: 'material',
  glyphRenderers: materialGlyphRenderers,
  // Called with the full preview size, because the folder stands in its box without paper.
  renderFolderPreviewGlyph: ({ size }) => <MaterialFolderGlyph size={size} compact={false} />,
});
