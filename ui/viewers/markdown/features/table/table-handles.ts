import { showEditableTableHandles } from '../../../table-kit/table-handles.ts';
import { getMarkdownLocalization } from '../../contract/localization.ts';
import type { TableView } from './table-view.ts';

/** Half of a grip, and the room between it and the table. */
const ROW_GRIP_DISTANCE = 14;
const COLUMN_GRIP_DISTANCE = 7;

/**
 * What lies around a table while the pointer is over it: a grip for its row and one for its column, which move them and
 * open their menus, and strips that add one more.
 */
export function showTableHandles(table: TableView): void {
  const { frame, element, scrollport, block } = table;
  const { view, signal } = block;
  const { t } = getMarkdownLocalization(view);
  const addRow = createButton('cm-md-table-add-row', t('editor.table.addRow'));
  const addColumn = createButton('cm-md-table-add-column', t('editor.table.addColumn'));
  addRow.addEventListener('click', () =>
    table.operate({ type: 'insert-row-below', rowIndex: table.table.rows.length, columnIndex: 0 }),
  );
  addColumn.addEventListener('click', () => {
    const columnIndex = table.table.alignments.length - 1;
    table.operate({ type: 'insert-column-right', rowIndex: 0, columnIndex });
  });
  frame.append(addRow, addColumn);
  block.element.addEventListener(
    'pointerenter',
    () => frame.classList.toggle('is-read-only', view.state.readOnly),
    { signal },
  );

  showEditableTableHandles({
    frame,
    table: element,
    scrollport,
    signal,
    t,
    getPlace: (cell) => table.getPlace(cell.firstElementChild as HTMLElement),
    getParts: (axis) =>
      axis === 'row'
        ? table.getDrawnRows().map((row) => ({ ...row, index: row.index + 1 }))
        : [...element.rows[0]!.cells].map((cell, index) => ({ index, element: cell })),
    getGripPoint(axis, part) {
      const box = part.getBoundingClientRect();
      const whole = element.getBoundingClientRect();
      const port = scrollport.getBoundingClientRect();
      if (axis === 'row') {
        const around = frame.getBoundingClientRect();
        const isRtl = getComputedStyle(element).direction === 'rtl';
        const x = isRtl ? around.right + ROW_GRIP_DISTANCE : around.left - ROW_GRIP_DISTANCE;
        return { x, y: (box.top + box.bottom) / 2 };
      }
      const x = (box.left + box.right) / 2;
      return x < port.left || x > port.right ? null : { x, y: whole.top - COLUMN_GRIP_DISTANCE };
    },
    getRowNumber: (rowIndex) => rowIndex,
    move(axis, place, target) {
      if (axis === 'row') table.operate({ type: 'move-row-to', ...place, targetRowIndex: target });
      else table.operate({ type: 'move-column-to', ...place, targetColumnIndex: target });
    },
    openMenu: (place, axis, point, onClose) => table.openMenu(place, axis, point, onClose),
  });
}

/** A press leaves the caret where it is. */
function createButton(className: string, label: string): HTMLButtonElement {
  const button = document.createElement('button');
  button.type = 'button';
  button.tabIndex = -1; // the keyboard has the menu of the cell
  button.className = className;
  button.title = button.ariaLabel = label;
  button.addEventListener('mousedown', (event) => {
    event.preventDefault();
    event.stopPropagation();
  });
  return button;
}
