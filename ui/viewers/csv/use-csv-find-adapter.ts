import { useLayoutEffect, useMemo, useState, useSyncExternalStore, type RefObject } from 'react';
import {
  NOTHING_FOUND,
  type EditorFindAdapter,
  type EditorFindDirection,
  type EditorFindResult,
} from '../find/editor-find-contract.ts';

/** A cell that holds what is looked for; both count from 0, a header row included. */
export interface CsvFindMatch {
  readonly rowIndex: number;
  readonly columnIndex: number;
}

interface CsvFindRow {
  /** Stays with the row when others come or go above it. */
  readonly id: unknown;
  readonly cells: readonly string[];
  /** As it is written. Cells are read only where it holds what is looked for. */
  readonly source?: string;
}

interface CsvFindRows {
  readonly rows: readonly CsvFindRow[];
  /** Where there are very many, it tells which of them may hold what is looked for. */
  readonly findRows?: ((query: string) => Iterable<number>) | undefined;
}

interface CsvFind {
  readonly adapter: EditorFindAdapter;
  readonly currentMatch: CsvFindMatch | null;
  /** Tells it of a cell by its text; null while nobody looks for anything. */
  readonly isMatch: ((cell: string) => boolean) | null;
}

/** Finds the cells of a table. One that draws only some of its rows shows a match itself, with `onReveal`. */
export function useCsvFindAdapter(
  table: CsvFindRows,
  tableRef: RefObject<HTMLElement | null>,
  onReveal?: Reveal,
): CsvFind {
  const [adapter] = useState(() => new CsvFindAdapter());
  useLayoutEffect(() => {
    adapter.setReveal((match, focus) => {
      if (onReveal) onReveal(match, focus);
      else revealInput(tableRef.current, match, focus);
    });
  }, [adapter, tableRef, onReveal]);
  const { rows, findRows } = table;
  useLayoutEffect(() => adapter.setTable({ rows, findRows }), [adapter, rows, findRows]);

  const { matches, current, query } = useSyncExternalStore(adapter.subscribe, adapter.getFound);
  const isMatch = useMemo(
    () => (query === '' ? null : (cell: string) => cell.toLocaleLowerCase().includes(query)),
    [query],
  );
  return { adapter, currentMatch: matches[current] ?? null, isMatch };
}

interface Found {
  readonly matches: readonly CsvFindMatch[];
  /** -1 for none. */
  readonly current: number;
  /** In small letters. */
  readonly query: string;
}

/** Nobody looks through more. */
const MAX_MATCHES = 100_000;
const NO_MATCHES: Found = { matches: [], current: -1, query: '' };

/** Without a match it only gives the focus to the table. */
type Reveal = (match: CsvFindMatch | null, focus: boolean) => void;

class CsvFindAdapter implements EditorFindAdapter {
  #bringOnScreen: Reveal = () => {};
  #table: CsvFindRows = { rows: [] };
  #found = NO_MATCHES;
  readonly #listeners = new Set<(result: EditorFindResult) => void>();

  readonly getFound = (): Found => this.#found;

  readonly subscribe = (listener: (result: EditorFindResult) => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  setReveal(reveal: Reveal): void {
    this.#bringOnScreen = reveal;
  }

  setTable(table: CsvFindRows): void {
    const { matches, current, query } = this.#found;
    const match = matches[current];
    const row = match && this.#table.rows[match.rowIndex];
    this.#table = table;
    if (query === '') return;
    const found = this.#search(query, current); // whoever writes meanwhile stays where they are
    const place = found.matches.findIndex(
      ({ rowIndex, columnIndex }) =>
        table.rows[rowIndex]!.id === row?.id && columnIndex === match?.columnIndex,
    );
    this.#show(place < 0 ? found : { ...found, current: place });
  }

  setQuery(query: string): EditorFindResult {
    return this.#reveal(this.#search(query.toLocaleLowerCase(), 0));
  }

  move(direction: EditorFindDirection): EditorFindResult {
    const { matches, current, query } = this.#found;
    const { length } = matches;
    if (length === 0) return NOTHING_FOUND;
    const next = (current + (direction === 'next' ? 1 : -1) + length) % length;
    return this.#reveal({ matches, current: next, query });
  }

  clear(): void {
    this.#show(NO_MATCHES);
  }

  focusEditor(): void {
    this.#bringOnScreen(this.#found.matches[this.#found.current] ?? null, true);
  }

  #search(query: string, current: number): Found {
    const matches = query === '' ? [] : findCells(this.#table, query);
    return { matches, current: matches[current] ? current : matches.length > 0 ? 0 : -1, query };
  }

  #reveal(found: Found): EditorFindResult {
    const match = found.matches[found.current];
    if (match) this.#bringOnScreen(match, false);
    return this.#show(found);
  }

  #show(found: Found): EditorFindResult {
    const { matches, current } = found;
    const match = matches[current];
    this.#found = found;
    const result = match ? { current: current + 1, total: matches.length } : NOTHING_FOUND;
    for (const listener of this.#listeners) listener(result);
    return result;
  }
}

function findCells({ rows, findRows }: CsvFindRows, query: string): readonly CsvFindMatch[] {
  const matches: CsvFindMatch[] = [];
  for (const rowIndex of findRows?.(query) ?? rows.keys()) {
    const row = rows[rowIndex]!;
    // A quotation mark may be written twice.
    const isPossible = query.includes('"') || row.source?.toLocaleLowerCase().includes(query) !== false;
    if (!isPossible) continue;
    for (const [columnIndex, cell] of row.cells.entries())
      if (cell.toLocaleLowerCase().includes(query)) matches.push({ rowIndex, columnIndex });
    if (matches.length >= MAX_MATCHES) break;
  }
  return matches;
}

/** Without a match the first cell stands for the table. */
function revealInput(table: HTMLElement | null, match: CsvFindMatch | null, focus: boolean): void {
  const place = match ? `[data-csv-row="${match.rowIndex}"][data-csv-column="${match.columnIndex}"]` : '';
  const input = table?.querySelector<HTMLElement>(`textarea[data-csv-row][data-csv-column]${place}`);
  if (focus) input?.focus();
  else input?.scrollIntoView({ block: 'center', inline: 'center' });
}
