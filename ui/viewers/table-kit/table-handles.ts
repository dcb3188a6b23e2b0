/*
 * Draws a grip for the row and one for the column under the pointer, and turns a press on a grip
 * into a menu or a move. Hovering sets the place, a press starts a drag from it, and on release a
 * drag that never passed the threshold opens the menu while a real one gives the host a target.
 * The place, the drag, the mark and the open menu are shared state: while a drag or a menu lasts,
 * the grips stay where they are, so each must be cleared before they are shown anew.
 */
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { getEditableTableColumnDropBoundary, getEditableTableDropBoundary } from './drop-boundary.ts';
import './table-handles.css';

export type EditableTableAxis = 'row' | 'column';

/** The first row and the first column are 0, a header included. */
export interface EditableTablePlace {
  readonly rowIndex: number;
  readonly columnIndex: number;
}

/** A row or a column as it is drawn; a cell stands for its column. */
export interface EditableTablePart {
  readonly index: number;
  readonly element: HTMLElement;
}

/** A table that lets people move its rows and columns. */
export interface EditableTableHost {
  /** Lies around the table and is positioned: the handles go there. */
  readonly frame: HTMLElement;
  readonly table: HTMLTableElement;
  readonly scrollport: HTMLElement;
  /** Ends with the table. */
  readonly signal: AbortSignal;
  readonly t: MessageFormatter;
  /** Null for what is no cell. */
  getPlace(cell: Element): EditableTablePlace | null;
  /** Those that are drawn and can be moved, in their order. */
  getParts(axis: EditableTableAxis): readonly EditableTablePart[];
  /** Where the grip is drawn, in the window; null where there is no room for it. */
  getGripPoint(axis: EditableTableAxis, part: HTMLElement): { readonly x: number; readonly y: number } | null;
  /** As people count. */
  getRowNumber(rowIndex: number): number;
  /**
   * `target` is the index that the part has after the move, with its old place already taken out.
   */
  move(axis: EditableTableAxis, place: EditableTablePlace, target: number): void;
  openMenu(
    place: EditableTablePlace,
    axis: EditableTableAxis,
    point: { readonly clientX: number; readonly clientY: number },
    onClose: () => void,
  ): void;
}

/**
 * One press on a grip, from pointerdown until it is dropped or given up. The place is kept from
 * the press, while the pointer and the boundary change with each move.
 */
interface Drag {
  readonly axis: EditableTableAxis;
  readonly place: EditableTablePlace;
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
/**
 * Pixels in one frame, reached when the pointer is at the edge or beyond it.
 */
const MAX_SCROLL_STEP = 18;

/**
 * While the pointer is over a table, shows a grip for its row and one for its column, which move them and open their menus.
 */
export function showEditableTableHandles(host: EditableTableHost): void {
  new TableHandles(host).listen();
}

class TableHandles {
  readonly #host: EditableTableHost;
  readonly #grips: Readonly<Record<EditableTableAxis, HTMLButtonElement>>;
  readonly #indicator = createBox('mv-editable-table-drop-indicator');
  readonly #selection = createBox('mv-editable-table-selection');
  /**
   * The cell that the grips stand for; null while they are hidden.
   */
  #place: EditableTablePlace | null = null;
  /** What is marked, since its menu is open or it is being moved. */
  #marked: { readonly axis: EditableTableAxis; readonly index: number } | null = null;
  #drag: Drag | null = null;
  /**
   * True while a frame is asked for, so that many moves don't start several scroll loops side by
   * side.
   */
  #isScrolling = false;
  #isMenuOpen = false;

  constructor(host: EditableTableHost) {
    this.#host = host;
    this.#grips = { row: this.#createGrip('row'), column: this.#createGrip('column') };
    host.frame.append(this.#selection, this.#grips.column, this.#grips.row, this.#indicator);
  }

  listen(): void {
    const { frame, table, scrollport, signal } = this.#host;
    table.addEventListener('pointerover', (event) => this.#hover(event), { signal });
    frame.addEventListener('pointerleave', () => this.#show(null), { signal });
    // What is marked takes precedence, since grips can't be moved during a drag or an open menu
    // but the mark still has to stay on its row or column.
    const follow = (): void => {
      if (this.#marked) this.#mark(this.#marked.axis, this.#marked.index);
      else this.#show(this.#place, false);
    };
    scrollport.addEventListener('scroll', follow, { signal, passive: true });
    const sizes = new ResizeObserver(follow); // rows and columns come and go without the pointer
    sizes.observe(table);
    // Listens in the capture phase, so that Escape ends the drag before the table or an editor
    // around it gets the key.
    document.addEventListener('keydown', (event) => this.#cancelWithKey(event), { signal, capture: true });
    signal.addEventListener('abort', () => {
      sizes.disconnect();
      this.#end();
      for (const each of [this.#selection, this.#indicator, this.#grips.row, this.#grips.column])
        each.remove();
    });
  }

  #createGrip(axis: EditableTableAxis): HTMLButtonElement {
    const grip = document.createElement('button');
    grip.type = 'button';
    grip.tabIndex = -1; // the keyboard has the menu of the cell
    grip.className = `mv-editable-table-grip is-${axis}`;
    grip.title = this.#host.t('editor.table.handleHint');
    grip.ariaHasPopup = 'menu';
    grip.addEventListener('mousedown', (event) => {
      event.preventDefault(); // the caret stays where it is
      event.stopPropagation();
    });
    grip.addEventListener('pointerdown', (event) => this.#press(event, axis));
    grip.addEventListener('pointermove', (event) => this.#move(event));
    grip.addEventListener('pointerup', () => this.#drop());
    // Also comes after an ordinary release; by then the drop has cleared the drag, and this does
    // nothing.
    grip.addEventListener('lostpointercapture', () => this.#end());
    grip.addEventListener('contextmenu', (event) => {
      event.preventDefault();
      event.stopPropagation();
      if (this.#place) this.#openMenu(axis, this.#place);
    });
    return grip;
  }

  #hover({ target }: PointerEvent): void {
    const cell = (target as Element).closest('td, th');
    if (!cell || this.#drag || this.#isMenuOpen) return;
    const place = this.#host.getPlace(cell);
    if (place) this.#show(place);
  }

  /** @param isGliding Where the pointer leads the grips; what scrolls is followed at once. */
  #show(place: EditableTablePlace | null, isGliding = true): void {
    if (this.#drag || this.#isMenuOpen) return;
    this.#place = place;
    this.#showGrip('row', place && place.rowIndex, isGliding);
    this.#showGrip('column', place && place.columnIndex, isGliding);
  }

  #showGrip(axis: EditableTableAxis, index: number | null, isGliding: boolean): void {
    const { t, frame } = this.#host;
    const grip = this.#grips[axis];
    const part = index === null ? null : this.#findPart(axis, index);
    const point = part && this.#host.getGripPoint(axis, part);
    // Asked before `is-visible` changes: a grip that was hidden appears at its new place at once,
    // and only one already in view glides there.
    grip.classList.toggle('is-following-pointer', isGliding && grip.classList.contains('is-visible'));
    grip.classList.toggle('is-visible', point !== null);
    if (!point) return;
    const around = frame.getBoundingClientRect();
    grip.style.left = `${point.x - around.left}px`;
    grip.style.top = `${point.y - around.top}px`;
    grip.ariaLabel =
      axis === 'row'
        ? t('editor.table.rowActions', { row: this.#host.getRowNumber(index!) })
        : t('editor.table.columnActions', { column: index! + 1 });
  }

  #findPart(axis: EditableTableAxis, wanted: number): HTMLElement | null {
    return this.#host.getParts(axis).find(({ index }) => index === wanted)?.element ?? null;
  }

  #press(event: PointerEvent, axis: EditableTableAxis): void {
    if (event.button !== 0 || !this.#place) return;
    event.preventDefault();
    event.stopPropagation();
    const { clientX: x, clientY: y } = event;
    this.#drag = { axis, place: this.#place, startX: x, startY: y, isStarted: false, x, y, boundary: null };
    // With the capture, moves and the release reach the grip even when the pointer is far away
    // from it.
    this.#grips[axis].setPointerCapture(event.pointerId);
  }

  #move({ clientX: x, clientY: y }: PointerEvent): void {
    const drag = this.#drag;
    if (!drag) return;
    Object.assign(drag, { x, y });
    if (!drag.isStarted) {
      // The longer of the two distances counts: 4 pixels across and 3 down are still a click, 5
      // across start a drag. Once started, coming back doesn't make it a click again.
      if (Math.max(Math.abs(x - drag.startX), Math.abs(y - drag.startY)) <= THRESHOLD) return;
      drag.isStarted = true;
      this.#host.frame.classList.add('is-table-dragging');
    }
    if (drag.axis === 'column') this.#scroll();
    this.#aim();
  }

  /** Finds out where it would land. */
  #aim(): void {
    const drag = this.#drag!;
    const { axis, x, y } = drag;
    this.#mark(axis, getIndex(drag));
    const { table, frame } = this.#host;
    const around = frame.getBoundingClientRect();
    const whole = table.getBoundingClientRect();
    const parts = this.#host.getParts(axis);
    const { direction } = getComputedStyle(table);
    const { style } = this.#indicator;
    const elements = parts.map(({ element }) => element);
    // A position in `parts`, not an index of the table, because the host leaves out what isn't
    // drawn or can't be moved.
    const place =
      axis === 'row'
        ? getEditableTableDropBoundary(elements.map(describeHeight), y)
        : getEditableTableColumnDropBoundary(elements, x, direction as 'ltr' | 'rtl');
    const next = place === null ? undefined : parts[place];
    const last = parts.at(-1);
    // With parts 1, 2 and 3 below a header, position 2 gives boundary 3. Position 3, behind them
    // all, finds no part and gives 3 + 1 = 4. Without parts there is no boundary.
    drag.boundary = next?.index ?? (last ? last.index + 1 : null);
    const line = (next ?? last)?.element.getBoundingClientRect();
    if (line && axis === 'row') {
      style.top = `${(next ? line.top : line.bottom) - around.top}px`;
      Object.assign(style, { left: `${whole.left - around.left}px`, width: `${whole.width}px`, height: '' });
    } else if (line) {
      // The line lies on the right edge behind the last column from left to right, and before any
      // column from right to left; in the other two cases it lies on the left edge.
      const isRight = (next === undefined) === (direction === 'ltr');
      style.left = `${(isRight ? line.right : line.left) - around.left}px`;
      Object.assign(style, { top: `${whole.top - around.top}px`, height: `${whole.height}px`, width: '' });
    }
    this.#indicator.className = `mv-editable-table-drop-indicator is-${axis}`;
    // No line is shown where a drop would leave the part in its own place.
    this.#indicator.hidden = !line || getTarget(drag) === null;
  }

  #scroll(): void {
    if (this.#isScrolling) return;
    this.#isScrolling = true;
    requestAnimationFrame(() => {
      this.#isScrolling = false;
      const drag = this.#drag;
      if (!drag) return;
      const { scrollport } = this.#host;
      const { left, right } = scrollport.getBoundingClientRect();
      // Positive near the right edge, negative near the left one, 0 between them. With the edge at
      // 800 and the pointer at 782 it is 18, half of the zone, which scrolls 9 pixels in this
      // frame.
      const beyond = Math.max(0, drag.x - right + SCROLL_ZONE) - Math.max(0, left + SCROLL_ZONE - drag.x);
      const before = scrollport.scrollLeft;
      scrollport.scrollLeft += Math.max(-1, Math.min(beyond / SCROLL_ZONE, 1)) * MAX_SCROLL_STEP;
      // The loop stops when the pointer has left the zone or the table can't scroll further; the
      // next move may start it again. Otherwise the columns have moved under a resting pointer, so
      // the aim is taken anew.
      if (scrollport.scrollLeft === before) return;
      this.#aim();
      this.#scroll();
    });
  }

  #drop(): void {
    const drag = this.#drag;
    if (!drag) return;
    const target = getTarget(drag);
    // Ended before anything else happens, since the grip for the menu can't be shown while there
    // is a drag.
    this.#end();
    if (!drag.isStarted) this.#openMenu(drag.axis, drag.place);
    else if (target !== null) this.#host.move(drag.axis, drag.place, target);
  }

  #cancelWithKey(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || !this.#drag) return;
    event.preventDefault();
    event.stopPropagation();
    this.#end();
  }

  #end(): void {
    if (!this.#drag) return;
    // Has to come before `#show`, which does nothing during a drag and would leave the grips in
    // view.
    this.#drag = null;
    this.#indicator.hidden = true;
    this.#host.frame.classList.remove('is-table-dragging');
    this.#unmark();
    this.#show(null);
  }

  #openMenu(axis: EditableTableAxis, place: EditableTablePlace): void {
    this.#show(place); // the press has ended, and hidden the grip
    const grip = this.#grips[axis].getBoundingClientRect();
    const isRight = getComputedStyle(this.#host.table).direction === 'rtl';
    const point =
      axis === 'column'
        ? { clientX: grip.left, clientY: grip.bottom + 4 }
        : { clientX: isRight ? grip.left - 4 : grip.right + 4, clientY: grip.top };
    // Set only after the grip has been shown and measured, as `#show` does nothing from here on,
    // and before the host is called, so that closing at once would still reset it.
    this.#isMenuOpen = true;
    this.#mark(axis, getIndex({ axis, place }));
    this.#host.openMenu(place, axis, point, () => {
      this.#isMenuOpen = false;
      this.#unmark();
      this.#show(null);
    });
  }

  /** Shows which row or column is meant. */
  #mark(axis: EditableTableAxis, index: number): void {
    // Remembered even if the part isn't drawn just now, so that the mark comes back when a scroll
    // or a new size brings it back.
    this.#marked = { axis, index };
    const part = this.#findPart(axis, index);
    this.#selection.hidden = !part;
    if (!part) return;
    const around = this.#host.frame.getBoundingClientRect();
    const whole = this.#host.table.getBoundingClientRect();
    const box = part.getBoundingClientRect();
    // A row is marked over the whole width of the table, and a column, known by one cell, over its
    // whole height.
    const [{ left, width }, { top, height }] = axis === 'row' ? [whole, box] : [box, whole];
    Object.assign(this.#selection.style, {
      left: `${left - around.left}px`,
      top: `${top - around.top}px`,
      width: `${width}px`,
      height: `${height}px`,
    });
  }

  #unmark(): void {
    this.#marked = null;
    this.#selection.hidden = true;
  }
}

const getIndex = ({ axis, place }: Pick<Drag, 'axis' | 'place'>): number =>
  axis === 'row' ? place.rowIndex : place.columnIndex;

/** The place that it gets; null for its own. */
function getTarget(drag: Drag): number | null {
  const { boundary } = drag;
  if (boundary === null) return null;
  const source = getIndex(drag);
  // Taking the source out moves everything behind it up by one. From 1, boundary 4 becomes target
  // 3; boundaries 1 and 2 both mean staying at 1, and so give null.
  const target = boundary > source ? boundary - 1 : boundary;
  return target === source ? null : target;
}

/**
 * Used with `map`, which passes the position in the list as `boundary`.
 */
function describeHeight(row: HTMLElement, boundary: number) {
  const { top, height } = row.getBoundingClientRect();
  return { boundary, start: top, size: height };
}

function createBox(className: string): HTMLElement {
  const box = document.createElement('div');
  box.className = className;
  box.hidden = true;
  return box;
}
