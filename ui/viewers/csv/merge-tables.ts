import { diffArrays } from 'diff';
import { mergeTexts } from '#shared/files/merge-texts.ts';
import { findTextChange } from '#shared/files/text-changes.ts';
import { alignRows } from './align-rows.ts';
import {
  parseDelimitedText,
  stringifyDelimitedText,
  type CsvModelRow,
  type DelimitedText,
  type DelimitedTextDelimiter,
  type ParsedDelimitedText,
} from './delimited-text.ts';
import { arrangeColumns, findMovedColumns, type Columns } from './moved-columns.ts';

/** Places beside those of the old rows. */
const [ABOVE_ALL, BELOW_ALL] = [-1, -2];
/** If more rows than this have moved, all count as moved. */
const MAX_MOVES = 400;

/** What has become of the rows of a table. All places are those of the old rows. */
interface Changes {
  /** In the order of the old rows; null for one that is gone. */
  readonly rows: readonly (CsvModelRow | null)[];
  /** The new rows by the place below which they stand. */
  readonly added: ReadonlyMap<number, readonly CsvModelRow[]>;
  /** The places of rows that have moved, by that below which they stand now. */
  readonly moved: ReadonlyMap<number, readonly number[]>;
}

/**
 * The changes that two people have made to one table, row by row and cell by cell: what one adds to a row never slips
 * into another column. Null when only a person can tell what is meant.
 *
 * @param isMineWanted A person has told it: where both have changed the same, mine stays.
 */
export function mergeTables(
  base: string,
  mine: string,
  theirs: string,
  delimiter: DelimitedTextDelimiter,
  isMineWanted = false,
): string | null {
  if (mine === base || mine === theirs) return theirs;
  if (theirs === base) return mine;
  const old = parseDelimitedText(base, delimiter);
  const own = parseDelimitedText(mine, delimiter);
  const other = parseDelimitedText(theirs, delimiter);
  const ownColumns = findMovedColumns(old, own);
  const otherColumns = findMovedColumns(old, other);
  const columns = ownColumns ?? otherColumns;
  if (columns === 'unknown' || (ownColumns && otherColumns)) return null;
  if (!columns) return mergeRows(old, own, other, isMineWanted);
  const isLost = ownColumns
    ? !isMineWanted && losesText(old, other, columns, false)
    : losesText(old, own, columns, true);
  if (isLost) return null;
  // What one has done to the columns is done to the rows of the other too.
  const arrange = (text: ParsedDelimitedText): DelimitedText => arrangeColumns(text, columns);
  return ownColumns
    ? mergeRows(arrange(old), own, arrange(other), isMineWanted)
    : mergeRows(arrange(old), arrange(own), other, isMineWanted);
}

/**
 * Whether somebody has written something in a column that the other has taken away. A program may well add rows that have
 * it still, but not the user.
 */
function losesText(old: DelimitedText, next: DelimitedText, columns: Columns, withNewRows: boolean): boolean {
  const kept = new Set(columns);
  const { rows, added } = findChanges(old, next);
  const isLost = (before: readonly string[], after: readonly string[]): boolean =>
    after.some((cell, column) => !kept.has(column) && cell !== '' && cell !== before[column]);
  return (
    rows.some((row, index) => row !== null && isLost(old.rows[index]!.cells, row.cells)) ||
    (withNewRows && [...added.values()].flat().some(({ cells }) => isLost([], cells)))
  );
}

function mergeRows(
  old: DelimitedText,
  own: DelimitedText,
  other: DelimitedText,
  isMineWanted: boolean,
): string | null {
  const ownChanges = findChanges(old, own);
  const otherChanges = findChanges(old, other);
  const rows: CsvModelRow[] = [];
  // A row that both have moved stands where the user wants it.
  const order = moveRows(moveRows([ABOVE_ALL, ...old.rows.keys()], otherChanges), ownChanges);
  for (const place of [...order, BELOW_ALL]) {
    const row = old.rows[place];
    const merged = row && mergeRow(row, ownChanges.rows[place]!, otherChanges.rows[place]!, isMineWanted);
    if (row && merged === undefined) return null;
    if (merged) rows.push(merged);
    const [ownAdded = [], otherAdded = []] = [ownChanges.added.get(place), otherChanges.added.get(place)];
    // One by one: a call takes only so many.
    for (const added of otherAdded) rows.push(added);
    if (!hasSameRows(ownAdded, otherAdded)) for (const added of ownAdded) rows.push(added);
  }
  const { lineEnding } = other;
  return stringifyDelimitedText({ mark: own.mark === old.mark ? other.mark : own.mark, lineEnding, rows });
}

function findChanges({ rows: before }: DelimitedText, { rows: after }: DelimitedText): Changes {
  const places = alignRows(before, after);
  const known = places.filter((place) => place >= 0);
  const movedPlaces = findMovedPlaces(known);
  const rows: (CsvModelRow | null)[] = before.map(() => null);
  const added = new Map<number, CsvModelRow[]>();
  const moved = new Map<number, number[]>();
  let [above, unmoved, left] = [ABOVE_ALL, ABOVE_ALL, known.length];
  for (const [index, place] of places.entries()) {
    if (place < 0) {
      // What is added at the end stays there, wherever the row above it goes.
      addTo(added, left === 0 ? BELOW_ALL : above, after[index]!);
      continue;
    }
    rows[place] = after[index]!;
    if (movedPlaces.has(place)) addTo(moved, unmoved, place);
    else unmoved = place;
    above = place;
    left -= 1;
  }
  return { rows, added, moved };
}

function addTo<T>(lists: Map<number, T[]>, place: number, item: T): void {
  const list = lists.get(place);
  if (list) list.push(item);
  else lists.set(place, [item]);
}

/** As few as possible, so that one moved row does not undo what somebody else has sorted. */
function findMovedPlaces(places: readonly number[]): ReadonlySet<number> {
  if (places.every((place, index) => index === 0 || place > places[index - 1]!)) return new Set();
  const inOrder = places.toSorted((one, other) => one - other);
  const parts = diffArrays(inOrder, [...places], { maxEditLength: 2 * MAX_MOVES });
  return new Set(parts ? parts.flatMap(({ removed, value }) => (removed ? value : [])) : places);
}

function moveRows(order: readonly number[], { moved }: Changes): readonly number[] {
  if (moved.size === 0) return order;
  const places = new Set([...moved.values()].flat());
  const others = order.filter((place) => !places.has(place));
  return others.flatMap((place) => [place, ...(moved.get(place) ?? [])]);
}

function hasSameRows(some: readonly CsvModelRow[], others: readonly CsvModelRow[]): boolean {
  return some.length === others.length && some.every(({ source }, index) => source === others[index]!.source);
}

/** Null for a row that is gone, undefined when only a person can tell. */
function mergeRow(
  base: CsvModelRow,
  mine: CsvModelRow | null,
  theirs: CsvModelRow | null,
  isMineWanted: boolean,
): CsvModelRow | null | undefined {
  if (!mine || !theirs) {
    const left = mine ?? theirs;
    if (left === null || left.source === base.source) return null;
    return isMineWanted ? mine : undefined;
  }
  const ending = mine.ending === base.ending ? theirs.ending : mine.ending;
  if (theirs.source === base.source) return mine.with({ ending });
  if (mine.source === base.source) return theirs.with({ ending });
  let merged = mine.with({ ending });
  for (let column = 0; column < Math.max(base.cells.length, theirs.cells.length); column += 1) {
    const [old, own, other] = [base, mine, theirs].map(({ cells }) => cells[column] ?? '');
    if (other === old || other === own || isBegun(old!, own!, other!)) continue;
    const cell = own === old ? other! : old === '' ? null : mergeTexts(old!, own!, other!);
    if (cell === null && isMineWanted) continue;
    if (cell === null) return undefined;
    merged = merged.withCell(column, cell);
  }
  return merged;
}

/** Whether a program has read the cell while I was writing there: what it has of that is only the beginning. */
function isBegun(old: string, own: string, other: string): boolean {
  const [mine, theirs] = [findTextChange(old, own), findTextChange(old, other)];
  const isSamePlace = mine?.from === theirs?.from && mine?.to === theirs?.to;
  return isSamePlace && mine !== null && theirs !== null && mine.insert.startsWith(theirs.insert);
}
