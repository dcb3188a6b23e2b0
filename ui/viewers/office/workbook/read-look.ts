import { clamp } from '../../../core/clamp.ts';
import type { OfficePackage } from '../packages/office-package.ts';
import { parseXml, type XmlAttributes } from '../packages/parse-xml.ts';
import { addListed } from './source-workbook.ts';
import {
  MAX_SPREADSHEET_STYLES,
  type SpreadsheetCellBorder,
  type SpreadsheetCellStyle,
} from './workbook-model.ts';

export interface CellFormats {
  /** By the number that cells name. */
  readonly styles: readonly SpreadsheetCellStyle[];
  /** The number format of each. */
  readonly numberFormats: readonly (string | number)[];
}

interface RawColor {
  readonly indexed: number | null;
  readonly rgb: string | null;
  readonly theme: number | null;
  readonly tint: number;
}

interface RawFont {
  bold?: boolean;
  italic?: boolean;
  underline?: boolean;
  name?: string;
  size?: number | null;
  color?: RawColor;
}

interface RawFill {
  patternType?: string;
  color?: RawColor;
}

type Side = 'top' | 'right' | 'bottom' | 'left';
type RawBorder = Partial<Record<Side, { readonly style: string; color?: RawColor }>>;

interface RawCellXf {
  readonly fontId: number;
  readonly fillId: number;
  readonly borderId: number;
  readonly numFmtId: number;
  alignment?: XmlAttributes;
}

/**
 * The theme's colours as cells number them: the light one before the dark one, though the theme names them the other way
 * round.
 */
const THEME = [
  ['lt1', '#ffffff'],
  ['dk1', '#000000'],
  ['lt2', '#e7e6e6'],
  ['dk2', '#44546a'],
  ['accent1', '#4472c4'],
  ['accent2', '#ed7d31'],
  ['accent3', '#a5a5a5'],
  ['accent4', '#ffc000'],
  ['accent5', '#5b9bd5'],
  ['accent6', '#70ad47'],
  ['hlink', '#0563c1'],
  ['folHlink', '#954f72'],
] as const;
const INDEXED = '000000 ffffff ff0000 00ff00 0000ff ffff00 ff00ff 00ffff'.split(' ');
const BORDER_COLOR = '#d0d7de';

/** How the cells of a workbook look. What can't be read costs the look, never the values. */
export async function readCellFormats(
  opened: OfficePackage,
  parts: { readonly styles: string; readonly theme: string },
): Promise<CellFormats> {
  const theme = await readTheme(opened, parts.theme).catch(() => THEME.map(([, color]) => color as string));
  return readStyles(opened, parts.styles, theme).catch(() => ({ styles: [{}], numberFormats: [0] }));
}

async function readTheme(opened: OfficePackage, part: string): Promise<readonly string[]> {
  const colors = THEME.map(([, color]) => color as string);
  let slot = -1;
  await parseXml(opened.readPieces(part), {
    open(name, attributes, parents) {
      if (parents.at(-1) === 'clrScheme') slot = THEME.findIndex(([known]) => known === name);
      else if (slot >= 0 && (name === 'srgbClr' || name === 'sysClr')) {
        colors[slot] = readRgb(attributes[name === 'srgbClr' ? 'val' : 'lastClr']) ?? colors[slot]!;
      }
    },
    close(_, parents) {
      if (parents.at(-1) === 'clrScheme') slot = -1;
    },
  });
  return colors;
}

async function readStyles(
  opened: OfficePackage,
  part: string,
  theme: readonly string[],
): Promise<CellFormats> {
  const [fonts, fills, borders, cellXfs] = [[], [], [], []] as [
    RawFont[],
    RawFill[],
    RawBorder[],
    RawCellXf[],
  ];
  const codes = new Map<number, string>();
  let edge: RawBorder[Side];
  await parseXml(opened.readPieces(part), {
    open(name, attributes, parents) {
      const [list, item, side] = parents.slice(1);
      if (list === 'numFmts' && name === 'numFmt') {
        codes.set(readCount(attributes['numFmtId']), attributes['formatCode'] ?? '');
      }
      if (list === 'fonts') {
        if (item === undefined) addListed(fonts, {});
        else readFontPart(fonts.at(-1)!, name, attributes);
      }
      if (list === 'fills') {
        if (item === undefined) addListed(fills, {});
        else if (name === 'patternFill') fills.at(-1)!.patternType = attributes['patternType'] ?? 'none';
        else if (name === 'fgColor') fills.at(-1)!.color = readColor(attributes);
      }
      if (list === 'borders') {
        if (item === undefined) addListed(borders, {});
        else if (side === undefined) {
          edge = isSide(name) ? { style: attributes['style'] ?? 'none' } : undefined;
          if (edge) borders.at(-1)![name as Side] = edge;
        } else if (name === 'color' && edge) edge.color = readColor(attributes);
      }
      if (list === 'cellXfs') {
        if (item === undefined) addListed(cellXfs, readCellXf(attributes));
        else if (name === 'alignment') cellXfs.at(-1)!.alignment = attributes;
      }
    },
  });
  const resolve = (color: RawColor | undefined) => resolveColor(color, theme);
  const shown = cellXfs.slice(0, MAX_SPREADSHEET_STYLES);
  return {
    styles: shown.map(({ fontId, fillId, borderId, alignment = {} }) => ({
      ...createFontStyle(fonts[fontId] ?? {}, resolve),
      ...createFillStyle(fills[fillId] ?? {}, resolve),
      ...createAlignment(alignment),
      ...createBorderStyle(borders[borderId] ?? {}, resolve),
    })),
    numberFormats: cellXfs.map(({ numFmtId }) => codes.get(numFmtId) ?? numFmtId),
  };
}

function readFontPart(font: RawFont, name: string, attributes: XmlAttributes): void {
  const { val } = attributes;
  if (name === 'b') font.bold = readFlag(val, true);
  if (name === 'i') font.italic = readFlag(val, true);
  if (name === 'u') font.underline = val !== 'none' && readFlag(val, true);
  if (name === 'name' && val !== undefined) font.name = val;
  if (name === 'sz') font.size = readNumber(val);
  if (name === 'color') font.color = readColor(attributes);
}

function readCellXf(attributes: XmlAttributes): RawCellXf {
  return {
    fontId: readCount(attributes['fontId']),
    fillId: readCount(attributes['fillId']),
    borderId: readCount(attributes['borderId']),
    numFmtId: readCount(attributes['numFmtId']),
  };
}

type Resolve = (color: RawColor | undefined) => string | undefined;

function createFontStyle(font: RawFont, resolve: Resolve): SpreadsheetCellStyle {
  const color = resolve(font.color);
  const fontFamily = cleanFontFamily(font.name ?? '');
  return {
    ...(color !== undefined && { color }),
    ...(fontFamily !== '' && { fontFamily }),
    ...(typeof font.size === 'number' && { fontSize: toFontPixels(font.size) }),
    ...(font.bold && { bold: true }),
    ...(font.italic && { italic: true }),
    ...(font.underline && { underline: true }),
  };
}

/** What is left can stand in a style sheet. */
export function cleanFontFamily(name: string): string {
  return name
    .replace(/[^\p{L}\p{N} ._+-]/gu, '')
    .trim()
    .slice(0, 80);
}

export function toFontPixels(points: number): number {
  return Math.round((clamp(points, 7, 72) * 40) / 3) / 10;
}

function createFillStyle({ patternType, color }: RawFill, resolve: Resolve): SpreadsheetCellStyle {
  const backgroundColor = patternType === 'solid' ? resolve(color) : undefined;
  return backgroundColor === undefined ? {} : { backgroundColor };
}

function createAlignment({ horizontal, vertical, wrapText }: XmlAttributes): SpreadsheetCellStyle {
  return {
    ...((horizontal === 'left' || horizontal === 'center' || horizontal === 'right') && {
      horizontalAlign: horizontal,
    }),
    ...((vertical === 'top' || vertical === 'bottom') && { verticalAlign: vertical }),
    ...(vertical === 'center' && { verticalAlign: 'middle' }),
    ...(readFlag(wrapText, false) && { wrapText: true }),
  };
}

function createBorderStyle({ top, right, bottom, left }: RawBorder, resolve: Resolve): SpreadsheetCellStyle {
  const draw = (edge: RawBorder[Side]): SpreadsheetCellBorder | null =>
    !edge || edge.style === 'none'
      ? null
      : { color: resolve(edge.color) ?? BORDER_COLOR, ...readLine(edge.style) };
  const [borderTop, borderRight, borderBottom, borderLeft] = [top, right, bottom, left].map(draw);
  return {
    ...(borderTop && { borderTop }),
    ...(borderRight && { borderRight }),
    ...(borderBottom && { borderBottom }),
    ...(borderLeft && { borderLeft }),
  };
}

function readLine(style: string): Pick<SpreadsheetCellBorder, 'style' | 'width'> {
  if (style === 'double') return { style: 'double', width: 2 };
  if (/dash/i.test(style)) return { style: 'dashed', width: style.startsWith('medium') ? 2 : 1 };
  if (style === 'dotted' || style === 'hair') return { style: 'dotted', width: 1 };
  return { style: 'solid', width: { thick: 3, medium: 2 }[style] ?? 1 };
}

function isSide(name: string): name is Side {
  return name === 'top' || name === 'right' || name === 'bottom' || name === 'left';
}

function readColor({ indexed, rgb, theme, tint }: XmlAttributes): RawColor {
  return {
    indexed: readNumber(indexed),
    rgb: readRgb(rgb),
    theme: readNumber(theme),
    tint: readNumber(tint) ?? 0,
  };
}

function resolveColor(color: RawColor | undefined, theme: readonly string[]): string | undefined {
  if (!color) return undefined;
  const { rgb, indexed } = color;
  const found =
    rgb ?? theme[color.theme ?? -1] ?? (indexed !== null && indexed < 16 ? `#${INDEXED[indexed % 8]}` : null);
  return found === null ? undefined : tintColor(found, color.tint);
}

/** Darker below zero, lighter above. */
function tintColor(color: string, tint: number): string {
  const share = clamp(tint, -1, 1);
  return color.replace(/[\da-f]{2}/g, (channel) => {
    const value = Number.parseInt(channel, 16);
    const tinted = Math.round(share < 0 ? value * (1 + share) : value + (255 - value) * share);
    return tinted.toString(16).padStart(2, '0');
  });
}

/** Of #RRGGBB or AARRGGBB. */
export function readRgb(text: string | undefined): string | null {
  const [, digits] = /^\s*#?(?:[\da-f]{2})?([\da-f]{6})\s*$/i.exec(text ?? '') ?? [];
  return digits === undefined ? null : `#${digits.toLowerCase()}`;
}

export function readNumber(text: string | undefined): number | null {
  const number = text === undefined || text.trim() === '' ? Number.NaN : Number(text);
  return Number.isFinite(number) ? number : null;
}

export function readCount(text: string | undefined): number {
  return Math.max(0, Math.floor(readNumber(text) ?? 0));
}

export function readFlag(text: string | undefined, otherwise: boolean): boolean {
  return text === undefined ? otherwise : text !== '0' && text !== 'false';
}
