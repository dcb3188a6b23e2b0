import type { CsvModelRow, DelimitedText, ParsedDelimitedText } from './delimited-text.ts';

/** So many rows tell which column is which. */
const TELLING_ROWS = 50;

/** For each column its former place; null for a new one. */
export type Columns = readonly (number | null)[];

/**
 * What has become of the columns; null when they are where they were, and "unknown" for quite another table. Whoever
 * deletes, adds or moves a column changes every row that has one there, so only then they are compared.
 */
export function findMovedColumns(
  old: ParsedDelimitedText,
  next: ParsedDelimitedText,
): Columns | 'unknown' | null {
  const { columnCount } = old;
  if (next.columnCount === 1 && columnCount === 1) return null;
  const isWhole = ({ cells }: CsvModelRow): boolean => cells.length === columnCount;
  const whole = [...old.rows.values().filter(isWhole).take(TELLING_ROWS)];
  const sources = new Set(whole.map(({ source }) => source));
  if (next.rows.some(({ source }) => source !== '' && sources.has(source))) return null;

  const pairs = whole.flatMap((row) => {
    const after = next.rows[old.rows.indexOf(row)];
    return after ? [[row.cells, after.cells] as const] : [];
  });
  const left = new Set<number | null>(Array.from({ length: columnCount }, (_, column) => column));
  const found: (number | null)[] = Array.from({ length: next.columnCount }, () => null);
  // Those that are wholly the same first: in the others somebody may have written.
  for (const share of [1, 0.5]) {
    for (const [column, place] of found.entries()) {
      const isSame = (former: number | null): boolean => {
        const same = pairs.filter(([before, after]) => before[former!] === (after[column] ?? '')).length;
        return same >= share * pairs.length;
      };
      if (place !== null) continue;
      const former = left.has(column) && isSame(column) ? column : [...left].find(isSame);
      if (former === undefined) continue;
      found[column] = former;
      left.delete(former);
    }
  }
  const count = found.filter((place) => place !== null).length;
  const isSameCount = columnCount === next.columnCount;
  if (!isSameCount && 2 * count < Math.min(columnCount, next.columnCount)) return 'unknown';
  const columns = isSameCount ? found.map((place) => place ?? takeFirst(left)) : found;
  const isInPlace =
    columns.length >= columnCount &&
    columns.every((place, column) => place === (column < columnCount ? column : null));
  return isInPlace ? null : columns;
}

function takeFirst(places: Set<number | null>): number | null {
  const [first = null] = places;
  places.delete(first);
  return first;
}

export function arrangeColumns(text: ParsedDelimitedText, columns: Columns): DelimitedText {
  const rows = text.rows.map((row) => {
    const { written } = row;
    const cells = columns.map((place) => (place === null ? '' : (written[place] ?? '')));
    while (cells.length > 1 && written.length < text.columnCount && cells.at(-1) === '') cells.pop();
    return row.with({ source: cells.join(row.delimiter) });
  });
  return { ...text, rows };
}
