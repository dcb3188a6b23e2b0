import {
  clampEditableTableColumnWidth,
  EDITABLE_TABLE_COLUMN_MIN_WIDTH,
  estimateEditableTableColumnWidth,
  estimateEditableTableColumnWidths,
  fitEditableTableColumnWidths,
} from '../../../table-kit/column-widths.ts';
import type { MarkdownTable, MarkdownTableRow } from '../../contract/feature-data.ts';
import { getTableKey, recallColumnWidths, rememberColumnWidths } from './column-preferences.ts';
import { readHeadings } from './count-namesakes.ts';
import { readColumnAtEdge, showColumnAtEdge } from './scroll-places.ts';
import { readTableCells } from './table-text.ts';

type CountNamesakes = (headings: readonly string[]) => number;

/** A column of text is no wider; most tables have all of it. */
const USUAL_ROOM = 720;
/** So many rows tell which column is which. */
const TELLING_ROWS = 20;

/**
 * The widths of a table's columns. Until somebody chooses them they share the width of the page, as their texts need it,
 * and stay so while somebody types.
 */
export class TableColumns {
  /** No wider than the table. */
  readonly #frame: HTMLElement;
  readonly #element: HTMLTableElement;
  readonly #documentPath: string;
  readonly #countNamesakes: CountNamesakes;
  #table: MarkdownTable;
  /** Names the table among all that somebody opens. */
  #key: string | null;
  /** In pixels; null while nobody has chosen any. */
  #chosen: readonly number[] | null;
  /** What the texts need. */
  #natural: readonly number[];
  #room = USUAL_ROOM;

  constructor(
    frame: HTMLElement,
    element: HTMLTableElement,
    table: MarkdownTable,
    documentPath: string,
    countNamesakes: CountNamesakes,
  ) {
    this.#frame = frame;
    this.#element = element;
    this.#documentPath = documentPath;
    this.#countNamesakes = countNamesakes;
    this.#table = table;
    this.#key = this.#getKey();
    this.#chosen = recallColumnWidths(this.#key, table.alignments.length);
    this.#natural = this.#estimate();
    this.#layOut();
  }

  /** Once the table has its place in the document: others may have the same headings. */
  identify(): void {
    const key = this.#getKey();
    if (key === this.#key) return;
    this.#key = key;
    this.#chosen = recallColumnWidths(key, this.#table.alignments.length);
    this.#layOut();
  }

  /** The frame has got another width. */
  fill(room: number): void {
    if (this.#chosen || Math.abs(room - this.#room) < 1) return;
    this.#room = room;
    this.#layOut();
  }

  /** Columns keep their widths when they have moved. Tells for each where it was; null for a new one. */
  show(table: MarkdownTable): readonly (number | null)[] {
    const places = findColumns(this.#table, table);
    const isSame =
      this.#table.alignments.length === places.length && places.every((place, index) => place === index);
    this.#table = table;
    if (isSame) return places;
    this.#natural = this.#estimate();
    const widths = this.#chosen;
    this.#chosen =
      widths && places.map((place) => (place === null ? EDITABLE_TABLE_COLUMN_MIN_WIDTH : widths[place]!));
    this.#layOut();
    this.remember();
    return places;
  }

  /** After the headings may have changed, by which a table is known. */
  remember(table = this.#table): void {
    this.#table = table;
    const key = this.#getKey();
    if (this.#chosen) rememberColumnWidths(key, this.#chosen, this.#key);
    this.#key = key;
  }

  get key(): string | null {
    return this.#key;
  }

  get chosen(): readonly number[] | null {
    return this.#chosen;
  }

  choose(widths: readonly number[] | null): void {
    const edge = readColumnAtEdge(this.#element);
    this.#chosen = widths;
    this.#layOut();
    if (edge) showColumnAtEdge(this.#element, edge);
  }

  /** The others stay as wide as they are drawn. */
  resize(column: number, width: number): void {
    this.choose(this.#measure().with(column, clampEditableTableColumnWidth(width)));
  }

  fitToText(column: number): void {
    this.#keep(
      this.#measure().with(column, estimateEditableTableColumnWidth(getRows(this.#table), column, readTexts)),
    );
  }

  fitToPage(): void {
    const widths = this.#measure();
    this.#frame.style.maxWidth = '';
    this.#keep(fitEditableTableColumnWidths(widths, this.#frame.clientWidth));
  }

  reset(): void {
    this.choose(null);
    rememberColumnWidths(this.#key, null, this.#key);
  }

  #keep(widths: readonly number[]): void {
    this.choose(widths);
    this.remember();
  }

  #measure(): readonly number[] {
    return [...this.#element.rows[0]!.cells].map((cell) => Math.round(cell.getBoundingClientRect().width));
  }

  #estimate(): readonly number[] {
    return estimateEditableTableColumnWidths(getRows(this.#table), this.#table.alignments.length, readTexts);
  }

  #layOut(): void {
    const widths = this.#chosen ?? shareRoom(this.#natural, this.#room);
    const sum = widths.reduce((total, width) => total + width, 0);
    this.#element.style.setProperty('--md-columns', widths.map((width) => `${width}px`).join(' '));
    this.#element.style.width = `${sum}px`;
    this.#frame.style.maxWidth = this.#chosen ? `${sum}px` : '';
    this.#frame.classList.toggle('is-wide', sum > this.#room + 1);
  }

  #getKey(): string | null {
    const headings = readHeadings(this.#table.header.source);
    return getTableKey(this.#documentPath, headings, this.#countNamesakes(headings));
  }
}

/** All of it; where it is too little, the widest columns give way first, and at last the table scrolls. */
function shareRoom(natural: readonly number[], room: number): readonly number[] {
  const sum = natural.reduce((total, width) => total + width, 0);
  if (sum <= room) return natural.map((width) => (width * room) / sum);
  let most = EDITABLE_TABLE_COLUMN_MIN_WIDTH;
  let rest = room;
  for (const [index, width] of natural.toSorted((one, other) => one - other).entries()) {
    const share = rest / (natural.length - index);
    if (width > share) {
      most = Math.max(most, share);
      break;
    }
    rest -= width;
  }
  return natural.map((width) => Math.min(width, most));
}

function getRows({ header, rows }: MarkdownTable): readonly MarkdownTableRow[] {
  return [header, ...rows];
}

/** The longest line of each cell, without the addresses of links, which are not seen. */
function readTexts({ source }: MarkdownTableRow): readonly string[] {
  return readTableCells(source).map(({ text }) =>
    text
      .replace(/\]\([^)]*\)/g, '')
      .split(/<br *\/?>/i)
      .reduce((longest, line) => (line.length > longest.length ? line : longest)),
  );
}

/** For each column its place in the old table; null for a new one. */
function findColumns(old: MarkdownTable, table: MarkdownTable): readonly (number | null)[] {
  const before = describeColumns(old);
  const after = describeColumns(table);
  const isSameCount = before.length === after.length;
  return after.map((column, index) => {
    if (isSameCount && before[index] === column) return index;
    const place = before.indexOf(column);
    if (place < 0) return isSameCount ? index : null;
    before[place] = '';
    return place;
  });
}

function describeColumns({ header, rows, alignments }: MarkdownTable): string[] {
  const lines = [header, ...rows.slice(0, TELLING_ROWS)].map(({ source }) => readTableCells(source));
  return alignments.map((_, column) => JSON.stringify(lines.map((cells) => cells[column]?.text)));
}
