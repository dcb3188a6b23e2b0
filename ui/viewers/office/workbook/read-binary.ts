import * as library from '@e965/xlsx';
import type { CellObject, ParsingOptions, WorkBook, WorkSheet } from '@e965/xlsx';
import { codedError } from '#shared/coded-error.ts';
import { describeError } from '#shared/describe-error.ts';
import { isCompoundFile, openCompoundFile } from '../packages/compound-file.ts';
import { passwordNeeded } from '../packages/zip-preflight.ts';
import { readBinaryViews } from './binary-views.ts';
import { readRgb } from './read-look.ts';
import {
  createRangeFinder,
  DEFAULT_VIEW,
  type SourceCell,
  type SourceRow,
  type SourceSheet,
  type SourceWorkbook,
} from './source-workbook.ts';
import { MAX_SPREADSHEET_ROWS, type SpreadsheetCellStyle, type SpreadsheetView } from './workbook-model.ts';

/** Workbooks from before 2007, binary ones, and whatever else has been saved under their names. */
export function readBinaryWorkbook(bytes: Uint8Array): SourceWorkbook {
  const { book, views } = parse(bytes);
  const { SheetNames, Sheets, Workbook } = book;
  const styles: SpreadsheetCellStyle[] = [{}];
  const known = new Map<string, number>();
  /** Of the look, nothing but the colour behind a cell is told. */
  function findStyle({ s: look }: CellObject): number {
    const { patternType, fgColor } = (look ?? {}) as { patternType?: string; fgColor?: { rgb?: string } };
    const backgroundColor = patternType === 'solid' ? readRgb(fgColor?.rgb) : null;
    if (backgroundColor === null) return 0;
    const style = known.get(backgroundColor) ?? styles.push({ backgroundColor }) - 1;
    known.set(backgroundColor, style);
    return style;
  }
  return {
    styles,
    countsFrom1904: Workbook?.WBProps?.date1904 ?? false,
    sheets: SheetNames.map((name, index) => ({
      name,
      isHidden: (Workbook?.Sheets?.[index]?.Hidden ?? 0) !== 0,
      read: async () => convertSheet(Sheets[name] ?? {}, views[index] ?? DEFAULT_VIEW, findStyle),
    })),
  };
}

const READING: ParsingOptions = {
  type: 'array',
  dense: true,
  sheetRows: MAX_SPREADSHEET_ROWS,
  cellStyles: true,
  cellNF: true,
  sheetStubs: true,
  cellText: false,
  raw: true, // of a text nobody knows whether its commas are decimal ones
};

/** The library joins the sectors of old files a hundred times slower than we do. */
const { parse_xlscfb: parseStream } = library as unknown as {
  parse_xlscfb(stream: Uint8Array, options: ParsingOptions): WorkBook;
};

function parse(bytes: Uint8Array): { readonly book: WorkBook; readonly views: readonly SpreadsheetView[] } {
  try {
    if (!isCompoundFile(bytes)) return { book: library.read(bytes, { ...READING }), views: [] };
    const streams = openCompoundFile(bytes);
    if (streams.has('encryptedpackage')) throw passwordNeeded();
    // A text may have workbooks in it.
    const content = streams.has('worddocument')
      ? undefined
      : (streams.get('workbook') ?? streams.get('book'))?.();
    if (!content) throw codedError('NO_WORKBOOK', 'This file holds no workbook.');
    return { book: parseStream(content, { ...READING, type: 'buffer' }), views: readBinaryViews(content) };
  } catch (error) {
    throw /password|encrypt/i.test(describeError(error)) ? passwordNeeded() : error;
  }
}

function convertSheet(
  sheet: WorkSheet,
  view: SpreadsheetView,
  findStyle: (cell: CellObject) => number,
): SourceSheet {
  const reference: string | undefined = sheet['!fullref'] ?? sheet['!ref'];
  const used = createRangeFinder();
  if (reference !== undefined) {
    const { s, e } = library.utils.decode_range(reference);
    used.add(s.r, s.c);
    used.add(e.r, e.c);
  }
  const rowInfos = sheet['!rows'] ?? [];
  const rows = new Map<number, SourceRow>();
  const data: readonly (readonly CellObject[] | undefined)[] = sheet['!data'] ?? [];
  for (let index = 0; index < Math.max(data.length, rowInfos.length); index += 1) {
    const { hidden = false, hpx, hpt } = rowInfos[index] ?? {};
    const cells = new Map<number, SourceCell>();
    data[index]?.forEach((cell, column) => cells.set(column, convertCell(cell, findStyle)));
    rows.set(index, { isHidden: hidden, height: hpx ?? (hpt === undefined ? null : (hpt * 4) / 3), cells });
  }
  const toAddress = ({ r, c }: { r: number; c: number }) => ({ rowIndex: r, columnIndex: c });
  return {
    ...view,
    rows,
    // A width in letters is what the file has; the one in pixels is guessed.
    columns: (sheet['!cols'] ?? []).flatMap((column, index) => {
      const { hidden = false, width, wpx } = column ?? {};
      return { first: index, last: index, isHidden: hidden, width: width ? width * 7 : (wpx ?? null) };
    }),
    merges: (sheet['!merges'] ?? []).map(({ s, e }) => ({ start: toAddress(s), end: toAddress(e) })),
    range: used.get(),
    hiddenRowCount: rowInfos.filter((row) => row?.hidden).length,
  };
}

function convertCell(cell: CellObject, findStyle: (cell: CellObject) => number): SourceCell {
  const { t: type, v: value, f: formula = null, z: format = 0 } = cell;
  const common = { format, formula, style: findStyle(cell) };
  if (type === 'e') return { ...common, value: library.utils.format_cell(cell), isError: true };
  return { ...common, value: type === 'z' || value instanceof Date ? null : (value ?? null) };
}
