/*
 * Keeps a width for each column of a CSV table and tells listeners when the widths change. A width
 * is either chosen, by hand or by a fit, or estimated from the cells, and a chosen one wins. Both
 * are held by the column's lasting number in the model, whereas callers and the stored preferences
 * speak of places from the left, so methods translate between the two. Changes to the columns
 * arrive through the model's subscription; chosen widths are written to the preferences of the
 * document.
 */
import { createStateStore, type StateSource } from '../../core/state-store.ts';
import {
  clampEditableTableColumnWidth,
  estimateEditableTableColumnWidth,
  estimateEditableTableColumnWidths,
  fitEditableTableColumnWidths,
} from '../table-kit/column-widths.ts';
import type { CsvDocumentModel } from './csv-document-model.ts';
import type { CsvModelRow } from './delimited-text.ts';
import { MAX_CSV_TABLE_COLUMNS } from './table-operations.ts';
import { readCsvViewPreferences, writeCsvViewPreferences } from './view-preferences.ts';

const getCells = ({ cells }: CsvModelRow): readonly string[] => cells;

/**
 * How wide the columns of a table are, in pixels. A width belongs to its column: it moves along, and is there again when
 * undo brings the column back. Typing changes none.
 */
export class CsvColumnLayoutModel implements StateSource<readonly number[]> {
  readonly #model: CsvDocumentModel;
  #documentId: string;
  /** Both by the name of the column. */
  readonly #estimated = new Map<number, number>();
  readonly #chosen = new Map<number, number>();
  /**
   * The model is followed once before the subscription, so that a change made earlier is not
   * missed.
   */
  readonly #widths = createStateStore<readonly number[]>([], () => {
    this.#follow();
    return this.#model.subscribe(this.#follow);
  });
  /**
   * Null until the columns are first followed. That tells the first layout from a later change, so
   * opening a table writes no preferences.
   */
  #columns: readonly number[] | null = null;
  #hadSource = false;

  constructor(model: CsvDocumentModel, documentId: string) {
    this.#model = model;
    this.#documentId = documentId;
    // Recalled widths must be there before the first layout, or it would show estimates in their
    // place.
    this.#recall();
    this.#follow();
  }

  readonly getState = (): readonly number[] => this.#widths.getState();

  readonly subscribe = (listener: () => void): (() => void) => this.#widths.subscribe(listener);

  /** The document has another name. */
  readonly moveTo = (documentId: string): void => {
    if (documentId === this.#documentId) return;
    this.#documentId = documentId;
    // Writes the chosen widths under the new name as well. Without any there is nothing to carry
    // over.
    if (this.#chosen.size > 0) this.#remember();
  };

  readonly setColumnWidth = (column: number, width: number): void => {
    this.#choose([[this.#columns![column]!, clampEditableTableColumnWidth(width)]]);
  };

  readonly autoFitColumn = (column: number): void => {
    const { rows } = this.#model.getSnapshot();
    // The result counts as chosen from now on, so it is remembered like a width set by hand.
    this.setColumnWidth(column, estimateEditableTableColumnWidth(rows, column, getCells));
  };

  readonly fitToViewport = (room: number): void => {
    if (room <= 0) return;
    const fitted = fitEditableTableColumnWidths(this.getState(), room);
    // Every column gets a chosen width here, also those that had only an estimate.
    this.#choose(this.#columns!.map((column, index) => [column, fitted[index]!]));
  };

  readonly resetColumnWidths = (): void => {
    this.#estimated.clear();
    this.#chosen.clear();
    // An empty choice still lays out the columns by new estimates and writes the preferences,
    // which empties the stored widths.
    this.#choose([]);
  };

  readonly #follow = (): void => {
    const { columns, hasSource } = this.#model.getSnapshot();
    // Compares the array itself, not what is in it. As long as the model hands out the same one,
    // nothing is laid out or written.
    if (columns === this.#columns && hasSource === this.#hadSource) return;
    if (!this.#hadSource) this.#estimated.clear(); // of an empty file
    const isChange = this.#columns !== null;
    [this.#columns, this.#hadSource] = [columns, hasSource];
    this.#layOut();
    // Widths are stored by place, so they have to be written again when columns move. If the
    // column at 0 with a width of 200 moves to 2, the entry 0: 200 becomes 2: 200.
    if (isChange && this.#chosen.size > 0) this.#remember();
  };

  #choose(widths: readonly (readonly [column: number, width: number])[]): void {
    for (const [column, width] of widths) this.#chosen.set(column, width);
    this.#layOut();
    this.#remember();
  }

  #layOut(): void {
    const { columns, rows } = this.#model.getSnapshot();
    // Reading cells for estimates is left out when each column has a width. Otherwise only columns
    // without an estimate get one, so the others stay as wide as they are. Entries of deleted
    // columns remain for undo.
    if (columns.some((column) => !this.#chosen.has(column) && !this.#estimated.has(column))) {
      const estimates = estimateEditableTableColumnWidths(rows, columns.length, getCells);
      for (const [index, column] of columns.entries()) {
        if (this.#estimated.has(column)) continue;
        this.#estimated.set(column, clampEditableTableColumnWidth(estimates[index]!));
      }
    }
    this.#widths.replace(columns.map((column) => this.#chosen.get(column) ?? this.#estimated.get(column)!));
  }

  #recall(): void {
    const { columns } = this.#model.getSnapshot();
    const { columnLayout: layout } = readCsvViewPreferences(this.#documentId);
    // A place means the same column only while separator and number of columns are the same. With
    // no stored layout the first comparison already fails, as undefined is no separator.
    if (layout?.delimiter !== this.#model.delimiter || layout.columnCount !== columns.length) return;
    for (const [index, width] of Object.entries(layout.widths)) {
      const column = columns[Number(index)];
      if (column !== undefined && width > 0) this.#chosen.set(column, clampEditableTableColumnWidth(width));
    }
  }

  /** Of a very wide table only the first columns, or there would be no room for other tables. */
  #remember(): void {
    const columns = this.#columns!;
    const widths = columns.slice(0, MAX_CSV_TABLE_COLUMNS).flatMap((column, index) => {
      const width = this.#chosen.get(column);
      return width === undefined ? [] : [[index, width] as const];
    });
    const { delimiter } = this.#model;
    // The count is that of the whole table, even if only the first columns have their widths
    // stored, because recalling compares it with the whole table.
    const columnLayout = { delimiter, columnCount: columns.length, widths: Object.fromEntries(widths) };
    writeCsvViewPreferences(this.#documentId, { columnLayout });
  }
}
