import type { CsvModelRow } from './delimited-text.ts';

/** So many rows tell what a column holds. */
const SAMPLE_ROWS = 20;
/** Also with a unit or a currency, and with blanks and signs between the digits. */
const NUMBER = /^[^\p{L}\d]{0,3}\d[\d.,’'\s]*\s?[%€$£¥°]?$/u;

/** Tells whether a column holds numbers, which stand below each other by their last digits. */
export function createNumericColumns(
  rows: readonly CsvModelRow[],
  columns: readonly number[],
): (column: number) => boolean {
  const known = new Map<number, boolean>();
  const sample = rows.slice(1, 1 + SAMPLE_ROWS);
  return (column) => {
    const name = columns[column]!;
    const values = known.has(name) ? [] : sample.flatMap(({ cells }) => cells[column]?.trim() || []);
    if (!known.has(name)) known.set(name, values.length > 0 && values.every((value) => NUMBER.test(value)));
    return known.get(name)!;
  };
}
