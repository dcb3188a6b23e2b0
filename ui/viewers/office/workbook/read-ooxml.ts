import { codedError } from '#shared/coded-error.ts';
import { clamp } from '../../../core/clamp.ts';
import type { OfficePackage } from '../packages/office-package.ts';
import {
  decodeCellRange,
  decodeCellReference,
  MAX_EXCEL_COLUMNS,
  shiftFormula,
  type CellRange,
} from './cell-reference.ts';
import { createXmlReader, parseXml, type XmlAttributes } from '../packages/parse-xml.ts';
import { readCellFormats, readCount, readFlag, readNumber, type CellFormats } from './read-look.ts';
import { OOXML_ROWS, skipRows } from './skip-rows.ts';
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

/** Null for a package whose parts are no XML. */
export async function readOoxmlWorkbook(opened: OfficePackage): Promise<SourceWorkbook | null> {
  const [part = 'xl/workbook.xml'] = [...(await readTargets(opened, '', 'officeDocument')).values()];
  if (!part.endsWith('.xml')) return null;
  const targets = await readTargets(opened, part);
  const findPart = async (type: string) => [...(await readTargets(opened, part, type)).values()][0] ?? '';
  const formats = await readCellFormats(opened, {
    styles: await findPart('styles'),
    theme: await findPart('theme'),
  });
  const strings = createSharedStrings(opened.readPieces(await findPart('sharedStrings')));
  const entries: { name: string; isHidden: boolean; part: string }[] = [];
  let countsFrom1904 = false;
  await parseXml(opened.readPieces(part), {
    open(name, attributes, parents) {
      if (parents.length === 0 && name !== 'workbook') {
        throw codedError('NO_WORKBOOK', 'This file holds no workbook.');
      }
      if (name === 'workbookPr') countsFrom1904 = readFlag(attributes['date1904'], false);
      if (name !== 'sheet') return;
      const id = Object.entries(attributes).find(([key]) => key.endsWith(':id'))?.[1] ?? '';
      const isHidden = (attributes['state'] ?? 'visible') !== 'visible';
      addListed(entries, { name: attributes['name'] ?? '', isHidden, part: targets.get(id) ?? '' });
    },
  });
  return {
    countsFrom1904,
    styles: formats.styles,
    sheets: entries.map((entry) => ({
      ...entry,
      read: () => readSheet(opened, entry.part, formats, strings),
    })),
  };
}

/** The parts that a part speaks of, by the names that it has for them. */
async function readTargets(
  opened: OfficePackage,
  part: string,
  type = '',
): Promise<ReadonlyMap<string, string>> {
  const folder = part.slice(0, part.lastIndexOf('/') + 1);
  const targets = new Map<string, string>();
  await parseXml(opened.readPieces(`${folder}_rels/${part.slice(folder.length)}.rels`), {
    open(name, attributes) {
      const { Id: id = '', Target: target = '', Type: kind = '', TargetMode: mode } = attributes;
      if (name !== 'Relationship' || mode === 'External' || !kind.endsWith(type)) return;
      targets.set(id, URL.parse(target.replaceAll('\\', '/'), `a:///${folder}`)?.pathname.slice(1) ?? '');
    },
  });
  return targets;
}

/** The texts of all sheets, in the order of their first use: of long ones only the beginning is read. */
function createSharedStrings(pieces: AsyncGenerator<string>): (index: number) => Promise<string> {
  const texts: string[] = [];
  let [text, isRead] = ['', false];
  let isText = false;
  const reader = createXmlReader({
    open(name, _, parents) {
      isText = name === 't' && parents.at(-1) !== 'rPh'; // how it is pronounced
    },
    text(more) {
      if (isText) text += more;
    },
    close(name) {
      isText = false;
      if (name !== 'si') return;
      texts.push(readText(text));
      text = '';
    },
  });
  return async (index) => {
    while (texts.length <= index && !isRead) {
      // oxlint-disable-next-line no-await-in-loop -- never more than one is expanded
      const { value, done } = await pieces.next();
      if (done) isRead = true;
      else reader.write(value);
    }
    return texts[index] ?? '';
  };
}

/** With those in hidden columns. */
const MAX_CELLS_IN_ROW = 1000;

interface MutableRow extends SourceRow {
  readonly cells: Map<number, SourceCell>;
}

/** A cell of which the parser is just being told. */
interface OpenCell {
  readonly rowIndex: number;
  readonly columnIndex: number;
  readonly type: string;
  readonly style: number;
  value: string | null;
  formula: string | null;
  shared: string | null;
}

async function readSheet(
  opened: OfficePackage,
  part: string,
  { numberFormats }: CellFormats,
  getString: (index: number) => Promise<string>,
): Promise<SourceSheet> {
  const rows = new Map<number, MutableRow>();
  const columns: SourceColumns[] = [];
  const merges: CellRange[] = [];
  const used = createRangeFinder();
  const sharedFormulas = new Map<string, { readonly formula: string; readonly cell: OpenCell }>();
  const sharedTexts: {
    readonly cells: Map<number, SourceCell>;
    readonly column: number;
    readonly index: number;
  }[] = [];
  const hiddenRows: number[] = [];
  let view: SpreadsheetView | null = null;
  let [rowIndex, columnIndex, firstRow] = [-1, -1, -1];
  let row: MutableRow | null = null;
  let visibleCells = 0;
  let cell: OpenCell | null = null;
  let target: 'value' | 'formula' | null = null;

  const hiddenColumns = new Set<number>();

  const isPastEnd = () => firstRow >= 0 && rowIndex >= firstRow + MAX_SPREADSHEET_ROWS;

  function addColumns(range: SourceColumns): void {
    addListed(columns, range);
    for (let index = range.first; range.isHidden && index <= range.last; index += 1) hiddenColumns.add(index);
  }

  function openRow(attributes: XmlAttributes): void {
    rowIndex = attributes['r'] === undefined ? rowIndex + 1 : readCount(attributes['r']) - 1;
    [columnIndex, visibleCells, row] = [-1, 0, null];
    const isHiddenRow = readFlag(attributes['hidden'], false);
    if (isHiddenRow) hiddenRows.push(rowIndex);
    if (isPastEnd()) return;
    if (firstRow < 0) rows.clear(); // nothing has been written above
    const points = readNumber(attributes['ht']);
    row = { isHidden: isHiddenRow, height: points === null ? null : (points * 4) / 3, cells: new Map() };
    rows.set(rowIndex, row);
  }

  function openCell(attributes: XmlAttributes): void {
    columnIndex = decodeCellReference(attributes['r'] ?? '')?.columnIndex ?? columnIndex + 1;
    used.add(rowIndex, columnIndex);
    if (firstRow < 0) firstRow = rowIndex;
    if (!row || visibleCells === MAX_SPREADSHEET_COLUMNS || row.cells.size === MAX_CELLS_IN_ROW) return;
    if (!hiddenColumns.has(columnIndex)) visibleCells += 1;
    cell = {
      rowIndex,
      columnIndex,
      type: attributes['t'] ?? 'n',
      style: readCount(attributes['s']),
      value: null,
      formula: null,
      shared: null,
    };
  }

  function closeCell(closed: OpenCell): void {
    const { type, style, value } = closed;
    const code = numberFormats[style] ?? 0;
    if (type === 's' && value !== null) {
      sharedTexts.push({ cells: row!.cells, column: closed.columnIndex, index: Number(value) });
    }
    row!.cells.set(closed.columnIndex, {
      value: readValue(type, value),
      ...(type === 'e' && { isError: true }),
      format: code,
      formula: readFormula(closed),
      style,
    });
  }

  /** Cells below each other often have the same formula, which is written only once. */
  function readFormula(closed: OpenCell): string | null {
    const { formula, shared } = closed;
    if (shared === null) return formula;
    if (formula) sharedFormulas.set(shared, { formula, cell: closed });
    const origin = sharedFormulas.get(shared);
    if (!origin) return formula;
    const { rowIndex: top, columnIndex: left } = origin.cell;
    return shiftFormula(origin.formula, closed.rowIndex - top, closed.columnIndex - left);
  }

  const pieces = skipRows(opened.readPieces(part), OOXML_ROWS, isPastEnd, (number) => {
    rowIndex = number === undefined ? rowIndex + 1 : Number(number) - 1;
  });
  await parseXml(pieces, {
    open(name, attributes, parents) {
      switch (name) {
        case 'sheetView':
          view ??= readView(attributes);
          break;
        case 'pane':
          if (view && view.frozenRows + view.frozenColumns === 0) view = { ...view, ...readPane(attributes) };
          break;
        case 'selection':
          if (view && !view.initialSelection) {
            view = { ...view, initialSelection: decodeCellReference(attributes['activeCell'] ?? '') };
          }
          break;
        case 'col':
          addColumns(readColumns(attributes));
          break;
        case 'row':
          openRow(attributes);
          break;
        case 'c':
          openCell(attributes);
          break;
        case 'f':
          if (!cell) break;
          target = 'formula';
          cell.formula = '';
          if (attributes['t'] === 'shared') cell.shared = attributes['si'] ?? '';
          break;
        case 'v':
        case 't':
          if (!cell || parents.at(-1) === 'rPh') break;
          target = 'value';
          cell.value ??= '';
          break;
        case 'mergeCell': {
          const range = decodeCellRange(attributes['ref'] ?? '');
          if (!range) break;
          addListed(merges, range);
          for (const corner of [range.start, range.end]) used.add(corner.rowIndex, corner.columnIndex);
          break;
        }
      }
    },
    text(text) {
      if (cell && target) cell[target] += text;
    },
    close(name) {
      target = null;
      if (name !== 'c' || !cell) return;
      closeCell(cell);
      cell = null;
    },
  });
  for (const { cells, column, index } of sharedTexts) {
    // oxlint-disable-next-line no-await-in-loop -- most are there already
    cells.set(column, { ...cells.get(column)!, value: await getString(index) });
  }
  if (isPastEnd()) used.add(rowIndex, used.get()!.start.columnIndex);
  const range = used.get();
  return {
    ...DEFAULT_VIEW,
    ...(view as SpreadsheetView | null),
    rows,
    columns,
    merges,
    range,
    hiddenRowCount: hiddenRows.filter(
      (index) => range && index >= range.start.rowIndex && index <= range.end.rowIndex,
    ).length,
  };
}

function readValue(type: string, value: string | null): SourceCell['value'] {
  if (value === null || (value === '' && type === 'n')) return null;
  if (type === 'n') return Number(value);
  if (type === 'b') return value === '1' || value === 'true';
  if (type === 'd') return toDayNumber(value);
  return readText(value);
}

/** What XML would change or refuse is written as its number, such as the line breaks of many a database. */
function readText(written: string): string {
  return written
    .replace(/_x([\da-f]{4})_/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
    .replace(/\r\n?/g, '\n');
}

function readView(attributes: XmlAttributes): SpreadsheetView {
  const zoom = readNumber(attributes['zoomScale']);
  return {
    ...DEFAULT_VIEW,
    showGridLines: readFlag(attributes['showGridLines'], true),
    rightToLeft: readFlag(attributes['rightToLeft'], false),
    displayScale: zoom === null ? 1 : clamp(zoom, 10, 400) / 100,
  };
}

function readPane({ state, xSplit, ySplit }: XmlAttributes): Partial<SpreadsheetView> {
  if (state !== 'frozen' && state !== 'frozenSplit') return {};
  return { frozenRows: readCount(ySplit), frozenColumns: readCount(xSplit) };
}

function readColumns({ min, max, hidden, width }: XmlAttributes): SourceColumns {
  const characters = readNumber(width);
  return {
    first: readCount(min) - 1,
    last: Math.min(readCount(max), MAX_EXCEL_COLUMNS) - 1,
    isHidden: readFlag(hidden, false),
    width: characters === null ? null : characters * 7,
  };
}
