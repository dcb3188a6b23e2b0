/*
 * Connects the shared resize listener to a table's columns. While somebody drags, widths go
 * straight to the columns; the end keeps them or brings back the earlier ones, then remembers what
 * holds.
 */
import { listenToColumnResize as listen } from '../../../table-kit/column-resize.ts';
import { getMarkdownLocalization } from '../../contract/localization.ts';
import type { TableView } from './table-view.ts';

export function listenToColumnResize({ frame, element, scrollport, block, columns }: TableView): void {
  const { view, signal } = block;
  listen({
    frame,
    table: element,
    scrollport,
    signal,
    t: getMarkdownLocalization(view).t,
    canResize: () => !view.state.readOnly,
    getColumn: (cell) => cell.cellIndex,
    getCell: (column) => element.rows[0]!.cells[column] ?? null,
    startResize(column) {
      const before = columns.chosen;
      return {
        resize: (width) => columns.resize(column, width),
        end(isKept) {
          // Null here means that nobody had chosen widths, so the columns share the room again.
          if (!isKept) columns.choose(before);
          columns.remember();
          view.requestMeasure(); // narrow cells are higher
        },
      };
    },
    fitToText: (column) => columns.fitToText(column),
  });
}
