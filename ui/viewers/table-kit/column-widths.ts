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
  const most = EDITABLE_TABLE_COLUMN_RESIZE_MAX_WIDTH;
  return Math.round(Math.max(EDITABLE_TABLE_COLUMN_MIN_WIDTH, Math.min(width, most)));
}

/** Shares the room out as the columns have it now; whoever meets a limit leaves the rest to the others. */
export function fitEditableTableColumnWidths(widths: readonly number[], room: number): readonly number[] {
  const fitted = widths.map(clampEditableTableColumnWidth);
  let open = new Set(fitted.keys());
  for (let isSettled = false; !isSettled && open.size > 0;) {
    const fixed = fitted.reduce((sum, width, column) => sum + (open.has(column) ? 0 : width), 0);
    const weight = [...open].reduce((sum, column) => sum + widths[column]!, 0);
    const shares = [...open].map((column) => [column, (widths[column]! / weight) * (room - fixed)] as const);
    isSettled = true;
    open = new Set();
    for (const [column, share] of shares) {
      fitted[column] = clampEditableTableColumnWidth(Math.floor(share));
      if (fitted[column] === Math.floor(share)) open.add(column);
      else isSettled = false;
    }
  }
  return fitted;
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
