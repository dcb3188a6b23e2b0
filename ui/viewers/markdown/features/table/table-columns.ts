import {
  clampEditableTableColumnWidth,
  EDITABLE_TABLE_COLUMN_MIN_WIDTH,
  estimateEditableTableColumnWidth,
  estimateEditableTableColumnWidths,
  fitEditableTableColumnWidths,
} from '../../../table-kit/column-widths.ts';
import type { MarkdownTable } from '../../contract/feature-data.ts';
import { getTableKey, recallColumnWidths, rememberColumnWidths } from './column-preferences.ts';
import { readTableCells } from './table-text.ts';

/** By themselves columns become no narrower, unless their texts are. */
const COMFORTABLE_WIDTH = 110;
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
  readonly #group: HTMLTableColElement;
  readonly #documentPath: string;
  #table: MarkdownTable;
  /** Names the table among all that somebody opens. */
  #key: string | null;
  /** In pixels; null while nobody has chosen any. */
  #chosen: readonly number[] | null;

  constructor(frame: HTMLElement, element: HTMLTableElement, table: MarkdownTable, documentPath: string) {
    this.#frame = frame;
    this.#element = element;
    this.#group = element.insertBefore(document.createElement('colgroup'), element.firstChild);
    this.#documentPath = documentPath;
    this.#table = table;
    this.#key = this.#getKey();
    this.#chosen = recallColumnWidths(this.#key, table.alignments.length);
    this.#layOut();
  }

  /** Columns keep their widths when they have moved. */
  show(table: MarkdownTable): void {
    const places = findColumns(this.#table, table);
    const isSame =
      this.#table.alignments.length === places.length && places.every((place, index) => place === index);
    this.#table = table;
    if (isSame) return;
    const widths = this.#chosen;
    this.#chosen =
      widths && places.map((place) => (place === null ? EDITABLE_TABLE_COLUMN_MIN_WIDTH : widths[place]!));
    this.#layOut();
    this.remember();
  }

  /** After the headings may have changed, by which a table is known. */
  remember(table = this.#table): void {
    this.#table = table;
    const key = this.#getKey();
    if (this.#chosen) rememberColumnWidths(key, this.#chosen, this.#key);
    this.#key = key;
  }

  getColumn(index: number): HTMLElement | undefined {
    return this.#group.children[index] as HTMLElement | undefined;
  }

  get key(): string | null {
    return this.#key;
  }

  get chosen(): readonly number[] | null {
    return this.#chosen;
  }

  choose(widths: readonly number[] | null): void {
    this.#chosen = widths;
    this.#layOut();
  }

  /** The others stay as wide as they are drawn. */
  resize(column: number, width: number): void {
    this.choose(this.#measure().with(column, clampEditableTableColumnWidth(width)));
  }

  fitToText(column: number): void {
    this.#keep(
      this.#measure().with(column, estimateEditableTableColumnWidth(readTexts(this.#table), column)),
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

  #layOut(): void {
    const { length } = this.#table.alignments;
    const widths = this.#chosen ?? estimateEditableTableColumnWidths(readTexts(this.#table), length);
    const sum = widths.reduce((total, width) => total + width, 0);
    while (this.#group.children.length < length) this.#group.append(document.createElement('col'));
    while (this.#group.children.length > length) this.#group.lastElementChild!.remove();
    for (const [index, width] of widths.entries()) {
      this.getColumn(index)!.style.width = this.#chosen ? `${width}px` : `${(100 * width) / sum}%`;
    }
    const least = widths.reduce((total, width) => total + Math.min(width, COMFORTABLE_WIDTH), 0);
    this.#frame.style.maxWidth = this.#chosen ? `${sum}px` : '';
    this.#element.style.width = this.#chosen ? `${sum}px` : '';
    this.#element.style.minWidth = this.#chosen ? '' : `${least}px`;
  }

  #getKey(): string | null {
    return getTableKey(
      this.#documentPath,
      readTableCells(this.#table.header.source).map(({ text }) => text),
    );
  }
}

/** Without the addresses of links, which are not seen. */
function readTexts({ header, rows }: MarkdownTable): readonly (readonly string[])[] {
  return [header, ...rows].map(({ source }) =>
    readTableCells(source).map(({ text }) => text.replace(/\]\([^)]*\)/g, '')),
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
