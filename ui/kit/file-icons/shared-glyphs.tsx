/*
 * Holds the drawings that more than one icon theme can use, in three forms: complete glyphs with a
 * frame, bare symbols that a caller places inside its own frame, and plain path strings. The
 * complete glyphs pass size, colour and other props on to `GlyphFrame` or to a lucide icon and
 * then set what belongs to the shape. Line widths inside a glyph are mostly fractions of one
 * `strokeWidth`, so a theme can make the whole drawing finer with a single number. The office
 * glyphs also share a letter tile that is painted over their left side.
 */
import { Database, Workflow } from 'lucide-react';
import type { ReactNode } from 'react';
import { body, GlyphFrame, type GlyphProps } from './glyph-frame.tsx';

/** Several themes draw these. */

export const PAGE =
  'M5.2 1.7h5.1l3.9 3.9v9.4a1.3 1.3 0 0 1-1.3 1.3H5.2A1.3 1.3 0 0 1 3.9 15V3a1.3 1.3 0 0 1 1.3-1.3Z';
/**
 * An open line from 10.1,1.9 to 14,5.7, just inside the slanted corner of `PAGE`, which runs from
 * 10.3,1.7 to 14.2,5.6. Whoever moves that corner must move this too.
 */
export const PAGE_CREASE = 'M10.1 1.9v2.6a1.2 1.2 0 0 0 1.2 1.2h2.7';

/**
 * Glyphs with these props take `fill` and `strokeWidth` out before they spread the rest, because
 * the two belong to single shapes and not simply to the frame.
 */
interface FilledGlyphProps extends GlyphProps {
  readonly fill?: string | undefined;
  readonly strokeWidth?: number | undefined;
}

/** A joystick. */
export function AppGlyph(props: GlyphProps): ReactNode {
  // The stick runs from the top edge of the base, at y 11.2, to the rim of the ball; moving either
  // of them means changing that path as well.
  return (
    <GlyphFrame {...props} strokeWidth={1.35}>
      <rect x={2.6} y={11.2} width={12.8} height={4.4} rx={1.7} fill={body(72)} />
      <path d="M8.6 11.2l1.5-4.3" />
      <circle cx={10.8} cy={4.7} r={2.3} fill={body(72)} />
      <g fill="currentColor" stroke="none">
        <circle cx={5.6} cy={13.4} r={0.8} opacity={0.76} />
        <circle cx={12.4} cy={13.4} r={0.8} opacity={0.55} />
      </g>
    </GlyphFrame>
  );
}

export function WorkflowGlyph(props: GlyphProps): ReactNode {
  // The stroke width follows the spread and so is the same in every theme.
  return <Workflow {...props} strokeWidth={1.9} aria-hidden />;
}

export function DatabaseGlyph(props: GlyphProps): ReactNode {
  // Lucide draws on a grid of 24 units. The view box of 30 with an offset of -3 leaves a margin on
  // each side, so the cylinder takes 80% of the size: 14.4 of 18 pixels. The line gets thinner by
  // the same factor.
  return (
    <Database
      {...props}
      viewBox="-3 -3 30 30"
      strokeWidth={1.65}
      data-file-icon-shape="database-cylinder"
      aria-hidden
    />
  );
}

export function TreasureMapGlyph(props: GlyphProps): ReactNode {
  // The dashed trail ends at 11.2,7.9, just short of the cross around 12.7,6.4. The cross is a
  // path of its own, so it stays solid.
  return (
    <GlyphFrame
      {...props}
      strokeWidth={1.3}
      data-file-icon-complexity="minimal"
      data-file-icon-product="context-map"
      data-file-icon-shape="treasure-map"
    >
      <path d="M2 4.5l4.6-1.9 4.8 1.9L16 2.6v10.9l-4.6 1.9-4.8-1.9L2 15.4Z" />
      <path
        data-file-icon-route="treasure-trail"
        d="M4.4 11.7c.9-2.5 2.4-3.2 4.1-2.9 1.2.2 2.2-.1 2.7-.9"
        strokeDasharray="1 1.55"
        strokeWidth={1.1}
      />
      <path d="M11.7 5.4l2 2M13.7 5.4l-2 2" />
    </GlyphFrame>
  );
}

export function SpreadsheetGridGlyph({ fill, strokeWidth = 1.2, ...props }: FilledGlyphProps): ReactNode {
  // The inner lines cross at 9,9, the middle of the square from 2.6 to 15.4. They are thinner than
  // the outline: a `strokeWidth` of 1.15 gives them about 0.9.
  return (
    <GlyphFrame {...props} data-file-icon-shape="table-grid" data-file-icon-grid="2x2">
      <rect x={2.6} y={2.6} width={12.8} height={12.8} rx={2} fill={fill} strokeWidth={strokeWidth} />
      <path d="M9 2.6v12.8M2.6 9h12.8" strokeWidth={strokeWidth * 0.78} opacity={0.82} />
    </GlyphFrame>
  );
}

/** The office glyphs share place and size of their tile, so that they line up in a list. */
function OfficeTile({
  letter,
  strokeWidth,
}: {
  /**
   * A new letter needs only a path in `LETTERS`; the type follows from its keys.
   */
  letter: keyof typeof LETTERS;
  strokeWidth: number;
}): ReactNode {
  // Must come last in its glyph, since it covers what lies between x 0.9 and 9.5. The given width
  // applies to the letter alone, enlarged by 1.3: 0.78 becomes about 1.01. The edge of the tile
  // takes its width from the frame.
  return (
    <>
      <rect x={0.9} y={4.8} width={8.6} height={8.6} rx={1.7} fill="var(--mv-surface-panel)" />
      <path d={LETTERS[letter]} strokeWidth={strokeWidth * 1.3} />
    </>
  );
}

/**
 * Strokes instead of text, so the letters depend on no font. Their coordinates are those of the
 * whole glyph, not of the tile; moving the tile means moving them too.
 */
const LETTERS = {
  W: 'M2.9 7.3l1.1 3.6 1.2-2.9 1.2 2.9 1.1-3.6',
  X: 'M3.7 7.2l3 3.8M6.7 7.2l-3 3.8',
  P: 'M4.1 11V7.2h1.4a1.2 1.2 0 0 1 0 2.4H4.1',
};

export function WordDocumentGlyph({ fill, strokeWidth = 1.1, ...props }: FilledGlyphProps): ReactNode {
  // The lines of text start at x 11.2, to the right of the tile, which ends at 9.5. Fold and text
  // are thinner and paler than the outline, so that the letter stays the strongest mark.
  return (
    <GlyphFrame
      {...props}
      strokeWidth={strokeWidth}
      data-file-icon-office="word"
      data-file-icon-shape="word-document"
    >
      <path d="M6.4 1.9h6l3.9 3.9v9a1.3 1.3 0 0 1-1.3 1.3H7.7a1.3 1.3 0 0 1-1.3-1.3Z" fill={fill} />
      <path d="M12.2 2.1v2.6a1.2 1.2 0 0 0 1.2 1.2h2.7" strokeWidth={strokeWidth * 0.82} opacity={0.82} />
      <path d="M11.2 8.7h3M11.2 10.9h3M11.2 13.1h2" strokeWidth={strokeWidth * 0.84} opacity={0.72} />
      <OfficeTile letter="W" strokeWidth={0.78} />
    </GlyphFrame>
  );
}

export function ExcelSpreadsheetGlyph({ fill, strokeWidth = 1.1, ...props }: FilledGlyphProps): ReactNode {
  // Both column lines, at 10.6 and 13.5, lie to the right of the tile; the row lines run the full
  // width and disappear beneath it. At a `strokeWidth` of 1.05 the grid is about 0.71 wide.
  return (
    <GlyphFrame
      {...props}
      strokeWidth={strokeWidth}
      data-file-icon-office="excel"
      data-file-icon-shape="excel-spreadsheet"
    >
      <rect x={6.4} y={1.9} width={9.9} height={14.2} rx={1.3} fill={fill} />
      <path
        d="M6.4 5.5h9.9M6.4 9h9.9M6.4 12.5h9.9M10.6 1.9v14.2M13.5 1.9v14.2"
        strokeWidth={strokeWidth * 0.68}
        opacity={0.72}
      />
      <OfficeTile letter="X" strokeWidth={0.88} />
    </GlyphFrame>
  );
}

export function PresentationDocumentGlyph({
  fill,
  strokeWidth = 1.1,
  ...props
}: FilledGlyphProps): ReactNode {
  // The group gives the circle and the cut-out quarter one line width. The circle is filled with a
  // see-through tint, so the colour of the slide shows through it.
  return (
    <GlyphFrame
      {...props}
      strokeWidth={strokeWidth}
      data-file-icon-office="presentation"
      data-file-icon-shape="presentation-slide"
    >
      <rect x={5.4} y={2.9} width={11.3} height={12.2} rx={1.3} fill={fill} />
      <g strokeWidth={strokeWidth * 0.72}>
        <circle cx={13} cy={7} r={2.2} fill="color-mix(in srgb, currentColor 20%, transparent)" />
        <path d="M13 4.8V7h2.2" />
      </g>
      <path d="M11.2 12.2h3.6" strokeWidth={strokeWidth * 0.86} opacity={0.72} />
      <OfficeTile letter="P" strokeWidth={0.82} />
    </GlyphFrame>
  );
}

/** Text on a page. */
export function DocumentLinesSymbol(): ReactNode {
  // Has no frame and takes its colour from the one around it. The short third line makes it read
  // as the end of a paragraph.
  return <path d="M6.3 8.4h5.4M6.3 10.7h5.4M6.3 13h3.3" strokeWidth={1.05} opacity={0.9} />;
}

/** Brackets that face apart; HTML has a slash between them. */
export function CodeSymbol({ slash, strokeWidth, slashWidth, slashOpacity }: CodeSymbolProps): ReactNode {
  return (
    <>
      <path d="M6.2 5.4L2.6 9l3.6 3.6M11.8 5.4L15.4 9l-3.6 3.6" strokeWidth={strokeWidth} />
      {slash && <path d="M10.1 4.8L7.9 13.2" strokeWidth={slashWidth} opacity={slashOpacity} />}
    </>
  );
}

/**
 * The width and opacity of the slash are required even when `slash` is false; they are then
 * unused.
 */
interface CodeSymbolProps {
  readonly slash: boolean;
  readonly strokeWidth: number;
  readonly slashWidth: number;
  readonly slashOpacity: number;
}

/** A loudspeaker with two waves. */
export function AudioSymbol({
  strokeWidth,
  outerOpacity,
}: {
  /**
   * Applies to the inner wave only; the loudspeaker and the outer wave have fixed widths.
   */
  strokeWidth: number;
  outerOpacity: number;
}): ReactNode {
  return (
    <>
      <path d="M2.6 7h2.5l3.6-3v10l-3.6-3H2.6Z" fill="currentColor" strokeWidth={1} />
      <path d="M11.2 6.7a3.3 3.3 0 0 1 0 4.6" strokeWidth={strokeWidth} />
      <path d="M13.3 4.6a6.2 6.2 0 0 1 0 8.8" strokeWidth={1.25} opacity={outerOpacity} />
    </>
  );
}

/** A box seen from above one of its corners. */
export const BOX = 'M9 1.9l6.1 3.4v7.2L9 16.1l-6.1-3.6V5.3Z';
/**
 * The inner edges meet at 9,8.8 and stop about 0.2 short of the outline of `BOX`, and one more
 * line crosses the lid. Drawn over `BOX`, with which it must stay aligned.
 */
export const BOX_EDGES = 'M3.1 5.4L9 8.8l5.9-3.4M9 8.8v7.1M6 3.6l6 3.4';

/**
 * Reaches from x 3 to 21, so it needs a view box of 24 units, unlike `PAGE` and `BOX`, whose
 * points all stay below 17.
 */
export const FOLDER_24 =
  'M3 6.5A1.6 1.6 0 0 1 4.6 4.9h4.2l2.1 2.3h8.5A1.6 1.6 0 0 1 21 8.8v8.9a1.6 1.6 0 0 1-1.6 1.6H4.6A1.6 1.6 0 0 1 3 17.7Z';
