/*
 * Turns an edit of rows, columns or many cells into the new lines of a table and leaves the
 * document itself alone. Row edits and a new alignment reuse the lines as written, whereas changes
 * to the set or order of columns read the cells and write the whole table anew. Structure
 * operations also return the cell to focus. Filling with many texts keeps the lines it does not
 * reach, unless the table must grow wider.
 */
import { moveItem } from '../../../../core/move-item.ts';
import type { MarkdownTable, MarkdownTableAlignment } from '../../contract/feature-data.ts';
import {
  readTableCells,
  sanitizeMarkdownTableCell,
  serializeMarkdownTable,
  writeDelimiterCell,
  writeTableRow,
} from './table-text.ts';

/** A cell. Row 0 is the header. */
export interface MarkdownTableFocusTarget {
  /**
   * Body row n is rows[n - 1] of the table, hence the many steps of one below.
   */
  readonly rowIndex: number;
  readonly columnIndex: number;
}

/** What people do with whole rows and columns, seen from one cell of them. */
export type MarkdownTableStructureOperation = MarkdownTableFocusTarget &
  (
    | {
        readonly type:
          | 'insert-row-above'
          | 'insert-row-below'
          | 'delete-row'
          | 'move-row-up'
          | 'move-row-down'
          | 'duplicate-row'
          | 'insert-column-left'
          | 'insert-column-right'
          | 'delete-column'
          | 'move-column-left'
          | 'move-column-right'
          | 'delete-table';
      }
    | { readonly type: 'move-row-to'; readonly targetRowIndex: number }
    | { readonly type: 'move-column-to'; readonly targetColumnIndex: number }
    | { readonly type: 'set-column-alignment'; readonly alignment: MarkdownTableAlignment }
  );

interface MarkdownTableOperationResult {
  /** All lines of the table; none when it goes. */
  readonly lines: readonly string[];
  /** Where the user goes on. */
  readonly focus: MarkdownTableFocusTarget | null;
}

/** The header stays where it is. Rows that are only moved stay as they were written. */
export function applyMarkdownTableOperation(
  table: MarkdownTable,
  operation: MarkdownTableStructureOperation,
): MarkdownTableOperationResult {
  const { columnIndex } = operation;
  // Held between the header and the last body row: with 2 body rows, 7 becomes 2. The column is
  // taken as given.
  const rowIndex = Math.max(0, Math.min(operation.rowIndex, table.rows.length));
  const body = table.rows.map(({ source }) => source);
  // The focus may not lie below the last row. Deleting row 2 of 2 leaves one row, so the focus
  // goes to row 1.
  const withRows = (rows: readonly string[], row: number, column = columnIndex) => ({
    lines: [table.header.source, table.delimiter.source, ...rows],
    focus: { rowIndex: Math.min(row, rows.length), columnIndex: column },
  });
  const moveRow = (to: number) => {
    // Row 0 is no target, as nothing may stand above the header: moving row 2 to 0 makes it row 1.
    // The header itself does not move.
    const target = Math.max(1, Math.min(to, body.length));
    return rowIndex === 0 ? withRows(body, 0) : withRows(moveItem(body, rowIndex - 1, target - 1), target);
  };
  const moveColumn = (to: number) => {
    const target = Math.max(0, Math.min(to, table.alignments.length - 1));
    return withColumns(table, (items) => moveItem(items, columnIndex, target), {
      rowIndex,
      columnIndex: target,
    });
  };
  // One past the last column is allowed and appends. The empty item is '' in a row and null among
  // the alignments.
  const insertColumn = (at: number) =>
    withColumns(table, (items, empty) => items.toSpliced(at, 0, empty), { rowIndex, columnIndex: at });

  switch (operation.type) {
    case 'insert-row-above': {
      // Above the header there is no room, so the new row becomes the first of the body.
      const at = Math.max(1, rowIndex);
      return withRows(body.toSpliced(at - 1, 0, writeEmptyRow(table)), at, 0);
    }
    case 'insert-row-below':
      // Row n is body item n - 1, so splicing at n puts the new row right behind it, and behind
      // the header for 0.
      return withRows(body.toSpliced(rowIndex, 0, writeEmptyRow(table)), rowIndex + 1, 0);
    case 'duplicate-row': {
      // A copy of the header becomes the first body row.
      const copy = rowIndex === 0 ? table.header.source : body[rowIndex - 1]!;
      return withRows(body.toSpliced(rowIndex, 0, copy), rowIndex + 1, 0);
    }
    case 'delete-row':
      return withRows(rowIndex === 0 ? body : body.toSpliced(rowIndex - 1, 1), rowIndex);
    case 'move-row-up':
      return moveRow(rowIndex - 1);
    case 'move-row-down':
      return moveRow(rowIndex + 1);
    case 'move-row-to':
      return moveRow(operation.targetRowIndex);
    case 'insert-column-left':
      return insertColumn(columnIndex);
    case 'insert-column-right':
      return insertColumn(columnIndex + 1);
    case 'delete-column':
      // The last remaining column stays, since a table needs at least one.
      if (table.alignments.length === 1) return withRows(body, rowIndex);
      return withColumns(table, (items) => items.toSpliced(columnIndex, 1), {
        rowIndex,
        columnIndex: Math.min(columnIndex, table.alignments.length - 2),
      });
    case 'move-column-left':
      return moveColumn(columnIndex - 1);
    case 'move-column-right':
      return moveColumn(columnIndex + 1);
    case 'move-column-to':
      return moveColumn(operation.targetColumnIndex);
    case 'set-column-alignment': {
      const { alignment } = operation;
      const align = alignDelimiter(table, columnIndex, alignment);
      return { lines: [table.header.source, align, ...body], focus: { rowIndex, columnIndex } };
    }
    case 'delete-table':
      return { lines: [], focus: null };
  }
}

/** Puts many texts into the cells from one of them on. Where the table is too small, it grows. */
export function fillMarkdownTable(
  table: MarkdownTable,
  { rowIndex, columnIndex }: MarkdownTableFocusTarget,
  texts: readonly (readonly string[])[],
): readonly string[] {
  const { header, delimiter, rows, alignments } = table;
  // The columns needed to hold the longest row of texts: 2 texts from column 1 on need 3.
  const width = columnIndex + Math.max(...texts.map(({ length }) => length));
  const lines = [header, ...rows].map(({ source }) => source);
  const filled = Array.from({ length: Math.max(lines.length, rowIndex + texts.length) }, (_, row) => {
    const cells = readTableCells(lines[row] ?? '').map(({ text }) => text);
    const added = texts[row - rowIndex];
    if (!added) return cells;
    // Short rows are padded first, because toSpliced moves a start beyond the end back to the end.
    // In a table of 3 columns, a text for column 2 of the row "| 1 |" would otherwise land in
    // column 1.
    const padded = Array.from(
      { length: Math.max(cells.length, alignments.length) },
      (__, column) => cells[column] ?? '',
    );
    return padded.toSpliced(columnIndex, added.length, ...added);
  });
  // A wider table needs a new delimiter line too, so all its lines are written again.
  if (width > alignments.length) return serializeMarkdownTable(filled, alignments);
  // Reading the cells took the backslashes off their pipes, so a line that is rewritten has to be
  // escaped again. Rows without new texts keep their exact source.
  const [first, ...body] = filled.map((cells, row) =>
    texts[row - rowIndex]
      ? writeTableRow(cells.map(sanitizeMarkdownTableCell), getWidths(table))
      : lines[row]!,
  );
  return [first!, delimiter.source, ...body];
}

function writeEmptyRow(table: MarkdownTable): string {
  return writeTableRow(
    table.alignments.map(() => ''),
    getWidths(table),
  );
}

/** With them, the pipes of a new line stand below those of the others. */
function getWidths({ alignments, delimiter }: MarkdownTable): readonly number[] {
  const cells = readTableCells(delimiter.source);
  return alignments.map((_, column) => {
    const { start, end } = cells[column] ?? { start: 0, end: 0 };
    // writeTableRow adds a space on both sides, which the 2 takes off: "| ---- |" gives 4. "|---|"
    // would give 1 and is raised to 3.
    return Math.max(3, end - start - 2);
  });
}

/**
 * Applies one change to the cells of each row and to the alignments alike, so that the two stay in
 * step. Rows are first brought to the number of alignments, with '' for cells they lack; otherwise
 * the same index could mean different columns.
 */
function withColumns(
  { header, rows, alignments }: MarkdownTable,
  change: <Item>(items: readonly Item[], empty: Item) => readonly Item[],
  focus: MarkdownTableFocusTarget,
): MarkdownTableOperationResult {
  const texts = [header, ...rows].map(({ source }) => {
    const cells = readTableCells(source);
    return change(
      alignments.map((_, column) => cells[column]?.text ?? ''),
      '',
    );
  });
  return { lines: serializeMarkdownTable(texts, change(alignments, null)), focus };
}

/** As wide as before, where there is room. */
function alignDelimiter(
  { delimiter, alignments }: MarkdownTable,
  column: number,
  alignment: MarkdownTableAlignment,
): string {
  // Only this cell is replaced, so the rest of the line keeps its spacing. The two ends take one
  // character each: "---" centered is ":-:", while "--" grows to 3. If the delimiter lacks the
  // cell, the whole line is written anew.
  const cell = readTableCells(delimiter.source)[column];
  const start = alignment === 'left' || alignment === 'center' ? ':' : '-';
  const end = alignment === 'right' || alignment === 'center' ? ':' : '-';
  if (!cell) return writeTableRow(alignments.with(column, alignment).map(writeDelimiterCell));
  const dashes = '-'.repeat(Math.max(1, cell.text.length - 2));
  return delimiter.source.slice(0, cell.from) + start + dashes + end + delimiter.source.slice(cell.to);
}
