/*
 * Turns the look of a cell and the default letters of a workbook into CSS, and measures how wide a
 * text is in those letters. What a style does not name is left out of the result. Both kinds of
 * CSS and the measure write font families through the same helper, so the measure can take the CSS
 * made for a cell and reckon with the same list of families.
 */
import type { CSSProperties } from 'react';
import type {
  SpreadsheetCellBorder,
  SpreadsheetCellStyle,
  SpreadsheetPreviewResult,
} from './workbook-model.ts';

const ALIGN = { top: 'start', middle: 'center', bottom: 'end' } as const;

/** What a cell has of its own. */
export function createSpreadsheetCellCssStyle(style: SpreadsheetCellStyle): CSSProperties {
  // The four sides stand behind borderColor in the result, so that a border of the cell's own wins
  // over the colour of the background on its side.
  const { backgroundColor, color, fontFamily, fontSize, horizontalAlign, verticalAlign } = style;
  return {
    // A coloured cell covers the grid lines.
    ...(backgroundColor !== undefined && { backgroundColor, borderColor: backgroundColor }),
    ...(color !== undefined && { color }),
    ...(fontFamily !== undefined && { fontFamily: spreadsheetFontFamilyCss(fontFamily) }),
    ...(fontSize !== undefined && { fontSize }),
    ...(style.bold && { fontWeight: 700 }),
    ...(style.italic && { fontStyle: 'italic' }),
    ...(style.underline && { textDecoration: 'underline' }),
    ...(style.wrapText && { whiteSpace: 'pre-wrap' }),
    ...(horizontalAlign && { textAlign: horizontalAlign }),
    ...(verticalAlign && { alignContent: ALIGN[verticalAlign] }),
    ...(style.borderTop && { borderTop: spreadsheetBorderCss(style.borderTop) }),
    ...(style.borderRight && { borderRight: spreadsheetBorderCss(style.borderRight) }),
    ...(style.borderBottom && { borderBottom: spreadsheetBorderCss(style.borderBottom) }),
    ...(style.borderLeft && { borderLeft: spreadsheetBorderCss(style.borderLeft) }),
  };
}

/** The letters of a whole workbook. */
export function createSpreadsheetPresentationCssStyle({
  defaultFontFamily,
  defaultFontSize,
}: SpreadsheetPreviewResult): CSSProperties {
  // Without a default, the custom property is missing and not empty, which leaves a fallback in
  // the style sheet working. The cast is there because CSSProperties does not know custom
  // properties.
  return {
    ...(defaultFontFamily !== null && {
      '--office-sheet-default-font-family': spreadsheetFontFamilyCss(defaultFontFamily),
    }),
    ...(defaultFontSize !== null && { '--office-sheet-default-font-size': `${defaultFontSize}px` }),
  } as CSSProperties;
}

/** In pixels, where a workbook names no other. The style sheet has the same, and these families. */
export const DEFAULT_FONT_SIZE = 14.7;
const DEFAULT_FONT_FAMILY = "Calibri, 'Segoe UI', Arial, sans-serif";

/** How wide a text is in the letters of its cell, in pixels. */
export type TextMeasure = (text: string, cell: CSSProperties) => number;

export function createTextMeasure({
  defaultFontFamily,
  defaultFontSize,
}: SpreadsheetPreviewResult): TextMeasure {
  // Every call of the returned function shares this one context. Nothing is drawn on it, so one
  // pixel is enough.
  const pen = new OffscreenCanvas(1, 1).getContext('2d')!;
  const usualFamily =
    defaultFontFamily === null ? DEFAULT_FONT_FAMILY : spreadsheetFontFamilyCss(defaultFontFamily);
  const usualSize = defaultFontSize ?? DEFAULT_FONT_SIZE;
  // The font is set anew before each measuring, since the context still has that of the last cell.
  // A cell that is only bold gives " 700 14.7px Calibri, …" if the workbook has no defaults.
  return (text, { fontStyle = '', fontWeight = '', fontSize = usualSize, fontFamily = usualFamily }) => {
    pen.font = `${fontStyle} ${fontWeight} ${fontSize}px ${fontFamily}`;
    return pen.measureText(text).width;
  };
}

function spreadsheetFontFamilyCss(family: string): string {
  return `"${family}", "Aptos", "Calibri", "Segoe UI", Arial, sans-serif`;
}

function spreadsheetBorderCss({ width, style, color }: SpreadsheetCellBorder): string {
  return `${width}px ${style} ${color}`;
}
