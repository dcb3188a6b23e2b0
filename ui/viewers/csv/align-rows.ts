import { diffArrays } from 'diff';
import type { CsvModelRow } from './delimited-text.ts';

/** More different rows than this are compared with those at the same place. */
const MAX_CHANGES = 400;
const NEW = -1;

/**
 * Finds out which rows of a table are those of an earlier one, changed or not. For each row it tells the place that it
 * had, or -1; rows that are still there keep their order.
 */
export function alignRows(before: readonly CsvModelRow[], after: readonly CsvModelRow[]): readonly number[] {
  const isSame = (one: number, other: number): boolean => before[one]!.source === after[other]!.source;
  let start = 0;
  while (start < before.length && start < after.length && isSame(start, start)) start += 1;
  let [end, afterEnd] = [before.length, after.length];
  while (end > start && afterEnd > start && isSame(end - 1, afterEnd - 1))
    [end, afterEnd] = [end - 1, afterEnd - 1];

  const places = after.map((_, index) => {
    if (index < start) return index;
    return index < afterEnd ? NEW : index + end - afterEnd;
  });
  const parts = findChangedRows(before.slice(start, end), after.slice(start, afterEnd));
  let [from, at] = [start, start];
  for (let index = 0; index < parts.length; index += 1) {
    const { added, removed, count } = parts[index]!;
    if (!added && !removed) {
      for (let offset = 0; offset < count; offset += 1) places[at + offset] = from + offset;
      [from, at] = [from + count, at + count];
      continue;
    }
    const other = parts[index + 1];
    const isChange = other !== undefined && other.added !== added && other.removed !== removed;
    if (isChange) index += 1;
    const gone = removed ? count : isChange ? other.count : 0;
    const come = added ? count : isChange ? other.count : 0;
    pairChangedRows(before, after, { from, to: from + gone, at, end: at + come }, places);
    [from, at] = [from + gone, at + come];
  }
  return places;
}

interface RowPart {
  readonly count: number;
  readonly added: boolean;
  readonly removed: boolean;
}

function findChangedRows(old: readonly CsvModelRow[], next: readonly CsvModelRow[]): readonly RowPart[] {
  const isNear = Math.abs(old.length - next.length) <= MAX_CHANGES;
  const parts =
    isNear && diffArrays([...old], [...next], { maxEditLength: MAX_CHANGES, comparator: isSameRow });
  return (
    parts || [
      { count: old.length, added: false, removed: true },
      { count: next.length, added: true, removed: false },
    ]
  );
}

/** Another program may write each cell in other quotes. To read the cells of all rows would be felt in a long table. */
function isSameRow(one: CsvModelRow, other: CsvModelRow): boolean {
  return one.source === other.source || one.cells.join('\0') === other.cells.join('\0');
}

interface Range {
  readonly from: number;
  readonly to: number;
  readonly at: number;
  readonly end: number;
}

/** From both ends, as long as a row has something of the one that stood there. */
function pairChangedRows(
  before: readonly CsvModelRow[],
  after: readonly CsvModelRow[],
  { from, to, at, end }: Range,
  places: number[],
): void {
  const isKin = (one: number, other: number): boolean => areKin(before[one]!, after[other]!);
  while (from < to && at < end && isKin(from, at)) {
    places[at] = from;
    [from, at] = [from + 1, at + 1];
  }
  while (from < to && at < end && isKin(to - 1, end - 1)) {
    places[end - 1] = to - 1;
    [to, end] = [to - 1, end - 1];
  }
}

/** Whether at least half of the cells are the same, or all but one. */
function areKin({ cells }: CsvModelRow, { cells: others }: CsvModelRow): boolean {
  const width = Math.max(cells.length, others.length);
  let changes = 0;
  for (let column = 0; column < width; column += 1)
    if ((cells[column] ?? '') !== (others[column] ?? '')) changes += 1;
  return changes <= 1 || 2 * changes <= width;
}
