/*
 * Searches the cells of a table and offers the matches both to the find bar, as an adapter, and to
 * the table, as React state. The adapter lives outside React and holds rows, query and matches;
 * the hook hands it the current rows and the way to reveal a match, and reads the matches back as
 * an external store. A search or a step ends in `#show`, which reveals the match, stores it and
 * tells the listeners.
 */
import { useLayoutEffect, useMemo, useState, useSyncExternalStore, type RefObject } from 'react';
import {
  NOTHING_FOUND,
  type EditorFindAdapter,
  type EditorFindDirection,
  type EditorFindResult,
} from './editor-find-contract.ts';

/** A cell that holds what is looked for; both count from 0, a header row included. */
export interface CsvFindMatch {
  readonly rowIndex: number;
  readonly columnIndex: number;
}

interface CsvFindRow {
  readonly cells: readonly string[];
}

interface CsvFind {
  readonly adapter: EditorFindAdapter;
  readonly currentMatch: CsvFindMatch | null;
  /** Of all matches, as `getCsvFindMatchKey` makes them. */
  readonly matchKeys: ReadonlySet<string>;
}

/**
 * Finds the cells of a table. A table that draws only some of its rows brings a match on the screen itself, with
 * `onReveal`.
 *
 * @public for the viewer of tables
 */
export function useCsvFindAdapter(
  rows: readonly CsvFindRow[],
  tableRef: RefObject<HTMLElement | null>,
  onReveal?: (match: CsvFindMatch, focus: boolean) => void,
): CsvFind {
  // One adapter for the life of the component: a new one at each render would register anew with
  // the find bar.
  const [adapter] = useState(() => new CsvFindAdapter());
  // Stands before the effect that sets the rows, because setting them can search and so reveal a
  // match at once.
  useLayoutEffect(() => {
    adapter.setReveal((match, focus) => {
      if (match && onReveal) onReveal(match, focus);
      else revealInput(tableRef.current, match, focus);
    });
  }, [adapter, tableRef, onReveal]);
  useLayoutEffect(() => adapter.setRows(rows), [adapter, rows]);

  const { matches, current } = useSyncExternalStore(adapter.subscribe, adapter.getFound);
  const matchKeys = useMemo(() => new Set(matches.map(getCsvFindMatchKey)), [matches]);
  return { adapter, currentMatch: matches[current] ?? null, matchKeys };
}

export function getCsvFindMatchKey({ rowIndex, columnIndex }: CsvFindMatch): string {
  return `${rowIndex}:${columnIndex}`;
}

interface Found {
  readonly matches: readonly CsvFindMatch[];
  /** -1 for none. */
  readonly current: number;
}

/**
 * Shared by all empty results, so showing nothing twice leaves the snapshot the same and causes no
 * render.
 */
const NO_MATCHES: Found = { matches: [], current: -1 };

/** Without a match it only gives the focus to the table. */
type Reveal = (match: CsvFindMatch | null, focus: boolean) => void;

class CsvFindAdapter implements EditorFindAdapter {
  #reveal: Reveal = () => {};
  #rows: readonly CsvFindRow[] = [];
  #query = '';
  #found = NO_MATCHES;
  readonly #listeners = new Set<(result: EditorFindResult) => void>();

  /**
   * An arrow function, like `subscribe`, because React calls it without the adapter as `this`. It
   * has to return the same object until something changes.
   */
  readonly getFound = (): Found => this.#found;

  readonly subscribe = (listener: (result: EditorFindResult) => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  setReveal(reveal: Reveal): void {
    this.#reveal = reveal;
  }

  setRows(rows: readonly CsvFindRow[]): void {
    this.#rows = rows;
    // An edit keeps the place in the list: at index 3, four remaining matches leave it there, and
    // three send it back to 0.
    if (this.#query !== '') this.#search(this.#found.current);
  }

  setQuery(query: string): EditorFindResult {
    this.#query = query.toLocaleLowerCase();
    return this.#search(0);
  }

  move(direction: EditorFindDirection): EditorFindResult {
    const { matches, current } = this.#found;
    const { length } = matches;
    if (length === 0) return NOTHING_FOUND;
    // Adding the length keeps the remainder from going negative: with 4 matches, previous from 0
    // gives 3, and next from 3 gives 0.
    return this.#show({ matches, current: (current + (direction === 'next' ? 1 : -1) + length) % length });
  }

  clear(): void {
    this.#query = '';
    this.#show(NO_MATCHES);
  }

  focusEditor(): void {
    this.#reveal(this.#found.matches[this.#found.current] ?? null, true);
  }

  #search(current: number): EditorFindResult {
    // Every text includes the empty one, so without this check an empty query would match all
    // cells.
    const matches = this.#query === '' ? [] : findCells(this.#rows, this.#query);
    if (matches.length === 0) return this.#show(NO_MATCHES);
    return this.#show({ matches, current: matches[current] ? current : 0 });
  }

  #show(found: Found): EditorFindResult {
    const { matches, current } = found;
    const match = matches[current];
    if (match) this.#reveal(match, false);
    // Must be stored before the listeners run, since React reads `getFound` again when it is told.
    this.#found = found;
    const result = match ? { current: current + 1, total: matches.length } : NOTHING_FOUND;
    for (const listener of this.#listeners) listener(result);
    return result;
  }
}

function findCells(rows: readonly CsvFindRow[], query: string): readonly CsvFindMatch[] {
  // Row by row and from left to right, which is the order in which `move` goes through them.
  return rows.flatMap(({ cells }, rowIndex) =>
    cells.flatMap((cell, columnIndex) =>
      cell.toLocaleLowerCase().includes(query) ? [{ rowIndex, columnIndex }] : [],
    ),
  );
}

/** Without a match the first cell stands for the table. */
function revealInput(table: HTMLElement | null, match: CsvFindMatch | null, focus: boolean): void {
  // Row 2 and column 0 give `[data-csv-row="2"][data-csv-column="0"]`. Without a match the
  // selector takes the first cell in the page.
  const place = match ? `[data-csv-row="${match.rowIndex}"][data-csv-column="${match.columnIndex}"]` : '';
  const input = table?.querySelector<HTMLElement>(`input[data-csv-row][data-csv-column]${place}`);
  if (focus) input?.focus();
  else input?.scrollIntoView({ block: 'center', inline: 'center' });
}
