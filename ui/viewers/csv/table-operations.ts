/*
 * Turns a wish to insert, copy, move or delete a row or column, or to enlarge the table, into a
 * new table and the cell to go on in. The place is first brought into range, then one case builds
 * the result. Changes to rows pass through withRows, which puts the line breaks right; changes to
 * columns pass through changeRows, with the list of column names changed alongside. Tables are
 * never changed in place, and they need at least one row, since the first and the last are read
 * without a check.
 */
import { moveItem } from '../../core/move-item.ts';
import { closeQuote, CsvModelRow, type DelimitedText } from './delimited-text.ts';

/** The text of a table, and names for its columns that move along with them. */
export interface CsvTable extends DelimitedText {
  /**
   * Its length is the width of the table; single rows may have fewer cells.
   */
  readonly columns: readonly number[];
}

/** Counted from 0, a header row included. */
export interface CsvTableFocusTarget {
  readonly rowIndex: number;
  readonly columnIndex: number;
}

/** What can be done with whole rows and columns; the place is the cell from which it was asked for. */
export type CsvTableStructureOperation = CsvTableFocusTarget &
  (
    | {
        readonly type:
          | 'insert-row-above'
          | 'insert-row-below'
          | 'duplicate-row'
          | 'move-row-up'
          | 'move-row-down'
          | 'delete-row'
          | 'insert-column-left'
          | 'insert-column-right'
          | 'move-column-left'
          | 'move-column-right'
          | 'delete-column';
      }
    | { readonly type: 'move-row-to'; readonly targetRowIndex: number }
    | { readonly type: 'move-column-to'; readonly targetColumnIndex: number }
    | {
        readonly type: 'expand-to-shape';
        /**
         * Without the header, unlike rowIndex.
         */
        readonly targetDataRowCount: number;
        readonly targetColumnCount: number;
      }
  );

interface CsvTableOperationResult {
  /** The same one when nothing has changed. */
  readonly table: CsvTable;
  /** Where to go on. */
  readonly focus: CsvTableFocusTarget;
}

/** So far a table can be made larger at once. Those that are larger already stay so. */
export const MAX_CSV_TABLE_DATA_ROWS = 10_000;
export const MAX_CSV_TABLE_COLUMNS = 256;

/**
 * Shared by all tables, so that no name is given twice. What is remembered under the name of a
 * deleted column can't pass to a new one.
 */
let lastColumn = 0;

export function createColumns(count: number): readonly number[] {
  return Array.from({ length: count }, () => (lastColumn += 1));
}

/** With a header, the first row stays where it is. What can't be done changes nothing. */
export function applyCsvTableOperation(
  table: CsvTable,
  headerEnabled: boolean,
  operation: CsvTableStructureOperation,
): CsvTableOperationResult {
  const { rows, columns } = table;
  const first = headerEnabled ? 1 : 0;
  const last = rows.length - 1;
  // With nothing but a header, first is 1 and last is 0, so row becomes 1, one past the end. A new
  // row can be inserted there, below the header.
  const row = clampInteger(operation.rowIndex, first, Math.max(first, last));
  const column = clampInteger(operation.columnIndex, 0, columns.length - 1);
  // False when the place had to be corrected, as for the header, or when no row is there.
  // Otherwise a neighbour would be moved, copied or deleted instead.
  const isMovable = row === operation.rowIndex && row <= last;
  const stay = { table, focus: { rowIndex: Math.min(row, last), columnIndex: column } };

  const insertRow = (at: number, source: CsvModelRow): CsvTableOperationResult => ({
    table: withRows(table, rows.toSpliced(at, 0, source)),
    focus: { rowIndex: at, columnIndex: 0 },
  });
  // A target out of range is refused, not corrected: moving the first row up asks for first - 1
  // and changes nothing.
  const moveRow = (target: number): CsvTableOperationResult => {
    const isPossible = isMovable && target !== row && target >= first && target <= last;
    if (!isPossible) return stay;
    return {
      table: withRows(table, moveItem(rows, row, target)),
      focus: { rowIndex: target, columnIndex: column },
    };
  };
  // The old width goes along, so that insertCell can tell full rows from short ones.
  const insertColumn = (at: number): CsvTableOperationResult => ({
    table: {
      ...changeRows(table, (cells) => insertCell(cells, at, columns.length)),
      columns: columns.toSpliced(at, 0, ...createColumns(1)),
    },
    focus: { ...stay.focus, columnIndex: at },
  });
  const moveColumn = (target: number): CsvTableOperationResult => {
    if (target === column || target < 0 || target >= columns.length) return stay;
    return {
      table: {
        ...changeRows(table, (cells) => moveCell(cells, column, target)),
        columns: moveItem(columns, column, target),
      },
      focus: { ...stay.focus, columnIndex: target },
    };
  };

  switch (operation.type) {
    case 'insert-row-above':
      return insertRow(Math.min(row, rows.length), createEmptyRow(table));
    case 'insert-row-below':
      return insertRow(Math.min(row + 1, rows.length), createEmptyRow(table));
    case 'duplicate-row': {
      // The row is read before it is known to be movable, so the index must be held within the
      // table. The copy is built without the id of its model, because rows are found again by
      // their ids.
      const { source, ending, delimiter } = rows[Math.min(row, last)]!;
      return isMovable ? insertRow(row + 1, new CsvModelRow(source, ending, delimiter)) : stay;
    }
    case 'move-row-up':
      return moveRow(row - 1);
    case 'move-row-down':
      return moveRow(row + 1);
    case 'move-row-to':
      return moveRow(clampInteger(operation.targetRowIndex, first, Math.max(first, last)));
    case 'delete-row': {
      if (!isMovable) return stay;
      // The only row is emptied instead, keeping its id and line break, since a table without rows
      // could not be handled here.
      const isOnly = rows.length === 1;
      const emptied = createEmptyRow(table).with({ ending: rows[0]!.ending, id: rows[0]!.id });
      const next = isOnly ? [emptied] : rows.toSpliced(row, 1);
      // The row that moves up gets the focus, or the new last one. When the only row below a
      // header goes, that is the header, at 0.
      const rowIndex = Math.min(row, next.length - 1);
      return { table: withRows(table, next), focus: { rowIndex, columnIndex: column } };
    }
    case 'insert-column-left':
      return insertColumn(column);
    case 'insert-column-right':
      return insertColumn(column + 1);
    case 'move-column-left':
      return moveColumn(column - 1);
    case 'move-column-right':
      return moveColumn(column + 1);
    case 'move-column-to':
      return moveColumn(clampInteger(operation.targetColumnIndex, 0, columns.length - 1));
    case 'delete-column': {
      // A table keeps its last column. Rows that end before the deleted column stay as they are.
      if (columns.length === 1) return stay;
      return {
        table: {
          ...changeRows(table, (cells) => (column < cells.length ? cells.toSpliced(column, 1) : cells)),
          columns: columns.toSpliced(column, 1),
        },
        focus: { ...stay.focus, columnIndex: Math.min(column, columns.length - 2) },
      };
    }
    case 'expand-to-shape': {
      const { targetDataRowCount, targetColumnCount } = operation;
      // Three rows with a header and a target of 5 give 5 + 1 - 3 = 3 new rows. A target below the
      // present size gives less than nothing, which counts as 0 below, so the table never shrinks.
      const addedRows = clampInteger(targetDataRowCount, 0, MAX_CSV_TABLE_DATA_ROWS) + first - rows.length;
      const addedColumns = clampInteger(targetColumnCount, 1, MAX_CSV_TABLE_COLUMNS) - columns.length;
      return {
        table: expand(table, Math.max(0, addedRows), Math.max(0, addedColumns)),
        focus: {
          rowIndex: addedRows > 0 ? rows.length : stay.focus.rowIndex,
          columnIndex: addedColumns > 0 ? columns.length : column,
        },
      };
    }
  }
}

function expand(table: CsvTable, addedRows: number, addedColumns: number): CsvTable {
  if (addedRows === 0 && addedColumns === 0) return table;
  const width = table.columns.length;
  const columns = [...table.columns, ...createColumns(addedColumns)];
  // Only rows of full width grow; short ones stay short. Without new columns the same cells are
  // given back, so that no row is written anew.
  const wider = {
    ...changeRows(table, (cells) =>
      cells.length === width && addedColumns > 0 ? [...cells, ...createEmptyCells(addedColumns)] : cells,
    ),
    columns,
  };
  if (addedRows === 0) return wider;
  // Made from the wider table, so that the new rows have the new width too.
  return withRows(wider, [...wider.rows, ...Array.from({ length: addedRows }, () => createEmptyRow(wider))]);
}

function createEmptyCells(count: number): readonly string[] {
  return Array.from({ length: count }, () => '');
}

function createEmptyRow({ rows, columns, lineEnding }: CsvTable): CsvModelRow {
  const { delimiter } = rows[0]!;
  // Three columns give two delimiters, one column an empty text.
  return new CsvModelRow(delimiter.repeat(columns.length - 1), lineEnding, delimiter);
}

/** Whether the text ends with a line break stays as it is, whichever row is the last one now. */
function withRows(table: CsvTable, rows: readonly CsvModelRow[]): CsvTable {
  // Moving b up in "a\nb" gives "b\na": b gets a line break because a row follows it now, and a
  // loses its own.
  const { lineEnding } = table;
  const { ending } = table.rows.at(-1)!;
  const last = rows.length - 1;
  return {
    ...table,
    rows: rows.map((row, index) => {
      // Only whether there is a line break is compared, so a last row with another kind of break
      // keeps it.
      if (index === last) return (row.ending === '') === (ending === '') ? row : row.with({ ending });
      if (row.ending !== '') return row;
      // This row was the last until now and may hold a quote without an end, which would take in
      // the rows that follow.
      return row.with({ source: closeQuote(row.source, row.delimiter), ending: lineEnding });
    }),
  };
}

/** Cells are handled as they stand in the file, so that each keeps its letters. */
function changeRows(table: CsvTable, change: (written: readonly string[]) => readonly string[]): CsvTable {
  // A change must give back the very same array for a row that it leaves alone; any other is
  // joined and replaces the text. The names in columns are left to the caller.
  const rows = table.rows.map((row) => {
    const { written, delimiter } = row;
    const next = change(written);
    return next === written ? row : row.with({ source: next.join(delimiter) });
  });
  return { ...table, rows };
}

/** A row that ends before that column has nothing to move. */
function insertCell(written: readonly string[], at: number, columnCount: number): readonly string[] {
  // An empty line in a table of several columns stays empty; in one of a single column it is a row
  // with an empty cell and gets a second.
  const isBlank = written.length === 1 && written[0] === '' && columnCount > 1;
  // A place behind the last cell counts only for full rows. With three columns and a new one at 3,
  // a row of three cells gets a fourth, and a row of two stays.
  const isTouched = at < written.length || written.length === columnCount;
  return isTouched && !isBlank ? written.toSpliced(at, 0, '') : written;
}

/**
 * When both places lie behind the end of the row, there is nothing to move. Otherwise it is filled
 * up as far as needed: "a" moved from 0 to 2 gives two empty cells and then "a". Empty cells at
 * the end are taken off again, but not below the former length, so those that the file had are
 * kept.
 */
function moveCell(written: readonly string[], from: number, to: number): readonly string[] {
  if (Math.min(from, to) >= written.length) return written;
  const missing = createEmptyCells(Math.max(0, Math.max(from, to) + 1 - written.length));
  const moved = [...moveItem([...written, ...missing], from, to)];
  while (moved.length > written.length && moved.at(-1) === '') moved.pop();
  return moved;
}

/**
 * Fractions are cut off. NaN and both infinities give the minimum, so an infinite value does not
 * mean the maximum.
 */
function clampInteger(value: number, minimum: number, maximum: number): number {
  return Number.isFinite(value) ? Math.max(minimum, Math.min(Math.trunc(value), maximum)) : minimum;
}
