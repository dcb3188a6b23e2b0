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

/** What has become of the rows of a table. */
interface Changes {
  /** In the order of the old rows; null for one that is gone. */
  readonly rows: readonly (CsvModelRow | null)[];
  /** The new rows before each old one, and at last those at the end. */
  readonly added: readonly (readonly CsvModelRow[])[];
}

/** So many rows tell which column is which. */
const TELLING_ROWS = 50;

/**
 * The changes that two people have made to one table, row by row and cell by cell: what one adds to a row never slips
 * into another column. Null when only a person can tell what is meant.
 */
export function mergeTables(
  base: string,
  mine: string,
  theirs: string,
  delimiter: DelimitedTextDelimiter,
): string | null {
  if (mine === base || mine === theirs) return theirs;
  if (theirs === base) return mine;
  const old = parseDelimitedText(base, delimiter);
  const own = parseDelimitedText(mine, delimiter);
  const other = parseDelimitedText(theirs, delimiter);
  const ownChanges = findChanges(old, own);
  const otherChanges = findChanges(old, other);
  if (hasMovedColumns(old, own, ownChanges) || hasMovedColumns(old, other, otherChanges)) return null;

  const rows: CsvModelRow[] = [];
  for (let index = 0; index <= old.rows.length; index += 1) {
    const [ownAdded, otherAdded] = [ownChanges.added[index]!, otherChanges.added[index]!];
    rows.push(...otherAdded);
    if (!hasSameRows(ownAdded, otherAdded)) rows.push(...ownAdded);
    const row = old.rows[index];
    if (!row) break;
    const merged = mergeRow(row, ownChanges.rows[index]!, otherChanges.rows[index]!);
    if (merged === undefined) return null;
    if (merged) rows.push(merged);
  }
  const { lineEnding } = other;
  return stringifyDelimitedText({ mark: own.mark === old.mark ? other.mark : own.mark, lineEnding, rows });
}

function findChanges({ rows: before }: DelimitedText, { rows: after }: DelimitedText): Changes {
  const places = alignRows(before, after);
  const rows: (CsvModelRow | null)[] = before.map(() => null);
  const added: CsvModelRow[][] = [...before, null].map(() => []);
  let next = 0;
  for (const [index, place] of places.entries()) {
    if (place < 0) added[next]!.push(after[index]!);
    else {
      rows[place] = after[index]!;
      next = place + 1;
    }
  }
  return { rows, added };
}

function hasSameRows(some: readonly CsvModelRow[], others: readonly CsvModelRow[]): boolean {
  return some.length === others.length && some.every(({ source }, index) => source === others[index]!.source);
}

/** Null for a row that is gone, undefined when only a person can tell. */
function mergeRow(
  base: CsvModelRow,
  mine: CsvModelRow | null,
  theirs: CsvModelRow | null,
): CsvModelRow | null | undefined {
  if (!mine || !theirs) {
    const left = mine ?? theirs;
    return left === null || left.source === base.source ? null : undefined;
  }
  const ending = mine.ending === base.ending ? theirs.ending : mine.ending;
  if (theirs.source === base.source) return mine.with({ ending });
  if (mine.source === base.source) return theirs.with({ ending });
  let merged = mine.with({ ending });
  for (let column = 0; column < Math.max(base.cells.length, theirs.cells.length); column += 1) {
    const [old, own, other] = [base, mine, theirs].map(({ cells }) => cells[column] ?? '');
    if (other === old || other === own) continue;
    const cell = own === old ? other! : old === '' ? null : mergeTexts(old!, own!, other!);
    if (cell === null) return undefined;
    merged = merged.withCell(column, cell);
  }
  return merged;
}

/**
 * Whoever deletes, adds or moves a column changes every row that has one there. Rows of the other then no longer fit
 * below the headings.
 */
function hasMovedColumns(old: ParsedDelimitedText, next: ParsedDelimitedText, { rows }: Changes): boolean {
  const { columnCount } = old;
  if (columnCount === 1 && next.columnCount === 1) return false;
  const pairs: (readonly [readonly string[], readonly string[]])[] = [];
  for (const [index, row] of old.rows.entries()) {
    if (row.cells.length < columnCount) continue;
    if (rows[index]?.source === row.source) return false;
    const after = rows[index] ?? next.rows[index];
    if (after) pairs.push([row.cells, after.cells]);
    if (pairs.length === TELLING_ROWS) break;
  }
  if (pairs.some(([cells, after]) => cells.length !== after.length)) return true;
  const columns = Array.from({ length: columnCount }, (_, column) => column);
  const describe = (side: 0 | 1) =>
    columns.map((column) => JSON.stringify(pairs.map((pair) => pair[side][column])));
  const [before, after] = [describe(0), describe(1)];
  return before.some((column, index) => after[index] !== column && after.includes(column));
}
