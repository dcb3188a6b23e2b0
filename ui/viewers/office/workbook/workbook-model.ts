/*
 * What the page is told of a workbook: plain records of a limited size, whatever the file holds. Rows and columns are
 * counted from 0. An index is a place in the sheet; a position is one among the rows and columns that came along, without
 * the hidden ones.
 */

export const MAX_SPREADSHEET_SHEETS = 12;
/** Of a sheet. */
export const MAX_SPREADSHEET_ROWS = 5_000;
export const MAX_SPREADSHEET_COLUMNS = 36;
/** Of a workbook, merged ones counted twice. */
export const MAX_SPREADSHEET_MATERIALIZED_CELLS = 200_000;
export const MAX_SPREADSHEET_STRING_PAYLOAD_BYTES = 12 * 1024 ** 2;
export const MAX_SPREADSHEET_STYLES = 2_048;

export type SpreadsheetCellKind = 'blank' | 'text' | 'number' | 'date' | 'boolean' | 'error';

export interface SpreadsheetCellBorder {
  readonly color: string;
  readonly style: 'solid' | 'dashed' | 'dotted' | 'double';
  readonly width: number;
}

/** Safe to hand to a renderer. Sizes are in pixels, colours have the form #rrggbb. */
export interface SpreadsheetCellStyle {
  readonly backgroundColor?: string;
  readonly color?: string;
  readonly fontFamily?: string;
  readonly fontSize?: number;
  readonly bold?: true;
  readonly italic?: true;
  readonly underline?: true;
  readonly wrapText?: true;
  readonly horizontalAlign?: 'left' | 'center' | 'right';
  readonly verticalAlign?: 'top' | 'middle' | 'bottom';
  readonly borderTop?: SpreadsheetCellBorder;
  readonly borderRight?: SpreadsheetCellBorder;
  readonly borderBottom?: SpreadsheetCellBorder;
  readonly borderLeft?: SpreadsheetCellBorder;
}

export interface SpreadsheetCellAddress {
  readonly rowIndex: number;
  readonly columnIndex: number;
}

export interface SpreadsheetCellPosition {
  readonly rowPosition: number;
  readonly columnPosition: number;
}

export interface SpreadsheetCell {
  readonly value: string;
  readonly kind: SpreadsheetCellKind;
  /** Without its equals sign. */
  readonly formula: string | null;
  /** Its place in the styles of the workbook. */
  readonly styleId: number;
}

/** The four lists have an entry for each column. */
export interface SpreadsheetSourceRow {
  readonly rowIndex: number;
  readonly height: number;
  readonly values: readonly string[];
  readonly kinds: readonly SpreadsheetCellKind[];
  readonly formulas: readonly (string | null)[];
  readonly styleIds: readonly number[];
}

export interface SpreadsheetColumn {
  readonly columnIndex: number;
  readonly width: number;
}

/** Several cells that are one. Both ends are positions and belong to it. */
export interface SpreadsheetMerge extends SpreadsheetCell {
  readonly startRow: number;
  readonly endRow: number;
  readonly startColumn: number;
  readonly endColumn: number;
}

/** How a sheet was looked at when it was saved. */
export interface SpreadsheetView {
  readonly showGridLines: boolean;
  readonly rightToLeft: boolean;
  /** 1 is the natural size. */
  readonly displayScale: number;
  readonly frozenRows: number;
  readonly frozenColumns: number;
  readonly initialSelection: SpreadsheetCellAddress | null;
}

export interface SpreadsheetSheet extends SpreadsheetView {
  readonly name: string;
  readonly rows: readonly SpreadsheetSourceRow[];
  readonly columns: readonly SpreadsheetColumn[];
  readonly merges: readonly SpreadsheetMerge[];
  readonly totalVisibleRows: number;
  readonly totalVisibleColumns: number;
  readonly hiddenRowCount: number;
  readonly hiddenColumnCount: number;
}

export type SpreadsheetBudgetTruncationReason = 'materialized-cell-limit' | 'string-payload-limit';

export interface SpreadsheetPreviewResult {
  readonly sheets: readonly SpreadsheetSheet[];
  /** The first is that of cells without one. */
  readonly styles: readonly SpreadsheetCellStyle[];
  readonly defaultFontFamily: string | null;
  readonly defaultFontSize: number | null;
  readonly totalVisibleSheets: number;
  readonly hiddenSheetCount: number;
  /** Why the rest is missing, if some of the workbook had to be left out for its size. */
  readonly truncationReasons: readonly SpreadsheetBudgetTruncationReason[];
}
