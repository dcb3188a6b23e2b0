/*
 * Finds the rows to draw for a scroll position, builds their cells with merges as spans, and tells
 * which cell a key or an address leads to. The start and end of a row window fit the arguments of
 * getSpreadsheetRenderRows; both leave out the end row, whereas a merge includes its last row and
 * column. Targets of keys and addresses pass through snapToMerge, so a selection inside a merge
 * becomes its top left cell. Rows without merges are kept by their source row and used again.
 */
import { calculateVariableTabularWindow } from '../../table-kit/tabular-window.ts';
import type {
  SpreadsheetCell,
  SpreadsheetCellAddress,
  SpreadsheetCellPosition,
  SpreadsheetMerge,
  SpreadsheetSheet,
  SpreadsheetSourceRow,
} from './workbook-model.ts';

/*
 * Which cells of a sheet are drawn, and where the keys lead. Rows and columns are positions.
 */

export interface SpreadsheetRowWindow {
  readonly startRow: number;
  /** No longer drawn. */
  readonly endRow: number;
  /**
   * Stands for the rows between the frozen ones and startRow, so that the drawn rows keep their
   * place in the scrolled height.
   */
  readonly topSpacerHeight: number;
  readonly bottomSpacerHeight: number;
}

export interface SpreadsheetRenderCell extends SpreadsheetCell, SpreadsheetCellPosition {
  readonly colSpan: number;
  readonly rowSpan: number;
}

export interface SpreadsheetRenderRow {
  readonly rowPosition: number;
  /** What it shows depends on the rows that are drawn with it. */
  readonly isMerged: boolean;
  /**
   * Cells that a merge covers are missing here, so an index in this list is not a column position.
   */
  readonly cells: readonly SpreadsheetRenderCell[];
}

interface VisibleRows {
  /** Where each row begins, and the last one ends. */
  readonly rowOffsets: readonly number[];
  readonly scrollTop: number;
  readonly viewportHeight: number;
  /** Are always drawn, apart from the window. */
  readonly frozenRows: number;
  readonly overscanRows: number;
}

export function getSpreadsheetVisibleRowWindow(rows: VisibleRows): SpreadsheetRowWindow {
  const { rowOffsets, scrollTop, viewportHeight, overscanRows } = rows;
  // The offsets have one entry more than there are rows, because the last one is the end of the
  // sheet.
  const rowCount = rowOffsets.length - 1;
  const frozenRows = Math.min(rows.frozenRows, rowCount);
  const seen = calculateVariableTabularWindow({
    offsets: rowOffsets,
    maximumItems: Infinity,
    overscanSize: 0,
    scrollOffset: scrollTop,
    viewportSize: viewportHeight,
  });
  // Frozen rows are drawn apart and must not appear twice. With 2 of them and 5 rows of overscan,
  // a first seen row of 10 starts the window at 5, and one of 3 starts it at 2 instead of -2.
  const startRow = Math.max(frozenRows, seen.start - overscanRows);
  // At least one row is asked for, even if none is seen, but never one behind the last row of the
  // sheet.
  const endRow = Math.min(rowCount, Math.max(startRow + 1, seen.end + overscanRows));
  return {
    startRow,
    endRow,
    topSpacerHeight: rowOffsets[startRow]! - rowOffsets[frozenRows]!,
    bottomSpacerHeight: rowOffsets[rowCount]! - rowOffsets[endRow]!,
  };
}

/** Of rows without merged cells, which are drawn the same in each frame that shows them. */
const plainRows = new WeakMap<SpreadsheetSourceRow, SpreadsheetRenderRow>();

/** A merge that begins above these rows is drawn from the first of them on, and keeps its own position. */
export function getSpreadsheetRenderRows(
  sheet: SpreadsheetSheet,
  startRow: number,
  endRow: number,
): readonly SpreadsheetRenderRow[] {
  // Narrows the merges to those that touch the window, so that the search in each row below has
  // fewer to go through.
  const merges = sheet.merges.filter((merge) => merge.startRow < endRow && merge.endRow >= startRow);
  return sheet.rows.slice(startRow, endRow).map((row, index) => {
    const rowPosition = startRow + index;
    const here = merges.filter((merge) => merge.startRow <= rowPosition && merge.endRow >= rowPosition);
    const isMerged = here.length > 0;
    // A row that is kept also keeps its position and its columns. A source row object must
    // therefore stay in its place and not be changed; a new content needs a new object. Merged
    // rows are not kept, because their spans change with the window.
    const known = isMerged ? undefined : plainRows.get(row);
    if (known) return known;
    const cells: SpreadsheetRenderCell[] = [];
    for (let columnPosition = 0; columnPosition < sheet.columns.length; columnPosition += 1) {
      const merge = here.find((one) => one.startColumn <= columnPosition && one.endColumn >= columnPosition);
      // For a merge of rows 3 to 8 in a window that starts at 5, this is 5. The cell is then drawn
      // in row 5 with a span of 4, if the window reaches that far, and still carries row position
      // 3.
      const first = merge && Math.max(merge.startRow, startRow);
      // The span of the drawn cell already fills these places; a cell here would push the rest of
      // the row to the right.
      if (merge && (first !== rowPosition || merge.startColumn !== columnPosition)) continue;
      // The formula is not chosen with ?? like the others: a merge without one would otherwise
      // show that of the row in which it happens to be drawn.
      cells.push({
        rowPosition: merge?.startRow ?? rowPosition,
        columnPosition,
        value: merge?.value ?? row.values[columnPosition]!,
        kind: merge?.kind ?? row.kinds[columnPosition]!,
        formula: merge ? merge.formula : row.formulas[columnPosition]!,
        styleId: merge?.styleId ?? row.styleIds[columnPosition]!,
        colSpan: merge ? merge.endColumn - merge.startColumn + 1 : 1,
        rowSpan: merge ? Math.min(merge.endRow + 1, endRow) - rowPosition : 1,
      });
    }
    const drawn = { rowPosition, isMerged, cells };
    if (!isMerged) plainRows.set(row, drawn);
    return drawn;
  });
}

export function findSpreadsheetCellPosition(
  { rows, columns, merges }: Pick<SpreadsheetSheet, 'rows' | 'columns' | 'merges'>,
  address: SpreadsheetCellAddress | null,
): SpreadsheetCellPosition | null {
  if (rows.length === 0 || columns.length === 0) return null;
  // Row and column are looked up apart from each other. What is not found gives -1 and becomes 0,
  // so an address whose row is missing keeps its column and goes to the first row.
  const row = rows.findIndex(({ rowIndex }) => rowIndex === address?.rowIndex);
  const column = columns.findIndex(({ columnIndex }) => columnIndex === address?.columnIndex);
  return snapToMerge(merges, Math.max(0, row), Math.max(0, column));
}

interface Navigation {
  readonly key: string;
  readonly selection: SpreadsheetCellPosition;
  readonly rowCount: number;
  readonly columnCount: number;
  /** How far a page is. */
  readonly pageRows: number;
  readonly merges: readonly SpreadsheetMerge[];
}

/** Null for a key that leads nowhere. */
export function getSpreadsheetNavigationTarget(navigation: Navigation): SpreadsheetCellPosition | null {
  const { key, selection, rowCount, columnCount, merges } = navigation;
  if (rowCount === 0 || columnCount === 0) return null;
  // A view lower than one row must still move by one.
  const pageRows = Math.max(1, navigation.pageRows);
  const { rowPosition: row, columnPosition: column } = selection;
  // Steps start from the edges of the merge. From one of rows 3 to 5, ArrowDown leads to 6; row 4
  // would snap back to the same cell, and the selection could never leave it.
  const from = findMerge(merges, row, column) ?? {
    startRow: row,
    endRow: row,
    startColumn: column,
    endColumn: column,
  };
  const target = {
    ArrowLeft: [row, from.startColumn - 1],
    ArrowRight: [row, from.endColumn + 1],
    Tab: [row, from.endColumn + 1],
    ArrowUp: [from.startRow - 1, column],
    ArrowDown: [from.endRow + 1, column],
    Enter: [from.endRow + 1, column],
    PageUp: [row - pageRows, column],
    PageDown: [row + pageRows, column],
    Home: [row, 0],
    End: [row, columnCount - 1],
  }[key];
  if (!target) return null;
  // At an edge the selection stays: ArrowLeft in column 0 asks for -1 and gets 0.
  const fit = (position: number, count: number) => Math.max(0, Math.min(position, count - 1));
  return snapToMerge(merges, fit(target[0]!, rowCount), fit(target[1]!, columnCount));
}

function snapToMerge(
  merges: readonly SpreadsheetMerge[],
  row: number,
  column: number,
): SpreadsheetCellPosition {
  const merge = findMerge(merges, row, column);
  return { rowPosition: merge?.startRow ?? row, columnPosition: merge?.startColumn ?? column };
}

export function findMerge(
  merges: readonly SpreadsheetMerge[],
  row: number,
  column: number,
): SpreadsheetMerge | undefined {
  return merges.find(
    ({ startRow, endRow, startColumn, endColumn }) =>
      startRow <= row && endRow >= row && startColumn <= column && endColumn >= column,
  );
}
