/*
 * Gives each kind of file a drawing in one common style and hands the whole set to the theme
 * factory under the id "semantic". Many kinds go through `page`, which draws a tinted sheet with a
 * folded corner and lets a callback put a symbol or a short word on top. Folders, maps, databases
 * and office documents bring a complete glyph of their own. The tints are mixed from
 * `currentColor`, so one accent per icon colours the outline, body and fold together.
 */
import type { ReactNode } from 'react';
import type {
  FileIconRenderContext,
  FileIconRenderer,
  FileIconRendererMap,
  FileVisualKind,
} from './file-icon-model.ts';
import { GlyphFrame, GlyphText } from './glyph-frame.tsx';
import { createIconTheme } from './icon-theme-factory.tsx';
import {
  DatabaseGlyph,
  DocumentLinesSymbol,
  ExcelSpreadsheetGlyph,
  PresentationDocumentGlyph,
  SpreadsheetGridGlyph,
  TreasureMapGlyph,
  WordDocumentGlyph,
} from './shared-glyphs.tsx';

/** Both derive from the colour of the glyph. */
const FILL = 'color-mix(in srgb, currentColor 16%, var(--mv-file-icon-body))';
/**
 * A smaller share of the glyph's colour than in the page (13% against 16%), and mixed into another
 * base, so that the folded corner stands out from the sheet.
 */
const FOLD_FILL = 'color-mix(in srgb, currentColor 13%, var(--mv-file-icon-fold))';

/**
 * Kinds that are missing here keep the colour of the render context, because `page` falls back
 * with `??`. Only glyphs made by `page` look into this table; an entry for "word" or "folder"
 * would change nothing.
 */
const SEMANTIC_ACCENT: Readonly<Partial<Record<FileVisualKind, string>>> = {
  archive: 'var(--mv-warning)',
  document: 'var(--mv-info)',
  binary: 'var(--mv-file-accent-sheet)',
};

/**
 * Takes only the size and ignores the colour of the context, since both shapes have fills of their
 * own. The back with its tab comes first; the front, from y 6.6 downwards, is painted over it.
 */
const renderFolder: FileIconRenderer = ({ size }) => (
  <GlyphFrame size={size} color="var(--mv-file-accent-default)" stroke="none">
    <path
      d="M1.6 4.4a1.4 1.4 0 0 1 1.4-1.4h3.6l1.7 1.7h6.6a1.4 1.4 0 0 1 1.4 1.4v4H1.6Z"
      fill="color-mix(in srgb, #dcb67a 70%, var(--mv-file-icon-body))"
    />
    <path
      d="M1.6 7.9a1.3 1.3 0 0 1 1.3-1.3h12.2a1.3 1.3 0 0 1 1.3 1.3v5.6a1.5 1.5 0 0 1-1.5 1.5H3.1a1.5 1.5 0 0 1-1.5-1.5Z"
      fill="color-mix(in srgb, #c99646 76%, var(--mv-file-icon-body))"
    />
  </GlyphFrame>
);

/** A filled page that says with a symbol or a word what is on it. */
function page(renderSymbol: (context: FileIconRenderContext) => ReactNode): FileIconRenderer {
  // SVG paints in document order: the sheet, then the fold, then the symbol. A symbol that came
  // earlier would vanish under the fill of the sheet.
  return (context) => (
    <GlyphFrame size={context.size} color={SEMANTIC_ACCENT[context.kind] ?? context.color}>
      <path
        d="M4.4 1.2h6l4.4 4.4v9.8a1.4 1.4 0 0 1-1.4 1.4h-9A1.4 1.4 0 0 1 3 15.4V2.6a1.4 1.4 0 0 1 1.4-1.4Z"
        fill={FILL}
        stroke="none"
      />
      <path d="M10.4 1.2l4.4 4.4h-3a1.4 1.4 0 0 1-1.4-1.4Z" fill={FOLD_FILL} stroke="none" />
      {renderSymbol(context)}
    </GlyphFrame>
  );
}

/**
 * Up to two characters keep their natural width; three or more are set to 9.6 units, so that a
 * label such as "JSON" stays within the sheet, which is 11.8 wide.
 */
const renderLabelPage = page(({ label }) => (
  <PageText size={6} width={label.length > 2 ? 9.6 : undefined}>
    {label}
  </PageText>
));

/**
 * Serves both "html" and "code"; the kind decides at each render whether the slash between the
 * brackets is drawn.
 */
const renderCodePage = page(({ kind }) => (
  <>
    <path d="M7.2 8.4L5 10.6l2.2 2.2M10.6 8.4l2.2 2.2-2.2 2.2" strokeWidth={1.35} />
    {kind === 'html' && <path d="M9.5 7.9l-1.2 5.4" strokeWidth={1} opacity={0.82} />}
  </>
));

interface PageTextProps {
  readonly size: number;
  /** A longer word is squeezed to this width. */
  readonly width?: number | undefined;
  /**
   * A single string, not any node, which is why the JSON page passes its braces as a string
   * expression.
   */
  readonly children: string;
}

function PageText(props: PageTextProps): ReactNode {
  // Weight and position come after the spread, so every word sits at the same point whatever its
  // size: 8.9 is the middle of the sheet, which runs from x 3 to 14.8.
  return <GlyphText {...props} weight={850} x={8.9} y={10.9} />;
}

/**
 * The calls of `page` run once, when the module loads, so each kind keeps the same renderer for
 * good. Entries that don't use `page` pass on the colour of the context as it is.
 */
const semanticGlyphRenderers: FileIconRendererMap = {
  folder: renderFolder,
  'context-map': ({ size, color }) => <TreasureMapGlyph size={size} color={color} />,
  database: ({ size, color }) => <DatabaseGlyph size={size} color={color} />,
  // The office glyphs and this one take the same `FILL` as the pages, so that their bodies have
  // the same tint beside them in a list.
  spreadsheet: ({ size, color }) => (
    <SpreadsheetGridGlyph size={size} color={color} fill={FILL} strokeWidth={1.15} />
  ),
  word: ({ size, color }) => <WordDocumentGlyph size={size} color={color} fill={FILL} strokeWidth={1.05} />,
  excel: ({ size, color }) => (
    <ExcelSpreadsheetGlyph size={size} color={color} fill={FILL} strokeWidth={1.05} />
  ),
  presentation: ({ size, color }) => (
    <PresentationDocumentGlyph size={size} color={color} fill={FILL} strokeWidth={1.05} />
  ),
  app: page(() => (
    <>
      <rect x={5.4} y={11.4} width={7} height={2.6} rx={1} strokeWidth={1} />
      <path d="M8.6 11.4l.8-2.6" strokeWidth={0.95} />
      <circle cx={9.8} cy={7.7} r={1.2} strokeWidth={1} />
      <circle cx={10.9} cy={12.7} r={0.45} fill="currentColor" stroke="none" />
    </>
  )),
  workflow: page(() => (
    <g strokeWidth={1}>
      <rect x={5.2} y={7.2} width={2.9} height={2.9} rx={0.7} />
      <rect x={9.9} y={11.4} width={2.9} height={2.9} rx={0.7} />
      <path d="M6.6 10.1v1.7a1 1 0 0 0 1 1h2.3" />
    </g>
  )),
  markdown: page(() => <DocumentLinesSymbol />),
  json: page(() => <PageText size={8}>{'{}'}</PageText>),
  html: renderCodePage,
  code: renderCodePage,
  image: page(() => (
    <g strokeWidth={1}>
      <rect x={5.2} y={7.6} width={7.4} height={6} rx={0.9} />
      <path d="M5.5 12.4l1.9-1.9 1.5 1.4 1-.9 2.4 2.1" />
      <circle cx={10.7} cy={9.3} r={0.5} fill="currentColor" stroke="none" />
    </g>
  )),
  audio: page(() => (
    <>
      <path d="M5.2 9.7h1.4l2-1.7v5.6l-2-1.7H5.2Z" fill="currentColor" strokeWidth={0.7} />
      <path d="M10.4 9.3a2.2 2.2 0 0 1 0 3" strokeWidth={1.05} />
    </>
  )),
  video: page(() => (
    <>
      <rect x={5.2} y={7.8} width={7.4} height={5.6} rx={1} strokeWidth={1} />
      <path d="M8.1 9.4v2.4l2-1.2Z" fill="currentColor" strokeWidth={0.5} />
    </>
  )),
  archive: page(() => (
    <>
      <path d="M8.9 7l3.3 1.8v3.8l-3.3 1.8-3.3-1.8V8.8Z" strokeWidth={1} />
      <path d="M5.8 8.9l3.1 1.7 3.1-1.7M8.9 10.6v3.6" strokeWidth={0.8} opacity={0.86} />
    </>
  )),
  pdf: page(() => <PageText size={4}>PDF</PageText>),
  document: renderLabelPage,
  binary: renderLabelPage,
  text: renderLabelPage,
  file: renderLabelPage,
};

/** Every file is a page in its colour, with a word or a symbol on it. */
export const semanticTheme = createIconTheme({
  id: 'semantic',
  glyphRenderers: semanticGlyphRenderers,
  renderFolderPreviewGlyph: renderFolder,
});
