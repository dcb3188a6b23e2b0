import { MapMode } from '@codemirror/state';
import { ViewPlugin, type ViewUpdate } from '@codemirror/view';
import { externalDocumentUpdate } from '../../../../documents/models/text-view-document-model.ts';
import type { MarkdownTable } from '../../contract/feature-data.ts';
import type { MarkdownTableFocusTarget } from './table-operations.ts';
import { readTableCells } from './table-text.ts';

const CELL_END = /(?<!\\)\||\n/;

/** Follows the cell in which somebody writes. */
export const tableCaretPlace = ViewPlugin.define((view) => ({
  /**
   * Where it begins in the document. When others change the table, this tells which cell it is afterwards; null when it
   * has gone.
   */
  position: null as number | null,
  /** It has gone by others, who have put nothing in its place. */
  isTaken: false,
  readCaret: (): number => 0,
  update({ docChanged, changes, transactions, startState }: ViewUpdate) {
    const { position } = this;
    if (!docChanged || position === null) return;
    this.position = changes.mapPos(position, 1, MapMode.TrackDel);
    this.isTaken = false;
    if (!transactions.some((each) => each.annotation(externalDocumentUpdate))) return;
    changes.iterChanges((from, to, _, __, inserted) => {
      if (from > position || position >= to || inserted.length > 0) return;
      // What goes from its first letter on may only be its text.
      this.isTaken = from < position || CELL_END.test(startState.sliceDoc(position, to));
      if (this.isTaken) this.position = null;
    });
  },
  /** The source takes the place of all drawings: there the caret stands in the same text. */
  destroy() {
    const caret = this.position === null ? null : this.position + this.readCaret();
    queueMicrotask(() => {
      if (caret === null || !view.dom.isConnected) return;
      view.dispatch({ selection: { anchor: Math.min(caret, view.state.doc.length) }, scrollIntoView: true });
    });
  },
}));

/** Counted from the beginning of the table. */
export function getCellOffset(
  table: MarkdownTable,
  { rowIndex, columnIndex }: MarkdownTableFocusTarget,
): number {
  const { from, source } = table.rows[rowIndex - 1] ?? table.header;
  return from + (readTableCells(source)[columnIndex]?.from ?? source.length);
}

export function findCellAt({ header, rows }: MarkdownTable, offset: number): MarkdownTableFocusTarget | null {
  const rowIndex = offset <= header.source.length ? 0 : rows.findLastIndex(({ from }) => from <= offset) + 1;
  const { from, source } = rows[rowIndex - 1] ?? header;
  const columnIndex = readTableCells(source).findLastIndex(({ start }) => start <= offset - from);
  return columnIndex < 0 ? null : { rowIndex, columnIndex };
}
