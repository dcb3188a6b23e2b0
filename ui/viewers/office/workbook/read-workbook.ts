/*
 * Turns the bytes of a workbook into the limited copy that the page shows. The content of the file
 * chooses a reader, and the readers agree on one shape: a list of sheets that are read only when
 * asked for. Visible sheets are read one after the other and reduced to visible rows, columns and
 * merges. One budget, one style registry and one formatter serve all of them, so a later sheet
 * gets what the earlier ones left. Once the budget refuses something, reading ends, and the
 * reasons are returned with what was gathered so far.
 */
import { codeOf } from '#shared/coded-error.ts';
import { clamp } from '../../../core/clamp.ts';
import { findPlace } from '../../../core/find-place.ts';
import { openOfficePackage, openOfficePackageToRead } from '../packages/office-package.ts';
import { createCellFormatter, type CellFormatter } from './format-cell.ts';
import { readBinaryWorkbook } from './read-binary.ts';
import { readOpenDocumentWorkbook } from './read-open-document.ts';
import { readOoxmlWorkbook } from './read-ooxml.ts';
import type { SourceCell, SourceSheet, SourceWorkbook } from './source-workbook.ts';
import {
  MAX_SPREADSHEET_COLUMNS,
  MAX_SPREADSHEET_MATERIALIZED_CELLS,
  MAX_SPREADSHEET_ROWS,
  MAX_SPREADSHEET_SHEETS,
  MAX_SPREADSHEET_STRING_PAYLOAD_BYTES,
  MAX_SPREADSHEET_STYLES,
  type SpreadsheetBudgetTruncationReason,
  type SpreadsheetCell,
  type SpreadsheetCellStyle,
  type SpreadsheetColumn,
  type SpreadsheetMerge,
  type SpreadsheetPreviewResult,
  type SpreadsheetSheet,
  type SpreadsheetSourceRow,
} from './workbook-model.ts';

const MIB = 1024 ** 2;
const LIMITS = { maxEntryBytes: 64 * MIB, maxTotalBytes: 192 * MIB, maxWordStartTags: Infinity };
/** In the open format a table of the same size takes much more; it is never held as a whole. */
const OPEN_DOCUMENT_LIMITS = { maxEntryBytes: 384 * MIB, maxTotalBytes: 512 * MIB };
const UTF16_BYTES_PER_CODE_UNIT = 2;

/** Reads as much of a workbook as the page can show. Belongs into a worker. */
export async function parseSpreadsheetPreview(
  bytes: Uint8Array<ArrayBuffer>,
  locale: string,
): Promise<SpreadsheetPreviewResult> {
  const workbook = await openWorkbook(bytes);
  // Hidden sheets go before the limit is applied, so they take no place from visible ones.
  const visible = workbook.sheets.filter(({ isHidden }) => !isHidden);
  const context: Context = {
    budget: createBudget(),
    styles: createStyleRegistry(workbook.styles),
    formatter: createCellFormatter(locale, workbook.countsFrom1904),
  };
  const sheets: SpreadsheetSheet[] = [];
  for (const { name, read } of visible.slice(0, MAX_SPREADSHEET_SHEETS)) {
    // A name costs letters but no cell. It is paid for before read is called, so a sheet that no
    // longer fits isn't expanded at all.
    if (!context.budget.tryConsume(0, name.length)) break;
    // oxlint-disable-next-line no-await-in-loop -- never more than one is expanded
    sheets.push(normalizeSpreadsheetSheet(name, await read(), context));
    // The sheet in which the budget ran out is kept with the rows it has; only those after it are
    // left out.
    if (context.budget.truncationReasons.length > 0) break;
  }
  // The first style of the file gives the default font. A workbook without styles gets null for
  // both font and size.
  const [ordinary = {}] = workbook.styles;
  return {
    sheets,
    styles: context.styles.list,
    defaultFontFamily: ordinary.fontFamily ?? null,
    defaultFontSize: ordinary.fontSize ?? null,
    totalVisibleSheets: visible.length,
    hiddenSheetCount: workbook.sheets.length - visible.length,
    truncationReasons: context.budget.truncationReasons,
  };
}

/** Its first bytes tell what a file is, whatever its name says. */
async function openWorkbook(bytes: Uint8Array<ArrayBuffer>): Promise<SourceWorkbook> {
  if (bytes.length === 0) throw new Error('The file is empty.');
  // The letters PK, with which a zip package begins.
  const isPackage = bytes[0] === 0x50 && bytes[1] === 0x4b;
  if (!isPackage) return readBinaryWorkbook(bytes);
  // Programs write this first; a package where it comes later is told by what is missing.
  if (readLatin(bytes.subarray(30, 38)) === 'mimetype') return openOpenDocument(bytes);
  try {
    const workbook = await readOoxmlWorkbook(openOfficePackageToRead(bytes, LIMITS, 'ooxml'));
    // Without a workbook the package goes on to the binary reader below, as it is one that
    // readOoxmlWorkbook doesn't take.
    if (workbook) return workbook;
  } catch (error) {
    // Only a missing entry suggests another kind of package. Other errors, such as one about a
    // password, must reach the caller unchanged.
    if (codeOf(error) !== 'missing-office-entry') throw error;
    return openOpenDocument(bytes);
  }
  // The result isn't used. If the package can't be opened within LIMITS, the error ends the
  // reading before readBinaryWorkbook gets the same bytes.
  await openOfficePackage(bytes, LIMITS);
  return readBinaryWorkbook(bytes);
}

function openOpenDocument(bytes: Uint8Array<ArrayBuffer>): Promise<SourceWorkbook> {
  return readOpenDocumentWorkbook(openOfficePackageToRead(bytes, OPEN_DOCUMENT_LIMITS, 'opendocument'));
}

/**
 * The first entry's name follows a zip header of 30 bytes, and mimetype has 8 letters, hence 30 to
 * 38 in the caller. A shorter file gives a shorter text that doesn't match.
 */
function readLatin(bytes: Uint8Array): string {
  return new TextDecoder('latin1').decode(bytes);
}

interface Context {
  readonly budget: ReturnType<typeof createBudget>;
  readonly styles: ReturnType<typeof createStyleRegistry>;
  readonly formatter: CellFormatter;
}

function normalizeSpreadsheetSheet(name: string, source: SourceSheet, context: Context): SpreadsheetSheet {
  const { range, showGridLines, rightToLeft, displayScale, initialSelection } = source;
  const view = { name, showGridLines, rightToLeft, displayScale, initialSelection };
  // A sheet without a range has no cells, but it keeps its name and view and still appears.
  if (!range) {
    const nothing = { rows: [], columns: [], merges: [], frozenRows: 0, frozenColumns: 0 };
    const counts = { totalVisibleRows: 0, totalVisibleColumns: 0, hiddenRowCount: 0, hiddenColumnCount: 0 };
    return { ...view, ...nothing, ...counts };
  }
  const { start, end } = range;
  const shown = listVisibleColumns(source, start.columnIndex, end.columnIndex);
  // The cut list is for showing; the full one is still needed for the totals below.
  const columns = shown.slice(0, MAX_SPREADSHEET_COLUMNS);
  const candidates: number[] = [];
  // The limit counts rows of the sheet before hidden ones are dropped. With a limit of 5000 and a
  // start at 0 the last index is 4999, and ten hidden rows among them leave 4990.
  const last = Math.min(end.rowIndex, start.rowIndex + MAX_SPREADSHEET_ROWS - 1);
  for (let index = start.rowIndex; index <= last; index += 1) {
    // A row that the source doesn't know isn't hidden. It stays as a blank row, so that gaps in
    // the sheet keep their height.
    if (!source.rows.get(index)?.isHidden) candidates.push(index);
  }
  const rows = createSpreadsheetRows(source, candidates, columns, context);
  // Fewer rows than candidates means that the budget refused one. It would refuse each merge too,
  // so none is tried.
  const isCut = rows.length < candidates.length;
  const countColumns = end.columnIndex - start.columnIndex + 1;
  return {
    ...view,
    rows,
    columns,
    merges: isCut ? [] : createSpreadsheetMerges(source, rows, columns, context),
    frozenRows: rows.filter(({ rowIndex }) => rowIndex < source.frozenRows).length,
    frozenColumns: columns.filter(({ columnIndex }) => columnIndex < source.frozenColumns).length,
    totalVisibleRows: end.rowIndex - start.rowIndex + 1 - source.hiddenRowCount,
    totalVisibleColumns: shown.length,
    hiddenRowCount: source.hiddenRowCount,
    hiddenColumnCount: countColumns - shown.length,
  };
}

function listVisibleColumns(source: SourceSheet, first: number, last: number): readonly SpreadsheetColumn[] {
  const told = new Map<number, { readonly isHidden: boolean; readonly width: number | null }>();
  for (const range of source.columns) {
    // Clipped to the range, so an entry that reaches to the sheet's last possible column costs no
    // extra steps. Where entries overlap, the later one wins.
    for (let index = Math.max(first, range.first); index <= Math.min(last, range.last); index += 1) {
      told.set(index, range);
    }
  }
  const columns: SpreadsheetColumn[] = [];
  for (let columnIndex = first; columnIndex <= last; columnIndex += 1) {
    const { isHidden = false, width = null } = told.get(columnIndex) ?? {};
    // Pixels: 96 where no width is told, and otherwise held between 42 and 320, so a width of 500
    // becomes 320.
    if (!isHidden) columns.push({ columnIndex, width: clamp(Math.round(width ?? 96), 42, 320) });
  }
  return columns;
}

function createSpreadsheetRows(
  source: SourceSheet,
  candidates: readonly number[],
  columns: readonly SpreadsheetColumn[],
  context: Context,
): readonly SpreadsheetSourceRow[] {
  const rows: SpreadsheetSourceRow[] = [];
  for (const rowIndex of candidates) {
    const row = source.rows.get(rowIndex);
    // Blank cells are made too, so that the four arrays of a row line up with columns by position.
    // They count against the budget like filled ones.
    const cells = columns.map(({ columnIndex }) => readCell(row?.cells.get(columnIndex), context));
    // A row is taken whole or not at all.
    if (!context.budget.tryConsume(cells.length, countLetters(cells))) break;
    rows.push({
      rowIndex,
      height: clamp(Math.round(row?.height ?? 28), 20, 160),
      values: cells.map(({ value }) => value),
      kinds: cells.map(({ kind }) => kind),
      formulas: cells.map(({ formula }) => formula),
      styleIds: cells.map(({ styleId }) => styleId),
    });
  }
  return rows;
}

/** Each spans only what can be seen of it, and shows its first cell even where that can't be seen. */
function createSpreadsheetMerges(
  source: SourceSheet,
  rows: readonly SpreadsheetSourceRow[],
  columns: readonly SpreadsheetColumn[],
  context: Context,
): readonly SpreadsheetMerge[] {
  const merges: SpreadsheetMerge[] = [];
  const rowIndices = rows.map(({ rowIndex }) => rowIndex);
  const columnIndices = columns.map(({ columnIndex }) => columnIndex);
  for (const { start, end } of source.merges) {
    const startRow = findPosition(rowIndices, start.rowIndex);
    // The place of the first visible row after the merge, less one. With rows 0, 2 and 3 visible,
    // a merge over rows 0 to 1 looks for 2, finds place 1 and ends at 0.
    const endRow = findPosition(rowIndices, end.rowIndex + 1) - 1;
    const startColumn = findPosition(columnIndices, start.columnIndex);
    const endColumn = findPosition(columnIndices, end.columnIndex + 1) - 1;
    // The end falls before the start when nothing of the merge is visible.
    if (endRow < startRow || endColumn < startColumn) continue;
    // Read from the source, as the first cell may lie in a hidden row or column and so be absent
    // from rows.
    const cell = readCell(source.rows.get(start.rowIndex)?.cells.get(start.columnIndex), context);
    if (!context.budget.tryConsume(1, countLetters([cell]))) break;
    merges.push({ startRow, endRow, startColumn, endColumn, ...cell });
  }
  return merges;
}

/** Of the first index that is not smaller. */
function findPosition(indices: readonly number[], wanted: number): number {
  // The indices must ascend, so that the condition turns true once and stays true.
  return findPlace(indices, (index) => index >= wanted);
}

/**
 * Shared by all empty cells, so it must not be changed. Style 0 is the empty style that the
 * registry starts with.
 */
const BLANK: SpreadsheetCell = { value: '', kind: 'blank', formula: null, styleId: 0 };

function readCell(cell: SourceCell | undefined, { styles, formatter }: Context): SpreadsheetCell {
  if (!cell) return BLANK;
  return {
    value: formatter.getCellDisplayValue(cell),
    kind: formatter.getSpreadsheetCellKind(cell),
    formula: cell.formula,
    styleId: styles.intern(cell.style),
  };
}

function countLetters(cells: readonly SpreadsheetCell[]): number {
  // Kinds and style ids aren't counted, only the texts that grow with the file.
  return cells.reduce((sum, { value, formula }) => sum + value.length + (formula?.length ?? 0), 0);
}

/** What the page is given in all. The first thing that no longer fits ends the workbook. */
function createBudget() {
  let [cells, bytes] = [0, 0];
  const truncationReasons: SpreadsheetBudgetTruncationReason[] = [];
  function tryConsume(moreCells: number, letters: number): boolean {
    const moreBytes = letters * UTF16_BYTES_PER_CODE_UNIT;
    // Reaching a limit exactly is still allowed. Both limits are checked before anything is added,
    // so one call can give two reasons.
    if (cells + moreCells > MAX_SPREADSHEET_MATERIALIZED_CELLS)
      truncationReasons.push('materialized-cell-limit');
    if (bytes + moreBytes > MAX_SPREADSHEET_STRING_PAYLOAD_BYTES)
      truncationReasons.push('string-payload-limit');
    // After one refusal even a small request fails. Callers stop there; going on could list a
    // reason twice.
    if (truncationReasons.length > 0) return false;
    cells += moreCells;
    bytes += moreBytes;
    return true;
  }
  return { truncationReasons, tryConsume };
}

/** Of the styles in the file only those that are used, each once. */
function createStyleRegistry(styles: readonly SpreadsheetCellStyle[]) {
  const list: SpreadsheetCellStyle[] = [{}];
  // Keyed by content, so two positions in the file with equal styles share one id, while found
  // spares a known position the comparison.
  const ids = new Map([['{}', 0]]);
  const found = new Map<number, number>();
  function intern(index: number): number {
    const known = found.get(index);
    if (known !== undefined) return known;
    const style = styles[index] ?? {};
    const key = JSON.stringify(style);
    // Stays 0, the empty style, for a new style that comes when the list is full.
    let id = ids.get(key) ?? 0;
    if (!ids.has(key) && list.length < MAX_SPREADSHEET_STYLES) {
      // push returns the new length, so the first style added after the empty one gets id 1.
      id = list.push(style) - 1;
      ids.set(key, id);
    }
    found.set(index, id);
    return id;
  }
  return { list, intern };
}
