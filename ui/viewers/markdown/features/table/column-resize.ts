import { getMarkdownLocalization } from '../../contract/localization.ts';
import type { TableView } from './table-view.ts';

/** Lets people drag the end of the column under the pointer, or fit it to its text with a double click. */
export function listenToColumnResize(table: TableView): void {
  const { view, element: block, signal } = table.block;
  const { t } = getMarkdownLocalization(view);
  const handle = document.createElement('div');
  handle.className = 'cm-md-table-resize-handle';
  handle.setAttribute('role', 'separator');
  handle.ariaOrientation = 'vertical';
  handle.title = t('editor.table.resizeColumnHint');
  handle.hidden = true;
  table.frame.append(handle);
  let column = 0;
  let drag: { readonly x: number; readonly width: number; readonly before: readonly number[] | null } | null =
    null;

  const isRtl = () => getComputedStyle(table.element).direction === 'rtl';
  const getHeading = () => table.element.rows[0]!.cells[column]!.getBoundingClientRect();

  function place(): void {
    const { left, right } = getHeading();
    const around = table.frame.getBoundingClientRect();
    const { top, height } = table.element.getBoundingClientRect();
    Object.assign(handle.style, {
      left: `${(isRtl() ? left : right) - around.left}px`,
      top: `${top - around.top}px`,
      height: `${height}px`,
    });
  }

  table.element.addEventListener(
    'pointerover',
    ({ target }) => {
      const cell = (target as Element).closest<HTMLTableCellElement>('td, th');
      if (drag || !cell || view.state.readOnly) return;
      column = cell.cellIndex;
      handle.ariaLabel = t('editor.table.resizeColumn', { column: column + 1 });
      handle.hidden = false;
      place();
    },
    { signal },
  );
  block.addEventListener('pointerleave', () => void (handle.hidden = drag === null), { signal });
  table.scrollport.addEventListener('scroll', () => void (handle.hidden = true), { signal, passive: true });
  handle.addEventListener('mousedown', (event) => event.preventDefault());
  handle.addEventListener('pointerdown', ({ button, pointerId, clientX }) => {
    if (button !== 0) return;
    drag = { x: clientX, width: getHeading().width, before: table.columns.chosen };
    handle.setPointerCapture(pointerId);
  });
  handle.addEventListener('pointermove', ({ clientX }) => {
    if (!drag || clientX === drag.x) return;
    table.columns.resize(column, drag.width + (clientX - drag.x) * (isRtl() ? -1 : 1));
    place();
  });
  const end = () => {
    if (!drag) return;
    drag = null;
    table.columns.remember();
    view.requestMeasure(); // narrow cells are higher
  };
  handle.addEventListener('pointerup', end);
  handle.addEventListener('lostpointercapture', end);
  document.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape' || !drag) return;
      event.preventDefault();
      event.stopPropagation();
      table.columns.choose(drag.before);
      place();
      end();
    },
    { signal, capture: true },
  );
  handle.addEventListener('dblclick', () => {
    table.columns.fitToText(column);
    place();
  });
}
