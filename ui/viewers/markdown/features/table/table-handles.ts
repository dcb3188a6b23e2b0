import {
  getEditableTableColumnDropBoundary,
  getEditableTableDropBoundary,
} from '../../../table-kit/drop-boundary.ts';
import { getMarkdownLocalization } from '../../contract/localization.ts';
import type { MarkdownTableFocusTarget } from './table-operations.ts';
import type { TableView } from './table-view.ts';

type Axis = 'row' | 'column';

interface Drag {
  readonly axis: Axis;
  readonly place: MarkdownTableFocusTarget;
  readonly startX: number;
  readonly startY: number;
  /** A press that moves less is a click. */
  isStarted: boolean;
  x: number;
  y: number;
  /** Before which row or column it would land. */
  boundary: number | null;
}

const THRESHOLD = 4;
/** So near to an edge, a wide table scrolls. */
const SCROLL_ZONE = 36;
const MAX_SCROLL_STEP = 18;

/**
 * What lies around a table while the pointer is over it: a grip for its row and one for its column, which move them and
 * open their menus, and strips that add one more.
 */
export function showTableHandles(table: TableView): void {
  const handles = new TableHandles(table);
  handles.listen();
}

class TableHandles {
  readonly #table: TableView;
  readonly #grips: Readonly<Record<Axis, HTMLButtonElement>>;
  readonly #indicator = document.createElement('div');
  readonly #selection = document.createElement('div');
  #place: MarkdownTableFocusTarget | null = null;
  #drag: Drag | null = null;
  #isScrolling = false;
  #isMenuOpen = false;

  constructor(table: TableView) {
    const { t } = getMarkdownLocalization(table.block.view);
    this.#table = table;
    this.#grips = { row: this.#createGrip('row'), column: this.#createGrip('column') };
    this.#indicator.className = 'cm-md-table-drop-indicator';
    this.#selection.className = 'cm-md-table-selection';
    this.#indicator.hidden = this.#selection.hidden = true;
    const addRow = createButton('cm-md-table-add-row', t('editor.table.addRow'));
    const addColumn = createButton('cm-md-table-add-column', t('editor.table.addColumn'));
    addRow.addEventListener('click', () =>
      table.operate({ type: 'insert-row-below', rowIndex: table.table.rows.length, columnIndex: 0 }),
    );
    addColumn.addEventListener('click', () => {
      const columnIndex = table.table.alignments.length - 1;
      table.operate({ type: 'insert-column-right', rowIndex: 0, columnIndex });
    });
    table.frame.append(
      addRow,
      addColumn,
      this.#grips.column,
      this.#grips.row,
      this.#selection,
      this.#indicator,
    );
  }

  listen(): void {
    const table = this.#table;
    const { element, signal } = table.block;
    table.element.addEventListener('pointerover', (event) => this.#hover(event), { signal });
    element.addEventListener(
      'pointerenter',
      () => table.frame.classList.toggle('is-read-only', table.block.view.state.readOnly),
      { signal },
    );
    element.addEventListener('pointerleave', () => this.#show(null), { signal });
    const follow = () => {
      for (const grip of Object.values(this.#grips)) grip.classList.remove('is-following-pointer');
      this.#show(this.#place);
    };
    table.scrollport.addEventListener('scroll', follow, { signal, passive: true });
    document.addEventListener('keydown', (event) => this.#cancelWithKey(event), { signal, capture: true });
    signal.addEventListener('abort', () => this.#end());
  }

  #createGrip(axis: Axis): HTMLButtonElement {
    const { view } = this.#table.block;
    const grip = createButton(`cm-md-table-grip is-${axis}`, '');
    grip.title = getMarkdownLocalization(view).t('editor.table.handleHint');
    grip.ariaHasPopup = 'menu';
    grip.hidden = true;
    grip.addEventListener('pointerdown', (event) => this.#press(event, axis));
    grip.addEventListener('pointermove', (event) => this.#move(event));
    grip.addEventListener('pointerup', () => this.#drop());
    grip.addEventListener('lostpointercapture', () => this.#end());
    grip.addEventListener('contextmenu', (event) => {
      event.preventDefault();
      event.stopPropagation();
      if (this.#place) this.#openMenu(axis, this.#place);
    });
    return grip;
  }

  #hover({ target }: PointerEvent): void {
    const cell = (target as Element).closest('td, th')?.firstElementChild as HTMLElement | null | undefined;
    if (!cell || this.#drag || this.#isMenuOpen) return;
    for (const grip of Object.values(this.#grips))
      grip.classList.toggle('is-following-pointer', !grip.hidden);
    this.#show(this.#table.getPlace(cell));
  }

  #show(place: MarkdownTableFocusTarget | null): void {
    if (this.#drag || this.#isMenuOpen) return;
    this.#place = place;
    const { frame, element, scrollport, block } = this.#table;
    const { row, column } = this.#grips;
    const cell = place && this.#table.getCell(place);
    row.hidden = !cell || place.rowIndex === 0;
    column.hidden = !cell;
    if (!cell) return;
    const { t } = getMarkdownLocalization(block.view);
    const around = frame.getBoundingClientRect();
    const box = cell.getBoundingClientRect();
    const port = scrollport.getBoundingClientRect();
    const centre = (box.left + box.right) / 2;
    column.hidden = centre < port.left || centre > port.right;
    column.style.left = `${centre - around.left}px`;
    column.style.top = `${element.getBoundingClientRect().top - around.top}px`;
    column.ariaLabel = t('editor.table.columnActions', { column: place.columnIndex + 1 });
    row.style.top = `${(box.top + box.bottom) / 2 - around.top}px`;
    row.ariaLabel = t('editor.table.rowActions', { row: place.rowIndex });
  }

  #press(event: PointerEvent, axis: Axis): void {
    if (event.button !== 0 || !this.#place) return;
    event.preventDefault();
    event.stopPropagation();
    const { clientX: x, clientY: y } = event;
    this.#drag = { axis, place: this.#place, startX: x, startY: y, isStarted: false, x, y, boundary: null };
    this.#grips[axis].setPointerCapture(event.pointerId);
  }

  #move({ clientX: x, clientY: y }: PointerEvent): void {
    const drag = this.#drag;
    if (!drag) return;
    Object.assign(drag, { x, y });
    if (!drag.isStarted) {
      if (Math.max(Math.abs(x - drag.startX), Math.abs(y - drag.startY)) <= THRESHOLD) return;
      drag.isStarted = true;
      this.#table.frame.classList.add('is-dragging');
    }
    if (drag.axis === 'column') this.#scroll();
    this.#aim();
  }

  /** Finds out where it would land. */
  #aim(): void {
    const drag = this.#drag!;
    this.#mark(drag.axis, drag.place);
    const { table, frame, element } = this.#table;
    const around = frame.getBoundingClientRect();
    const whole = element.getBoundingClientRect();
    const { style } = this.#indicator;
    let line: DOMRect | undefined;
    let isEnd = false;
    if (drag.axis === 'row') {
      const rows = this.#table.getDrawnRows();
      const segments = rows.map(({ index, element: row }) => {
        const { top, height } = row.getBoundingClientRect();
        return { boundary: index, start: top, size: height };
      });
      drag.boundary = getEditableTableDropBoundary(segments, drag.y);
      const next = rows.find(({ index }) => index === drag.boundary);
      isEnd = !next;
      line = (next ?? rows.at(-1))?.element.getBoundingClientRect();
      if (line) style.top = `${(isEnd ? line.bottom : line.top) - around.top}px`;
      Object.assign(style, { left: `${whole.left - around.left}px`, width: `${whole.width}px`, height: '' });
    } else {
      const { direction } = getComputedStyle(element);
      const cells = [...element.rows[0]!.cells];
      drag.boundary = getEditableTableColumnDropBoundary(cells, drag.x, direction as 'ltr' | 'rtl');
      isEnd = drag.boundary === table.alignments.length;
      line = cells[Math.min(drag.boundary ?? 0, cells.length - 1)]?.getBoundingClientRect();
      const isRight = isEnd === (direction === 'ltr');
      if (line) style.left = `${(isRight ? line.right : line.left) - around.left}px`;
      Object.assign(style, { top: `${whole.top - around.top}px`, height: `${whole.height}px`, width: '' });
    }
    this.#indicator.className = `cm-md-table-drop-indicator is-${drag.axis}`;
    this.#indicator.hidden = !line || this.#getTarget(drag) === null;
  }

  /** The place that it gets; null for its own. */
  #getTarget({ axis, place, boundary }: Drag): number | null {
    if (boundary === null) return null;
    const source = axis === 'row' ? place.rowIndex - 1 : place.columnIndex;
    const target = boundary > source ? boundary - 1 : boundary;
    return target === source ? null : target;
  }

  #scroll(): void {
    if (this.#isScrolling) return;
    this.#isScrolling = true;
    requestAnimationFrame(() => {
      this.#isScrolling = false;
      const drag = this.#drag;
      if (!drag) return;
      const { scrollport } = this.#table;
      const { left, right } = scrollport.getBoundingClientRect();
      const beyond = Math.max(0, drag.x - right + SCROLL_ZONE) - Math.max(0, left + SCROLL_ZONE - drag.x);
      const before = scrollport.scrollLeft;
      scrollport.scrollLeft += Math.max(-1, Math.min(beyond / SCROLL_ZONE, 1)) * MAX_SCROLL_STEP;
      if (scrollport.scrollLeft === before) return;
      this.#aim();
      this.#scroll();
    });
  }

  #drop(): void {
    const drag = this.#drag;
    if (!drag) return;
    const target = this.#getTarget(drag);
    this.#end();
    const { axis, place } = drag;
    if (!drag.isStarted) this.#openMenu(axis, place);
    else if (target !== null && axis === 'row') {
      this.#table.operate({ type: 'move-row-to', ...place, targetRowIndex: target + 1 });
    } else if (target !== null) {
      this.#table.operate({ type: 'move-column-to', ...place, targetColumnIndex: target });
    }
  }

  #cancelWithKey(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || !this.#drag) return;
    event.preventDefault();
    event.stopPropagation();
    this.#end();
  }

  #end(): void {
    const drag = this.#drag;
    if (!drag) return;
    this.#drag = null;
    this.#indicator.hidden = true;
    this.#table.frame.classList.remove('is-dragging');
    this.#selection.hidden = true;
    this.#show(null);
  }

  #openMenu(axis: Axis, place: MarkdownTableFocusTarget): void {
    this.#show(place); // the press has ended, and hidden the grip
    const grip = this.#grips[axis].getBoundingClientRect();
    const isRight = getComputedStyle(this.#table.element).direction === 'rtl';
    const point =
      axis === 'column'
        ? { clientX: grip.left, clientY: grip.bottom + 4 }
        : { clientX: isRight ? grip.left - 4 : grip.right + 4, clientY: grip.top };
    this.#isMenuOpen = true;
    this.#mark(axis, place);
    this.#table.openMenu(place, axis, point, () => {
      this.#isMenuOpen = false;
      this.#selection.hidden = true;
      this.#show(null);
    });
  }

  /** Shows which row or column is meant. */
  #mark(axis: Axis, place: MarkdownTableFocusTarget): void {
    const cell = this.#table.getCell(place)?.parentElement;
    if (!cell) return;
    const around = this.#table.frame.getBoundingClientRect();
    const whole = this.#table.element.getBoundingClientRect();
    const box = cell.getBoundingClientRect();
    const [{ left, width }, { top, height }] = axis === 'row' ? [whole, box] : [box, whole];
    this.#selection.hidden = false;
    Object.assign(this.#selection.style, {
      left: `${left - around.left}px`,
      top: `${top - around.top}px`,
      width: `${width}px`,
      height: `${height}px`,
    });
  }
}

/** A press leaves the caret where it is. */
function createButton(className: string, label: string): HTMLButtonElement {
  const button = document.createElement('button');
  button.type = 'button';
  button.tabIndex = -1; // the keyboard has the menu of the cell
  button.className = className;
  if (label !== '') button.title = button.ariaLabel = label;
  button.addEventListener('mousedown', (event) => {
    event.preventDefault();
    event.stopPropagation();
  });
  return button;
}
