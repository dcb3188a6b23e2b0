import { clamp } from '../../../core/clamp.ts';
import { assertNoPassword, type OfficePackage } from '../packages/office-package.ts';
import { MAX_EXCEL_COLUMNS, MAX_EXCEL_ROWS, type CellRange } from './cell-reference.ts';
import { readOpenDocumentStyles, type OpenDocumentStyles } from './open-document-look.ts';
import { parseXml, type XmlAttributes } from '../packages/parse-xml.ts';
import { OPEN_DOCUMENT_ROWS, skipRows } from './skip-rows.ts';
import { readCount, readNumber } from './read-look.ts';
import {
  addListed,
  createRangeFinder,
  DEFAULT_VIEW,
  toDayNumber,
  type SourceCell,
  type SourceColumns,
  type SourceRow,
  type SourceSheet,
  type SourceWorkbook,
} from './source-workbook.ts';
import { MAX_SPREADSHEET_COLUMNS, MAX_SPREADSHEET_ROWS, type SpreadsheetView } from './workbook-model.ts';

interface MutableSheet {
  readonly name: string;
  readonly isHidden: boolean;
  readonly view: Partial<SpreadsheetView>;
  readonly rows: Map<number, SourceRow>;
  readonly columns: SourceColumns[];
  /** Of the cells in each column that name no other. */
  readonly columnStyles: (string | undefined)[];
  readonly merges: CellRange[];
  readonly used: ReturnType<typeof createRangeFinder>;
  readonly hiddenRows: { readonly first: number; readonly last: number }[];
  nextRow: number;
  /** After a long run of empty rows nothing follows but the last ones that a sheet can have. */
  isOver: boolean;
  nextColumn: number;
}

interface OpenRow {
  readonly count: number;
  readonly isHidden: boolean;
  readonly height: number | null;
  readonly cells: Map<number, SourceCell>;
}

interface OpenCell {
  readonly attributes: XmlAttributes;
  readonly count: number;
  readonly lines: string[];
}

/** Whole columns are often coloured: so many empty cells in a row do not make a sheet larger. */
const MAX_EMPTY_REPEATS = 1000;

const ROW_GROUPS = new Set(['table-row-group', 'table-header-rows', 'table-rows']);

/** Workbooks in the open format. They bring each value as it was last shown. */
export async function readOpenDocumentWorkbook(opened: OfficePackage): Promise<SourceWorkbook> {
  await assertNoPassword(opened);
  const looks = await readOpenDocumentStyles(opened);
  const views = await readViews(opened).catch(() => new Map<string, Partial<SpreadsheetView>>());
  const sheets: MutableSheet[] = [];
  let sheet: MutableSheet | null = null;
  let row: OpenRow | null = null;
  let cell: OpenCell | null = null;

  /** Rows may lie in groups; from there nothing can be skipped. */
  let groups = 0;

  const pieces = skipRows(
    opened.readPieces('content.xml'),
    OPEN_DOCUMENT_ROWS,
    () => sheet !== null && groups === 0 && isPastEnd(sheet),
    (repeats) => skipRow(sheet!, Number(repeats ?? 1)),
  );
  await parseXml(pieces, {
    open(name, attributes, parents) {
      const parent = parents.at(-1);
      if (ROW_GROUPS.has(name)) groups += 1;
      if (name === 'table' && parent === 'spreadsheet') {
        sheet = openSheet(attributes, looks, views);
        addListed(sheets, sheet);
      }
      if (!sheet) return;
      if (name === 'table-column') addColumns(sheet, attributes, looks);
      if (name === 'table-row') {
        row = openRow(attributes, looks);
        sheet.nextColumn = 0;
      }
      if (row && (name === 'table-cell' || name === 'covered-table-cell')) {
        cell = { attributes, count: countRepeats(attributes, 'columns'), lines: [] };
      }
      if (!cell) return;
      if (name === 'p' && parent === 'table-cell') cell.lines.push('');
      if (name === 's') addText(' '.repeat(Math.min(readNumber(attributes['text:c']) ?? 1, 1000)), parents);
      if (name === 'line-break') addText('\n', parents);
    },
    text(text, parents) {
      addText(text, parents);
    },
    close(name, parents) {
      if (ROW_GROUPS.has(name)) groups -= 1;
      if (sheet && row && cell && (name === 'table-cell' || name === 'covered-table-cell')) {
        addCells(sheet, row, cell, looks);
        cell = null;
      }
      if (sheet && row && name === 'table-row') {
        addRows(sheet, row);
        row = null;
      }
      if (name === 'table' && parents.at(-1) === 'spreadsheet') sheet = null;
    },
  });

  /** Notes and drawings have texts too, which are not those of their cell. */
  function addText(text: string, parents: readonly string[]): void {
    const paragraph = parents.lastIndexOf('p');
    if (!cell || cell.lines.length === 0 || parents[paragraph - 1] !== 'table-cell') return;
    cell.lines[cell.lines.length - 1] += text;
  }
  return {
    styles: looks.styles,
    countsFrom1904: false,
    sheets: sheets.map((found) => ({
      name: found.name,
      isHidden: found.isHidden,
      read: async () => closeSheet(found),
    })),
  };
}

function openSheet(
  attributes: XmlAttributes,
  looks: OpenDocumentStyles,
  views: ReadonlyMap<string, Partial<SpreadsheetView>>,
): MutableSheet {
  const { 'table:name': name = '', 'table:style-name': style } = attributes;
  const { display, 'writing-mode': direction } = looks.getProperties('table', style);
  return {
    name,
    isHidden: display === 'false',
    view: { ...views.get(name), rightToLeft: direction?.startsWith('rl') ?? false },
    rows: new Map(),
    columns: [],
    columnStyles: [],
    merges: [],
    used: createRangeFinder(),
    hiddenRows: [],
    nextRow: 0,
    isOver: false,
    nextColumn: 0,
  };
}

function isPastEnd({ isHidden, used, nextRow }: MutableSheet): boolean {
  return isHidden || nextRow >= (used.get()?.start.rowIndex ?? Infinity) + MAX_SPREADSHEET_ROWS;
}

function skipRow(sheet: MutableSheet, repeats: number): void {
  sheet.nextRow += repeats;
  const range = sheet.used.get();
  sheet.isOver ||= repeats > MAX_EMPTY_REPEATS;
  if (range && !sheet.isOver) sheet.used.add(sheet.nextRow - 1, range.start.columnIndex);
}

function closeSheet({ used, hiddenRows, view, rows, columns, merges }: MutableSheet): SourceSheet {
  const range = used.get();
  const hiddenRowCount = hiddenRows.reduce((sum, { first, last }) => {
    const [from, to] = [
      Math.max(first, range?.start.rowIndex ?? 0),
      Math.min(last, range?.end.rowIndex ?? -1),
    ];
    return sum + Math.max(0, to - from + 1);
  }, 0);
  return { ...DEFAULT_VIEW, ...view, rows, columns, merges, range, hiddenRowCount };
}

function addColumns(sheet: MutableSheet, attributes: XmlAttributes, looks: OpenDocumentStyles): void {
  const first = sheet.columns.length === 0 ? 0 : sheet.columns.at(-1)!.last + 1;
  const last = first + countRepeats(attributes, 'columns') - 1;
  const style = attributes['table:default-cell-style-name'];
  for (let index = first; index <= Math.min(last, MAX_EMPTY_REPEATS); index += 1) {
    sheet.columnStyles[index] = style;
  }
  addListed(sheet.columns, {
    first,
    last,
    isHidden: isCollapsed(attributes),
    width: looks.getLength('table-column', attributes['table:style-name'], 'column-width'),
  });
}

function openRow(attributes: XmlAttributes, looks: OpenDocumentStyles): OpenRow {
  return {
    count: countRepeats(attributes, 'rows'),
    isHidden: isCollapsed(attributes),
    height: looks.getLength('table-row', attributes['table:style-name'], 'row-height'),
    cells: new Map(),
  };
}

function addRows(sheet: MutableSheet, row: OpenRow): void {
  const first = sheet.nextRow;
  sheet.nextRow += row.count;
  sheet.isOver ||= row.cells.size === 0 && row.count > MAX_EMPTY_REPEATS;
  if (row.isHidden) addListed(sheet.hiddenRows, { first, last: sheet.nextRow - 1 });
  const top = sheet.used.get()?.start.rowIndex;
  if (top === undefined) return; // nothing has been written yet
  for (let index = first; index < Math.min(sheet.nextRow, top + MAX_SPREADSHEET_ROWS); index += 1) {
    sheet.rows.set(index, row);
  }
}

function addCells(
  sheet: MutableSheet,
  row: OpenRow,
  { attributes, count, lines }: OpenCell,
  looks: OpenDocumentStyles,
): void {
  const first = sheet.nextColumn;
  sheet.nextColumn += count;
  const kind = attributes['calcext:value-type'] ?? attributes['office:value-type'];
  const formula = attributes['table:formula'];
  const styleName = attributes['table:style-name'];
  const isEmpty = kind === undefined && formula === undefined && lines.length === 0;
  if (isEmpty && (styleName === undefined || count * row.count > MAX_EMPTY_REPEATS)) return;
  const [bottom, right] = [sheet.nextRow + row.count - 1, sheet.nextColumn - 1];
  sheet.used.add(sheet.nextRow, first);
  sheet.used.add(bottom, right);
  const rowSpan = readCount(attributes['table:number-rows-spanned']);
  const columnSpan = readCount(attributes['table:number-columns-spanned']);
  if (rowSpan > 1 || columnSpan > 1) {
    const end = {
      rowIndex: sheet.nextRow + Math.max(1, rowSpan) - 1,
      columnIndex: first + Math.max(1, columnSpan) - 1,
    };
    addListed(sheet.merges, { start: { rowIndex: sheet.nextRow, columnIndex: first }, end });
    sheet.used.add(end.rowIndex, end.columnIndex);
  }
  if (row.cells.size > 3 * MAX_SPREADSHEET_COLUMNS) return;
  const look = styleName ?? sheet.columnStyles[first];
  const cell: SourceCell = {
    ...readValue(attributes, kind, lines, looks.hasShortDates(look)),
    formula: formula === undefined ? null : readOpenFormula(formula),
    style: looks.getCellStyle(look),
  };
  for (let index = first; index <= Math.min(right, first + MAX_SPREADSHEET_COLUMNS); index += 1) {
    row.cells.set(index, cell);
  }
}

function readValue(
  attributes: XmlAttributes,
  kind: string | undefined,
  lines: readonly string[],
  isShortDate: boolean,
): Pick<SourceCell, 'value' | 'text' | 'format' | 'isError'> {
  const text = lines.length > 0 ? lines.join('\n') : findWrittenValue(attributes);
  switch (kind) {
    case undefined:
      return { value: null, format: 0 };
    case 'float':
    case 'percentage':
    case 'currency':
      return { value: Number(attributes['office:value']), text, format: 0 };
    case 'date':
    case 'time':
      return isShortDate
        ? { value: toDayNumber(attributes['office:date-value'] ?? ''), format: 14 }
        : { value: 0, text, format: 14 };
    case 'boolean':
      return { value: attributes['office:boolean-value'] === 'true', text, format: 0 };
    default:
      return { value: text, format: 0, ...(kind === 'error' && { isError: true }) };
  }
}

/** Some programs leave out how a value is shown. */
function findWrittenValue(attributes: XmlAttributes): string {
  const names = ['value', 'date-value', 'time-value', 'boolean-value', 'string-value'];
  return names.map((name) => attributes[`office:${name}`]).find((value) => value !== undefined) ?? '';
}

/** As other programs write it: without the brackets around cells, and with commas. */
function readOpenFormula(formula: string): string {
  return formula.replace(/^\w*:?=/, '').replace(/"[^"]*"|\[([^\]]*)\]|;/g, (found, cells?: string) => {
    if (cells === undefined) return found === ';' ? ',' : found;
    return cells
      .split(':')
      .map((cell) => {
        const dot = cell.lastIndexOf('.');
        return `${dot > 0 ? `${cell.slice(0, dot).replace(/^\$/, '')}!` : ''}${cell.slice(dot + 1)}`;
      })
      .join(':');
  });
}

function countRepeats(attributes: XmlAttributes, of: 'rows' | 'columns'): number {
  const most = of === 'rows' ? MAX_EXCEL_ROWS : MAX_EXCEL_COLUMNS;
  return clamp(readCount(attributes[`table:number-${of}-repeated`]), 1, most);
}

function isCollapsed({ 'table:visibility': visibility = 'visible' }: XmlAttributes): boolean {
  return visibility !== 'visible';
}

/** How each sheet was last looked at, by its name. */
async function readViews(opened: OfficePackage): Promise<ReadonlyMap<string, Partial<SpreadsheetView>>> {
  const items = new Map<string, Map<string, string>>();
  let table: Map<string, string> | null = null;
  let item: string | null = null;
  await parseXml(opened.readPieces('settings.xml'), {
    open(name, { 'config:name': label = '' }, parents) {
      if (name === 'config-item-map-entry' && parents.at(-1) === 'config-item-map-named') {
        table = new Map();
        items.set(label, table);
      }
      item = name === 'config-item' ? label : null;
    },
    text(text) {
      if (table && item !== null) table.set(item, (table.get(item) ?? '') + text);
    },
    close(name) {
      item = null;
      if (name === 'config-item-map-entry') table = null;
    },
  });
  const FROZEN = '2';
  return new Map(
    [...items].map(([name, values]) => {
      const read = (key: string) => readCount(values.get(key));
      const frozen = (side: string) =>
        values.get(`${side}SplitMode`) === FROZEN ? read(`${side}SplitPosition`) : 0;
      return [
        name,
        {
          showGridLines: values.get('ShowGrid') !== 'false',
          displayScale: clamp(read('ZoomValue') || 100, 10, 400) / 100,
          frozenColumns: frozen('Horizontal'),
          frozenRows: frozen('Vertical'),
          initialSelection: { rowIndex: read('CursorPositionY'), columnIndex: read('CursorPositionX') },
        },
      ];
    }),
  );
}
