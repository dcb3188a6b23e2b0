/*
 * Lets the pointer mark a rectangle of cells and writes it to the clipboard as text and as a
 * table. Pressing remembers a cell, and moving over others with the button held spreads the mark
 * from there; letting go forgets the cell but keeps the mark. The handlers find cells by the data
 * attributes of the elements, and copying takes the values from the sheet, so rows that are not
 * drawn are included.
 */
import { useRef, useState, type ClipboardEvent, type MouseEvent, type PointerEvent } from 'react';
import { getSpreadsheetRenderRows } from './grid-model.ts';
import type { SpreadsheetCellPosition, SpreadsheetMerge, SpreadsheetSheet } from './workbook-model.ts';

export type MarkedCells = Pick<SpreadsheetMerge, 'startRow' | 'endRow' | 'startColumn' | 'endColumn'>;

/**
 * Several cells that somebody marks in order to copy them. The browser would mark words, and copy only the rows that are
 * drawn, each as far as its cells have room.
 */
export function useMarkedCells(sheet: SpreadsheetSheet, choose: (cell: SpreadsheetCellPosition) => void) {
  const [marked, setMarked] = useState<MarkedCells | null>(null);
  /** Where the pointer was pressed. */
  const start = useRef<SpreadsheetCellPosition | null>(null);

  // The two corners may come in either order, as somebody may drag upwards or to the left; the
  // result has the smaller position first.
  function mark(from: SpreadsheetCellPosition, to: SpreadsheetCellPosition): void {
    setMarked({
      startRow: Math.min(from.rowPosition, to.rowPosition),
      endRow: Math.max(from.rowPosition, to.rowPosition),
      startColumn: Math.min(from.columnPosition, to.columnPosition),
      endColumn: Math.max(from.columnPosition, to.columnPosition),
    });
  }

  function onPointerDown(event: PointerEvent): void {
    const cell = findCell(event);
    if (event.button !== 0 || !cell) return; // whoever scrolls with the bar keeps the mark
    start.current = cell;
    // Listens on the window, because the button may be released outside the grid.
    addEventListener('pointerup', () => (start.current = null), { once: true });
    if (marked) getSelection()?.empty(); // it would be dragged away
    setMarked(null);
  }

  function onPointerOver(event: PointerEvent): void {
    const from = event.buttons === 1 ? start.current : null;
    const to = from && findCell(event);
    if (!to) return;
    // Until a mark exists, movement within the first cell is left to the browser. Once there is
    // one, coming back to that cell shrinks the mark to it.
    const isWithin = from.rowPosition === to.rowPosition && from.columnPosition === to.columnPosition;
    if (!marked && isWithin) return; // only words of it
    if (!marked) choose(from);
    mark(from, to);
  }

  /** False if no cells are marked. */
  function copy({ clipboardData }: ClipboardEvent): boolean {
    if (!marked) return false;
    const { startRow, endRow, startColumn, endColumn } = marked;
    // The end row is left out by that function, hence the plus one.
    const rows = getSpreadsheetRenderRows(sheet, startRow, endRow + 1).map(({ cells }) => {
      // Covered cells of a merge are missing from the row, so empty texts hold their places and
      // later columns do not slip to the left.
      const values = sheet.columns.map(() => '');
      for (const { columnPosition, value } of cells) values[columnPosition] = value;
      return values.slice(startColumn, endColumn + 1);
    });
    // Only a tab, a line break or a quote at the start needs quoting: 5" stays as it is, while "a"
    // becomes """a""".
    const quote = (value: string) => (/^"|[\t\n]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value);
    clipboardData.setData('text/plain', rows.map((row) => row.map(quote).join('\t')).join('\n'));
    const table = document.createElement('table');
    for (const row of rows) {
      const line = table.insertRow();
      // Set as text, so that signs such as < in a value do not become markup.
      for (const value of row) line.insertCell().innerText = value;
    }
    clipboardData.setData('text/html', table.outerHTML);
    return true;
  }

  return { marked, mark, unmark: () => setMarked(null), copy, onPointerDown, onPointerOver };
}

export function findCell({ target }: MouseEvent): SpreadsheetCellPosition | null {
  const cell = (target as Element).closest<HTMLElement>('[data-row-position]');
  if (!cell) return null;
  const { rowPosition, columnPosition } = cell.dataset;
  return { rowPosition: Number(rowPosition), columnPosition: Number(columnPosition) };
}
