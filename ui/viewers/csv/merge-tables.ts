import { mergeTexts } from '#shared/files/merge-texts.ts';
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

/** What has become of the rows of a table. */
interface Changes {
  /** In the order of the old rows; null for one that is gone. */
  readonly rows: readonly (CsvModelRow | null)[];
  /** The new rows by the place of the old one before which they stand. */
  readonly added: ReadonlyMap<number, readonly CsvModelRow[]>;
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
  const moved = countMovedRows(old.rows, ownChanges, otherChanges);
  const isNew = ({ source }: CsvModelRow): boolean => {
    const left = moved.get(source) ?? 0;
    if (left > 0) moved.set(source, left - 1);
    return left === 0;
  };
  const rows: CsvModelRow[] = [];
  for (let index = 0; index <= old.rows.length; index += 1) {
    const [ownAdded = [], otherAdded = []] = [ownChanges.added.get(index), otherChanges.added.get(index)];
    const isSame = hasSameRows(ownAdded, otherAdded);
    // One by one: a call takes only so many.
    const others = isSame ? otherAdded : otherAdded.filter(isNew);
    for (const added of isSame ? others : [...others, ...ownAdded]) rows.push(added);
    const row = old.rows[index];
    if (!row) break;
    const merged = mergeRow(row, ownChanges.rows[index]!, otherChanges.rows[index]!, isMineWanted);
    if (merged === undefined) return null;
    if (merged) rows.push(merged);
  }
  const { lineEnding } = other;
  return stringifyDelimitedText({ mark: own.mark === old.mark ? other.mark : own.mark, lineEnding, rows });
}

function findChanges({ rows: before }: DelimitedText, { rows: after }: DelimitedText): Changes {
  const places = alignRows(before, after);
  const rows: (CsvModelRow | null)[] = before.map(() => null);
  const added = new Map<number, CsvModelRow[]>();
  let next = 0;
  for (const [index, place] of places.entries()) {
    if (place >= 0) {
      rows[place] = after[index]!;
      next = place + 1;
      continue;
    }
    const beside = added.get(next);
    if (beside) beside.push(after[index]!);
    else added.set(next, [after[index]!]);
  }
  return { rows, added };
}

/** How many of each both have put elsewhere. They stand where the user wants them, and not a second time. */
function countMovedRows(old: readonly CsvModelRow[], own: Changes, other: Changes): Map<string, number> {
  const added = new Set([...own.added.values()].flat().map(({ source }) => source));
  const moved = new Map<string, number>();
  for (const [index, { source }] of old.entries()) {
    const isMoved = !own.rows[index] && !other.rows[index] && added.has(source);
    if (isMoved) moved.set(source, (moved.get(source) ?? 0) + 1);
  }
  return moved;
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
    if (other === old || other === own) continue;
    const cell = own === old ? other! : old === '' ? null : mergeTexts(old!, own!, other!);
    if (cell === null && isMineWanted) continue;
    if (cell === null) return undefined;
    merged = merged.withCell(column, cell);
  }
  return merged;
}
