import { diffArrays } from 'diff';
import type { CsvModelRow } from './delimited-text.ts';

/** More different rows than this are compared with those at the same place. */
const MAX_CHANGES = 400;
const NEW = -1;

export interface AlignedRows {
  /** For each row the place that it had, or -1. Rows that have not moved keep their order. */
  readonly places: readonly number[];
  /** Rows that stand elsewhere among the others, as after somebody has sorted them. */
  readonly moved: ReadonlySet<number>;
}

/** Finds out which rows of a table are those of an earlier one, changed or not. */
export function alignRows(before: readonly CsvModelRow[], after: readonly CsvModelRow[]): AlignedRows {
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
  const changes: Change[] = [];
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
    changes.push({ gone: listFrom(from, gone), come: listFrom(at, come) });
    [from, at] = [from + gone, at + come];
  }
  const moves = findMovedRows(before, after, changes);
  const left = new Set(moves.values());
  for (const [index, place] of moves) places[index] = place;
  for (const { gone, come } of changes) {
    const isKin = (one: number, other: number): boolean => areKin(before[one]!, after[other]!);
    pairChangedRows(
      gone.filter((place) => !left.has(place)),
      come.filter((index) => !moves.has(index)),
      isKin,
      places,
    );
  }
  return { places, moved: new Set(moves.keys()) };
}

/** Rows that stand no longer where they stood, and those that stand there now. */
interface Change {
  readonly gone: readonly number[];
  readonly come: readonly number[];
}

const listFrom = (first: number, count: number): readonly number[] =>
  Array.from({ length: count }, (_, offset) => first + offset);

interface RowPart {
  readonly count: number;
  readonly added: boolean;
  readonly removed: boolean;
}

/** Another program may write each cell in other quotes, or without a space at its end, and the rows are still the same. */
const readCells = ({ cells }: CsvModelRow): string => cells.map((cell) => cell.trimEnd()).join('\0');

function findChangedRows(old: readonly CsvModelRow[], next: readonly CsvModelRow[]): readonly RowPart[] {
  const isNear = Math.abs(old.length - next.length) <= MAX_CHANGES;
  const parts = isNear && diffArrays(old.map(readCells), next.map(readCells), { maxEditLength: MAX_CHANGES });
  return (
    parts || [
      { count: old.length, added: false, removed: true },
      { count: next.length, added: true, removed: false },
    ]
  );
}

/** The same cells at another place: for each row the place that it had. */
function findMovedRows(
  before: readonly CsvModelRow[],
  after: readonly CsvModelRow[],
  changes: readonly Change[],
): ReadonlyMap<number, number> {
  const gone = Map.groupBy(
    changes.flatMap((change) => change.gone),
    (place) => readCells(before[place]!),
  );
  const moves = new Map<number, number>();
  if (gone.size === 0) return moves;
  for (const index of changes.flatMap(({ come }) => come)) {
    const place = gone.get(readCells(after[index]!))?.shift();
    if (place !== undefined) moves.set(index, place);
  }
  return moves;
}

/** From both ends, as long as a row has something of the one that stood there. */
function pairChangedRows(
  gone: readonly number[],
  come: readonly number[],
  isKin: (one: number, other: number) => boolean,
  places: number[],
): void {
  let [from, to, at, end] = [0, gone.length, 0, come.length];
  while (from < to && at < end && isKin(gone[from]!, come[at]!)) {
    places[come[at]!] = gone[from]!;
    [from, at] = [from + 1, at + 1];
  }
  while (from < to && at < end && isKin(gone[to - 1]!, come[end - 1]!)) {
    places[come[end - 1]!] = gone[to - 1]!;
    [to, end] = [to - 1, end - 1];
  }
}

/** Whether at least half of the cells are the same, or all but one. */
function areKin({ cells }: CsvModelRow, { cells: others }: CsvModelRow): boolean {
  const width = Math.max(cells.length, others.length);
  let changes = 0;
  for (let column = 0; column < width; column += 1)
    if ((cells[column] ?? '').trimEnd() !== (others[column] ?? '').trimEnd()) changes += 1;
  return changes <= 1 || 2 * changes <= width;
}
