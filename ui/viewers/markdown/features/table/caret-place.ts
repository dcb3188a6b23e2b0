import { MapMode } from '@codemirror/state';
import { ViewPlugin, type ViewUpdate } from '@codemirror/view';
import type { MarkdownTable } from '../../contract/feature-data.ts';
import type { MarkdownTableFocusTarget } from './table-operations.ts';
import { readTableCells } from './table-text.ts';

/**
 * Where in the document the cell begins in which somebody writes. When others change the table, this tells which cell it
 * is afterwards; null when it has gone.
 */
export const tableCaretPlace = ViewPlugin.define(() => ({
  position: null as number | null,
  update({ docChanged, changes }: ViewUpdate) {
    if (!docChanged || this.position === null) return;
    this.position = changes.mapPos(this.position, 1, MapMode.TrackDel);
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
