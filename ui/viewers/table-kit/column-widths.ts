/*
 * How wide the columns of a table are, in pixels. It is told from the texts alone, so that no table has to be measured
 * before it is drawn.
 */

export const EDITABLE_TABLE_COLUMN_MIN_WIDTH = 96;
/** Of a width that nobody has chosen. */
const EDITABLE_TABLE_COLUMN_INITIAL_MAX_WIDTH = 220;
const EDITABLE_TABLE_COLUMN_RESIZE_MAX_WIDTH = 560;
/** So many rows stand for all. */
const EDITABLE_TABLE_COLUMN_WIDTH_SAMPLE_ROWS = 60;

const LETTER_WIDTH = 7.3;
const ROOM_AROUND_TEXT = 26;

/** The texts of a row, in the order of the columns. */
type GetCells<Row> = (row: Row) => readonly string[];

/** For the first look at a table. */
export function estimateEditableTableColumnWidths<Row>(
  rows: readonly Row[],
  columns: number,
  getCells: GetCells<Row>,
): readonly number[] {
  const sample = sampleTableRows(rows).map(getCells);
  return Array.from({ length: columns }, (_, column) =>
    Math.min(estimateWidth(sample, column), EDITABLE_TABLE_COLUMN_INITIAL_MAX_WIDTH),
  );
}

/** So that one column shows all of its text. */
export function estimateEditableTableColumnWidth<Row>(
  rows: readonly Row[],
  column: number,
  getCells: GetCells<Row>,
): number {
  return clampEditableTableColumnWidth(estimateWidth(sampleTableRows(rows).map(getCells), column));
}

export function clampEditableTableColumnWidth(width: number): number {
  return Math.round(limitWidth(width));
}

function limitWidth(width: number): number {
  return Math.max(EDITABLE_TABLE_COLUMN_MIN_WIDTH, Math.min(width, EDITABLE_TABLE_COLUMN_RESIZE_MAX_WIDTH));
}

/** Shares the room out as the columns have it now; whoever meets a limit leaves the rest to the others. */
export function fitEditableTableColumnWidths(widths: readonly number[], room: number): readonly number[] {
  const weights = widths.map(clampEditableTableColumnWidth);
  if (!(room > 0)) return weights;
  const total = Math.max(
    EDITABLE_TABLE_COLUMN_MIN_WIDTH * weights.length,
    Math.min(Math.floor(room), EDITABLE_TABLE_COLUMN_RESIZE_MAX_WIDTH * weights.length),
  );
  const shares = [...weights];
  const open = new Set(weights.keys());
  let rest = total;
  let weight = sum(weights);
  for (let before = Infinity; open.size < before;) {
    before = open.size;
    for (const column of open) {
      const share = (weights[column]! / weight) * rest;
      shares[column] = limitWidth(share);
      if (shares[column] === share) continue;
      open.delete(column);
      rest -= shares[column];
      weight -= weights[column]!;
    }
  }
  return roundShares(shares, total);
}

/** The pixels that are left go to those who have lost most. */
function roundShares(shares: readonly number[], total: number): readonly number[] {
  const rounded = shares.map(Math.floor);
  let left = total - sum(rounded);
  for (const column of [...shares.keys()].toSorted(
    (one, other) => (shares[other]! % 1) - (shares[one]! % 1),
  )) {
    if (left <= 0) break;
    if (rounded[column]! >= EDITABLE_TABLE_COLUMN_RESIZE_MAX_WIDTH) continue;
    rounded[column]! += 1;
    left -= 1;
  }
  return rounded;
}

function sum(widths: readonly number[]): number {
  return widths.reduce((total, width) => total + width, 0);
}

/** From the top to the bottom, with the first row and the last one. */
function sampleTableRows<Row>(rows: readonly Row[]): readonly Row[] {
  const last = EDITABLE_TABLE_COLUMN_WIDTH_SAMPLE_ROWS - 1;
  if (rows.length <= last) return rows;
  return Array.from(
    { length: last + 1 },
    (_, index) => rows[Math.round((index * (rows.length - 1)) / last)]!,
  );
}

function estimateWidth(rows: readonly (readonly string[])[], column: number): number {
  const longest = rows.reduce((most, row) => Math.max(most, measureText(row[column] ?? '')), 0);
  return Math.ceil(longest * LETTER_WIDTH) + ROOM_AROUND_TEXT;
}

/** In letters; those of Chinese and Japanese are as wide as two. */
function measureText(text: string): number {
  const wide = text.match(/[\u1100-\uffe6]/g)?.length ?? 0;
  return text.length + wide;
}
