/*
 * Keeps one handle in the frame and puts it on the end of the resizable column that the pointer
 * was last over. A press gets a ColumnResize from the host, moves send it clamped widths, and one
 * call of `end` closes it: kept on release, given back on Escape, lost capture, a window without
 * focus or the end of the table. The listeners share `column` and `drag`, and `column` must not
 * change during a drag.
 */
import { clampEditableTableColumnWidth } from './column-widths.ts';
import type { EditableTableHost } from './table-handles.ts';
import './column-resize.css';

/** While somebody drags the end of a column. */
interface ColumnResize {
  resize(width: number): void;
  /** With false, the column gets its former width back. */
  end(isKept: boolean): void;
}

interface ResizableTable extends Pick<EditableTableHost, 'frame' | 'table' | 'scrollport' | 'signal' | 't'> {
  canResize(): boolean;
  /** Null for a cell that belongs to no column. */
  getColumn(cell: HTMLTableCellElement): number | null;
  /** Any cell of the column; null while none is drawn. */
  getCell(column: number): Element | null;
  startResize(column: number): ColumnResize;
  fitToText(column: number): void;
}

/** Lets people drag the end of the column under the pointer, or fit it to its text with a double click. */
export function listenToColumnResize(host: ResizableTable): void {
  const { frame, table, scrollport, signal, t } = host;
  const handle = document.createElement('div');
  handle.className = 'mv-editable-table-resize-handle';
  handle.title = t('editor.table.resizeColumnHint');
  handle.role = 'separator';
  handle.ariaOrientation = 'vertical';
  handle.hidden = true;
  frame.append(handle);
  signal.addEventListener('abort', () => handle.remove());
  let column = 0;
  let drag: (ColumnResize & { readonly x: number; readonly width: number }) | null = null;

  const isRtl = () => getComputedStyle(table).direction === 'rtl';
  const show = (isShown: boolean): void => {
    const cell = host.getCell(column);
    handle.hidden = !isShown || !cell;
    if (!cell || !isShown) return;
    const { left, right } = cell.getBoundingClientRect();
    const around = frame.getBoundingClientRect();
    const { top, height } = table.getBoundingClientRect();
    // The frame's own position is taken off, since the handle lies in it: a cell that ends at 340
    // in a frame that begins at 40 gives 300px. From right to left, a column ends on its left.
    Object.assign(handle.style, {
      left: `${(isRtl() ? left : right) - around.left}px`,
      top: `${top - around.top}px`,
      height: `${height}px`,
    });
    handle.ariaLabel = t('editor.table.resizeColumn', { column: column + 1 });
  };

  table.addEventListener(
    'pointerover',
    ({ target }) => {
      const cell = (target as Element).closest<HTMLTableCellElement>('td, th');
      // During a drag this stays null, or the handle would jump to another column that the pointer
      // crosses.
      const hovered = cell && !drag && host.canResize() ? host.getColumn(cell) : null;
      if (hovered === null) return;
      column = hovered;
      show(true);
    },
    { signal },
  );
  frame.addEventListener('pointerleave', () => show(drag !== null), { signal });
  scrollport.addEventListener('scroll', () => show(drag !== null), { signal, passive: true });
  handle.addEventListener('mousedown', (event) => event.preventDefault());
  handle.addEventListener('pointerdown', ({ button, pointerId, clientX }) => {
    const cell = host.getCell(column);
    if (button !== 0 || !cell) return;
    // The spread takes own properties only, so `resize` and `end` have to lie on the returned
    // object itself.
    drag = { ...host.startResize(column), x: clientX, width: cell.getBoundingClientRect().width };
    handle.setPointerCapture(pointerId);
  });
  handle.addEventListener('pointermove', ({ clientX }) => {
    if (!drag || clientX === drag.x) return;
    // Reckoned from the width at the press, not from the last move, so that rounding doesn't add
    // up. From right to left, 30 pixels to the left turn 200 into 230.
    drag.resize(clampEditableTableColumnWidth(drag.width + (clientX - drag.x) * (isRtl() ? -1 : 1)));
    show(true);
  });
  const end = (isKept: boolean) => {
    // Cleared before the host is told: the lost capture that follows a release then finds no drag,
    // and can't take the kept width back.
    const ended = drag;
    drag = null;
    ended?.end(isKept);
    if (ended) show(true);
  };
  handle.addEventListener('pointerup', () => end(true));
  handle.addEventListener('lostpointercapture', () => end(false));
  addEventListener('blur', () => end(false), { signal });
  signal.addEventListener('abort', () => end(false));
  document.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape' || !drag) return;
      event.preventDefault();
      event.stopPropagation();
      end(false);
    },
    { signal, capture: true },
  );
  handle.addEventListener('dblclick', () => {
    host.fitToText(column);
    show(true);
  });
}
