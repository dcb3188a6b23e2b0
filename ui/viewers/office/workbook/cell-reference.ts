/*
 * Translates between names of cells such as B7 and indexes that count from zero, and moves the
 * references within a formula. Ranges and formulas both read their cells through
 * decodeCellReference, so a name beyond the limits of a sheet makes a range null and stays as it
 * is in a formula.
 */
import type { SpreadsheetCellAddress } from './workbook-model.ts';

export const MAX_EXCEL_ROWS = 1_048_576;
export const MAX_EXCEL_COLUMNS = 16_384;

export interface CellRange {
  readonly start: SpreadsheetCellAddress;
  /** Belongs to it. */
  readonly end: SpreadsheetCellAddress;
}

/** A, B … Z, AA … */
export function spreadsheetColumnLabel(columnIndex: number): string {
  let label = '';
  // The letters are digits from 1 to 26 without a zero, hence the minus one in each round. Index
  // 27 starts as 28 and gives B, then 1 gives A: AB. A negative index counts as 0.
  for (let rest = Math.max(0, columnIndex) + 1; rest > 0; rest = Math.floor((rest - 1) / 26)) {
    label = String.fromCharCode(65 + ((rest - 1) % 26)) + label;
  }
  return label;
}

/** Null for what names no cell of a sheet, such as a whole column. */
export function decodeCellReference(reference: string): SpreadsheetCellAddress | null {
  const [, letters, digits] =
    /^([A-Z]{1,3})([1-9]\d{0,6})$/.exec(reference.replaceAll('$', '').toUpperCase()) ?? [];
  if (letters === undefined) return null;
  let column = 0;
  // The reverse of the label: AB is 1, then 1 * 26 + 2 = 28, which is index 27.
  for (const letter of letters) column = column * 26 + letter.charCodeAt(0) - 64;
  const address = { rowIndex: Number(digits) - 1, columnIndex: column - 1 };
  return address.rowIndex < MAX_EXCEL_ROWS && address.columnIndex < MAX_EXCEL_COLUMNS ? address : null;
}

export function decodeCellRange(reference: string): CellRange | null {
  // A single cell is a range that starts and ends in it. One written backwards, such as B2:A1, is
  // null.
  const [first = '', last = first] = reference.split(':');
  const [start, end] = [decodeCellReference(first), decodeCellReference(last)];
  if (!start || !end || end.rowIndex < start.rowIndex || end.columnIndex < start.columnIndex) return null;
  return { start, end };
}

/** The formula of one cell as it reads in another: so many rows and columns further. */
export function shiftFormula(formula: string, rows: number, columns: number): string {
  // Quoted texts and sheet names match first and come back unchanged, so nothing inside them is
  // moved. The signs around a reference keep out names such as LOG10(. One row and one column
  // further, $A1 becomes $A2.
  return formula.replace(
    /"[^"]*"|'[^']*'|(?<![\w.$])(\$?)([A-Z]{1,3})(\$?)(\d{1,7})(?![\w.(])/g,
    (found, fixedColumn?: string, letters?: string, fixedRow?: string, digits?: string) => {
      const cell = letters === undefined ? null : decodeCellReference(letters + digits);
      if (!cell) return found;
      const column = fixedColumn === '$' ? cell.columnIndex : cell.columnIndex + columns;
      const row = fixedRow === '$' ? cell.rowIndex : cell.rowIndex + rows;
      return `${fixedColumn}${spreadsheetColumnLabel(column)}${fixedRow}${row + 1}`;
    },
  );
}
