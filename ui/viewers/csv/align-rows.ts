import { diffArrays } from 'diff';
import type { CsvModelRow } from './delimited-text.ts';

/** More different rows than this are compared with those at the same place. */
const MAX_CHANGES = 400;
const NEW = -1;
const SEVERAL = -2;

type Rows = readonly CsvModelRow[];

/** Rows that stand no longer where they stood, and those that stand there now. */
interface Change {
  readonly gone: readonly number[];
  readonly come: readonly number[];
}

/**
 * Finds out which rows of a table are those of an earlier one, changed or not, and wherever they stand now, as after
 * somebody has sorted them. For each row it tells the place that it had, or -1.
 */
export function alignRows(before: Rows, after: Rows): readonly number[] {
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
  const changes: Change[] = [];
  let [from, at] = [start, start];
  let [gone, come]: [number[], number[]] = [[], []];
  const parts = findChangedRows(before.slice(start, end), after.slice(start, afterEnd));
  for (const { added, removed, count } of parts) {
    if (!added && !removed) {
      changes.push({ gone, come });
      [gone, come] = [[], []];
    }
    for (let offset = 0; offset < count; offset += 1) {
      if (removed) gone.push(from + offset);
      else if (added) come.push(at + offset);
      else places[at + offset] = from + offset;
    }
    if (!added) from += count;
    if (!removed) at += count;
  }
  changes.push({ gone, come });

  const taken = new Set<number>();
  const pair = (index: number, place: number | undefined): void => {
    if (place === undefined || taken.has(place)) return;
    places[index] = place;
    taken.add(place);
  };
  const findLeft = (change: Change): Change => ({
    gone: change.gone.filter((place) => !taken.has(place)),
    come: change.come.filter((index) => places[index] === NEW),
  });
  const all = {
    gone: changes.flatMap((change) => change.gone),
    come: changes.flatMap((change) => change.come),
  };
  // First those that have only moved. Of several equal rows the first remains the first.
  const known = Map.groupBy(all.gone, (place) => readCells(before[place]!));
  for (const index of all.come) pair(index, known.get(readCells(after[index]!))?.shift());
  for (const [index, place] of findRowsByCells(before, after, findLeft(all))) pair(index, place);
  for (const change of changes) pairChangedRows(before, after, findLeft(change), pair);
  return places;
}

interface RowPart {
  readonly count: number;
  readonly added: boolean;
  readonly removed: boolean;
}

function findChangedRows(old: Rows, next: Rows): readonly RowPart[] {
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

const readCells = ({ cells }: CsvModelRow): string => cells.join('\0');

/** Another program may write each cell in other quotes. To read the cells of all rows would be felt in a long table. */
function isSameRow(one: CsvModelRow, other: CsvModelRow): boolean {
  return one.source === other.source || readCells(one) === readCells(other);
}

/**
 * Most of the cells that stand in no other row, such as a number and a name, tell which one it was, or that it is new. A name
 * counts twice: a program may number the rows anew.
 */
function findRowsByCells(
  before: Rows,
  after: Rows,
  { gone, come }: Change,
): readonly (readonly [index: number, place: number])[] {
  const votes = new Map<number, Map<number, number>>();
  const width = gone.reduce((most, place) => Math.max(most, before[place]!.cells.length), 0);
  for (let column = 0; column < width; column += 1) {
    const known = findSingleCells(before, gone, column);
    for (const [cell, index] of findSingleCells(after, come, column)) {
      const place = known.get(cell) ?? NEW;
      if (index === SEVERAL || place === SEVERAL) continue;
      const places = votes.get(index) ?? new Map<number, number>();
      votes.set(index, places.set(place, (places.get(place) ?? 0) + (/\p{L}/u.test(cell) ? 2 : 1)));
    }
  }
  // A row that only its number seems to know does not take the place of one that is known by name.
  const strongestFirst = [...votes]
    .map(([index, places]) => ({ index, places, most: Math.max(...places.values()) }))
    .toSorted((one, other) => other.most - one.most);
  return strongestFirst.flatMap(({ index, places, most }) => {
    const [place = NEW, other] = [...places.keys()].filter(
      (each) => each !== NEW && places.get(each) === most,
    );
    const isKnown = place !== NEW && other === undefined && areKin(before[place]!, after[index]!);
    return isKnown ? [[index, place] as const] : [];
  });
}

/** With their rows. */
function findSingleCells(rows: Rows, places: readonly number[], column: number): ReadonlyMap<string, number> {
  const found = new Map<string, number>();
  for (const place of places) {
    const cell = rows[place]!.cells[column] ?? '';
    if (cell !== '') found.set(cell, found.has(cell) ? SEVERAL : place);
  }
  return found;
}

/** From both ends, as long as a row has something of the one that stood there. */
function pairChangedRows(
  before: Rows,
  after: Rows,
  { gone, come }: Change,
  pair: (index: number, place: number) => void,
): void {
  const isKin = (one: number, other: number): boolean => areKin(before[gone[one]!]!, after[come[other]!]!);
  let [from, to, at, end] = [0, gone.length, 0, come.length];
  while (from < to && at < end && isKin(from, at)) {
    pair(come[at]!, gone[from]!);
    [from, at] = [from + 1, at + 1];
  }
  while (from < to && at < end && isKin(to - 1, end - 1)) {
    pair(come[end - 1]!, gone[to - 1]!);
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
