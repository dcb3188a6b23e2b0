import { MAX_EXCEL_COLUMNS, MAX_EXCEL_ROWS, type CellRange } from './cell-reference.ts';
import type { SpreadsheetCellStyle, SpreadsheetView } from './workbook-model.ts';

/* What is found in a file, before it is made fit for the page. */

/**
 * Of whatever a file lists more than once: formats, widths, merged cells. Office programs write fewer; a file that was made
 * to fill the memory would have millions.
 */
const MAX_LISTED = 65_536;

/** Whatever comes after those is left out. */
export function addListed<Item>(list: Item[], item: Item): void {
  if (list.length < MAX_LISTED) list.push(item);
}

export interface SourceWorkbook {
  readonly sheets: readonly SourceSheetEntry[];
  /** Cells name theirs by its place. */
  readonly styles: readonly SpreadsheetCellStyle[];
  /** Dates are days since 1904, not since 1900. */
  readonly countsFrom1904: boolean;
}

export interface SourceSheetEntry {
  readonly name: string;
  readonly isHidden: boolean;
  readonly read: () => Promise<SourceSheet>;
}

export interface SourceSheet extends SpreadsheetView {
  readonly rows: ReadonlyMap<number, SourceRow>;
  /** The columns that have something to tell, in any order. */
  readonly columns: readonly SourceColumns[];
  readonly merges: readonly CellRange[];
  /** All cells that there are, also those which were not kept. Null for a sheet without any. */
  readonly range: CellRange | null;
  /** Within that range. */
  readonly hiddenRowCount: number;
}

export interface SourceRow {
  readonly isHidden: boolean;
  /** In pixels. */
  readonly height: number | null;
  readonly cells: ReadonlyMap<number, SourceCell>;
}

export interface SourceColumns {
  readonly first: number;
  readonly last: number;
  readonly isHidden: boolean;
  /** In pixels. */
  readonly width: number | null;
}

export interface SourceCell {
  /** Dates are numbers. Null for an empty cell, and for a formula that was never calculated. */
  readonly value: string | number | boolean | null;
  readonly isError?: boolean;
  /** A number format as Excel writes it, or the number of one that every workbook has. */
  readonly format: string | number;
  /** As the file itself writes the value, where it does. */
  readonly text?: string;
  readonly formula: string | null;
  readonly style: number;
}

/** Days since the end of 1899, as other cells have them. */
export function toDayNumber(date: string): number {
  return Date.parse(/T.*(?:Z|[+-]\d\d:\d\d)$|^[^T]*$/.test(date) ? date : `${date}Z`) / 86_400_000 + 25_569;
}

export const DEFAULT_VIEW: SpreadsheetView = {
  showGridLines: true,
  rightToLeft: false,
  displayScale: 1,
  frozenRows: 0,
  frozenColumns: 0,
  initialSelection: null,
};

/** Grows around all cells that it is told of, but never beyond what a sheet can have. */
export function createRangeFinder(): {
  readonly add: (rowIndex: number, columnIndex: number) => void;
  readonly get: () => CellRange | null;
} {
  let [top, left, bottom, right] = [Infinity, Infinity, -1, -1];
  return {
    add(rowIndex, columnIndex) {
      if (rowIndex < top) top = rowIndex;
      if (rowIndex > bottom) bottom = rowIndex;
      if (columnIndex < left) left = columnIndex;
      if (columnIndex > right) right = columnIndex;
    },
    get: () =>
      bottom < 0
        ? null
        : {
            start: { rowIndex: top, columnIndex: left },
            end: {
              rowIndex: Math.min(bottom, MAX_EXCEL_ROWS - 1),
              columnIndex: Math.min(right, MAX_EXCEL_COLUMNS - 1),
            },
          },
  };
}
