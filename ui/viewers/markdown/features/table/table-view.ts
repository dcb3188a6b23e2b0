/*
 * Draws one Markdown table as an HTML table inside a CodeMirror editor and turns what happens in
 * its cells into changes of the document. The document stays the source: typed text, pasted texts
 * and structural operations go through #write, and the changed table comes back through show,
 * which redraws in place. At most one cell is open for writing, held in #open; the others are
 * drawn inline text. While a cell is open, the tableCaretPlace plugin holds its document position,
 * so that it can be found again after others have changed the text. #writing is set only while the
 * table's own dispatch runs and tells show whose change it is drawing.
 */
import type { TextChange } from '#shared/files/text-change.ts';
import { findTextChange } from '#shared/files/text-changes.ts';
import { findTextDirection } from '../../../text/text-direction.ts';
import {
  BLOCK_ENTRY_EVENT,
  type BlockEntry,
  deleteBlock,
  findDrawnBlock,
  findTextStart,
} from '../../blocks/block-edges.ts';
import { getHistoryStep } from '../../blocks/block-field.ts';
import type { MountedBlock } from '../../blocks/block-widget.ts';
import { createElement } from '../../blocks/create-element.ts';
import { BLOCK_HISTORY_EVENT } from '../../blocks/history-place.ts';
import { endInlineText, showInlineText } from '../../blocks/inline-text.ts';
import type { SourceRange } from '../../contract/elements.ts';
import { embeddedEdit } from '../../contract/embedded-edit.ts';
import type { MarkdownTable } from '../../contract/feature-data.ts';
import { markdownDocumentPathFacet } from '../../contract/host-context.ts';
import { markdownOverlayFacet } from '../../contract/overlay-host.ts';
import { openDrawnLink } from '../../links/open-links.ts';
import { countNamesakes } from './count-namesakes.ts';
import { findCellAt, getCellOffset, tableCaretPlace } from './caret-place.ts';
import { FOUND_CELL_EVENT } from './found-cell.ts';
import { listenToColumnResize } from './column-resize.ts';
import { OpenCell, type CaretGoal } from './open-cell.ts';
import { revealCell } from './reveal-cell.ts';
import { keepScrollPlace, readColumnAtEdge, showColumnAtEdge } from './scroll-places.ts';
import { TableBody, type DrawnRow } from './table-body.ts';
import { TableColumns } from './table-columns.ts';
import { showTableHandles } from './table-handles.ts';
import { tableLinks } from './table-links.ts';
import { createTableMenu, type MarkdownTableMenuScope } from './table-menu.tsx';
import { createTakenCellNotice } from './taken-cell-notice.tsx';
import {
  applyMarkdownTableOperation,
  fillMarkdownTable,
  type MarkdownTableFocusTarget,
  type MarkdownTableStructureOperation,
} from './table-operations.ts';
import { changeTableCell, readTableCells, unescapePipes } from './table-text.ts';
import type { ShownTable } from './table-widget.ts';

const LINK = '[data-md-link-interaction]';

/** A drawn table. Its cells are text until somebody writes in one. */
export class TableView {
  readonly block: MountedBlock;
  /** Around the table, with what lies beside it. */
  readonly frame = createElement('div', 'cm-md-table-frame');
  readonly scrollport = createElement('div', 'cm-md-table-scrollport');
  readonly element = createElement('table', 'cm-md-table-widget');
  readonly columns: TableColumns;
  readonly #header: HTMLTableRowElement;
  readonly #body: TableBody;
  /** What each cell shows. */
  readonly #texts = new WeakMap<HTMLElement, string>();
  /**
   * Replaced as a whole by show. Offsets taken from its table are valid in the document only as
   * long as #findSource finds the block there.
   */
  #shown: ShownTable;
  /**
   * Set only by #openCell and #close, so that an element is either drawn as inline text or handed
   * to its OpenCell.
   */
  #open: OpenCell | null = null;
  /** What the table itself is changing in the document. */
  #writing: 'cell' | 'lines' | null = null;
  /** Null without a menu. */
  #dismissMenu: (() => void) | null = null;

  /**
   * Builds the elements once; later tables for the same block arrive through show. The block's
   * signal ends the listeners and observers that are set up here.
   */
  constructor(block: MountedBlock, shown: ShownTable) {
    const { view, element, signal } = block;
    this.block = block;
    this.#shown = shown;
    this.scrollport.dataset['mvScrollbar'] = 'horizontal';
    this.columns = new TableColumns(
      this.frame,
      this.element,
      shown.table,
      view.state.facet(markdownDocumentPathFacet),
      (headings) => countNamesakes(view.state, block.getPosition() ?? 0, headings),
    );
    this.#followDirection();
    const head = this.element.appendChild(document.createElement('thead'));
    // The header is kept apart from the body. In a focus target it is row 0, and the first body
    // row is row 1.
    this.#header = head.appendChild(this.#createRow(shown.table.header.source, 'th'));
    this.#body = new TableBody(this.element, view.scrollDOM, {
      create: (line) => this.#createRow(line, 'td'),
      update: (row, line) => this.#updateRow(row, line),
      end: endInlineText,
    });
    this.#showBody();
    this.scrollport.append(this.element);
    this.frame.append(this.scrollport);
    element.append(this.frame);
    showTableHandles(this);
    listenToColumnResize(this);
    // Once it is in the page.
    queueMicrotask(() => {
      if (signal.aborted) return;
      this.columns.identify();
      keepScrollPlace(this);
    });
    // An observer also reports once soon after observe, which gives the columns their first width.
    const room = new ResizeObserver(() => this.columns.fill(this.frame.clientWidth));
    room.observe(this.frame);
    const links = view.plugin(tableLinks)?.listeners;
    // Held in a constant, because the abort below has to delete the very same function.
    const redrawLinks = () => this.#redrawLinks();
    links?.add(redrawLinks);
    element.addEventListener('contextmenu', (event) => this.#openCellMenu(event), { signal });
    element.addEventListener('mousedown', (event) => this.#press(event), { signal });
    element.addEventListener('click', (event) => this.#openLink(event), { signal });
    // Enter on a focused link does what a click does. Within the open cell #openLink returns at
    // once, so Enter keeps its meaning there.
    element.addEventListener('keydown', (event) => event.key === 'Enter' && this.#openLink(event), {
      signal,
    });
    element.addEventListener(BLOCK_ENTRY_EVENT, (event) => this.#enter(event as CustomEvent<BlockEntry>), {
      signal,
    });
    const followHistory = (event: Event) => this.#followHistory(event as CustomEvent<SourceRange>);
    element.addEventListener(BLOCK_HISTORY_EVENT, followHistory, { signal });
    const selectFound = (event: Event) => this.#selectFound(event as CustomEvent<SourceRange>);
    element.addEventListener(FOUND_CELL_EVENT, selectFound, { signal });
    // #close has to come first: it draws the inline text of the open cell once more, and the calls
    // after it end that text too.
    signal.addEventListener('abort', () => {
      room.disconnect();
      links?.delete(redrawLinks);
      this.#close();
      this.#body.end();
      endInlineText(this.element);
    });
  }

  get table(): MarkdownTable {
    return this.#shown.table;
  }

  /**
   * Redraws for the next table and decides what becomes of the open cell. Its place is read from
   * the old rows, then looked up in the new table. The same cell stays open and moves along with
   * its row; another one is closed, and the focus is passed on afterwards.
   */
  show(next: ShownTable): void {
    const open = this.#open;
    const place = open && this.getPlace(open.element);
    const isFocused = open?.element === document.activeElement;
    const hasOtherAlignments = String(this.table.alignments) !== String(next.table.alignments);
    // From here on this.table is the new table, on which #findCaretPlace relies.
    this.#shown = next;
    if (!this.#writing) queueMicrotask(() => this.#dismissMenu?.()); // its row may be another one by now
    const isCell = this.#writing === 'cell';
    // Read before the header gets its new cells and put back after that, so that a column inserted
    // or removed further left does not shift what somebody is looking at.
    const edge = isCell ? null : readColumnAtEdge(this.element);
    const columns = isCell ? null : this.columns.show(next.table); // else they could move while somebody types
    // In its own writing the table leaves the open cell where it is. A change from elsewhere may
    // have moved it, so there the followed position decides.
    const target = this.#writing ? place : this.#findCaretPlace();
    // Another row is still the same cell as long as both are body rows, since the body can move a
    // row. With a row inserted above, row 1, column 0 becomes row 2, column 0 and stays open. The
    // header matches only itself, and no place on both sides counts as the same.
    const isSameCell =
      target?.columnIndex === place?.columnIndex && (target?.rowIndex === 0) === (place?.rowIndex === 0);
    // Closed before anything is redrawn, so that #showText treats the element as an ordinary cell
    // and does not pass the text of another cell to its OpenCell.
    if (open && !isSameCell) this.#close();
    this.#followDirection();
    this.#updateRow(this.#header, next.table.header.source);
    // At each new index, columns has the old index of that column. If old column 5 now stands at
    // index 6, the edge follows it to 6; a column that isn't found leaves the edge at its old
    // index.
    const column = edge && columns ? columns.indexOf(edge.column) : -1;
    if (edge) showColumnAtEdge(this.element, column === -1 ? edge : { ...edge, column });
    // The body counts without the header, hence the minus one: an open cell that goes from row 1
    // to row 2 is kept from 0 to 1. A header cell needs none of this, as the header row is never
    // replaced.
    const isKept = isSameCell && target && place && place.rowIndex > 0;
    this.#showBody(isKept ? { from: place.rowIndex - 1, to: target.rowIndex - 1 } : null);
    // Alignments are no part of a row's own line, so rows with an unchanged line have to be told
    // of them as well.
    if (hasOtherAlignments) this.#body.updateAll();
    // If #close has already run above, #open is null here, and the second branch goes on with the
    // old cell in open.
    if (this.#open?.element.isConnected) queueMicrotask(() => this.#rememberPlace()); // the editor is still drawing
    else if (open) {
      // It is another one now, or has gone.
      this.#close();
      const isTaken = this.block.view.plugin(tableCaretPlace)?.isTaken;
      // Only a cell that had the focus passes it on. If the plugin reports isTaken, the notice
      // gets it; otherwise the target does, or the old place when there is no target. After the
      // table's own change operate sets the focus itself.
      if (isFocused && !this.#writing)
        queueMicrotask(() => (isTaken ? this.#tellOfTakenCell() : this.focusCell(target ?? place!)));
    }
  }

  /** Who was writing there must not write on in another cell. Undo may bring it back. */
  #tellOfTakenCell(): void {
    // The frame takes the focus in place of the lost cell, so that further keys reach no other
    // cell, and the notice stays for as long as the frame keeps it.
    const { view, signal } = this.block;
    const showOverlay = view.state.facet(markdownOverlayFacet);
    const end = new AbortController();
    // Ends with the table or with the loss of the focus, whichever comes first. Both remove the
    // listeners and the notice.
    const whileFocused = { signal: AbortSignal.any([signal, end.signal]) };
    // Without a tabindex a div cannot take the focus; -1 keeps it out of the tab order.
    this.frame.tabIndex = -1;
    this.frame.focus({ preventScroll: true });
    showOverlay(createTakenCellNotice(view));
    whileFocused.signal.addEventListener('abort', () => showOverlay(null));
    const leave = (): void => {
      if (document.activeElement !== this.frame) end.abort(); // else only the window has lost the focus
    };
    this.frame.addEventListener('blur', leave, whileFocused);
    const moveHistory = (event: KeyboardEvent): void => {
      // Keys without a history step pass on untouched.
      const step = getHistoryStep(event);
      if (!step) return;
      event.preventDefault();
      step(view);
      showOverlay(null); // it may be there again
    };
    this.frame.addEventListener('keydown', moveHistory, whileFocused);
  }

  /** The first column is where its text begins to be read. */
  #followDirection(): void {
    const direction = findTextDirection(this.table.source) ?? '';
    if (this.frame.dir !== direction) this.frame.dir = direction;
  }

  /** The document tells it to the plugin that follows it. */
  #rememberPlace(): void {
    const { view } = this.block;
    const place = this.#open && this.getPlace(this.#open.element);
    const start = this.#findSource();
    const follower = view.plugin(tableCaretPlace);
    if (!place || start === null || !follower) return;
    // A position in the whole document: with a source that starts at 7 and a cell 22 further on,
    // it is 29.
    follower.position = start + getCellOffset(this.table, place);
    // A function, because the caret moves on without the plugin being told. It reads whichever
    // cell is open when it is called, and gives 0 when none is.
    follower.readCaret = () => this.#open?.caret ?? 0;
  }

  /** Of the open cell, after others have changed the table. */
  #findCaretPlace(): MarkdownTableFocusTarget | null {
    // The way back from #rememberPlace: with a source that starts at 7, position 29 is offset 22
    // in the table, from which findCellAt gives the cell. position! relies on findDrawnBlock
    // finding no block for a null position.
    const { view } = this.block;
    const position = view.plugin(tableCaretPlace)?.position ?? null;
    const block = findDrawnBlock(view.state, position);
    return block && findCellAt(this.table, position! - findTextStart(view.state, block.from));
  }

  /**
   * Reads the place from the page, not from the table, so it holds for the rows as they are drawn
   * now. Null means that the row has left the page; whoever keeps an element over a redraw has to
   * expect that.
   */
  getPlace(cell: HTMLElement): MarkdownTableFocusTarget | null {
    const box = cell.parentElement as HTMLTableCellElement;
    const row = box.parentElement as HTMLTableRowElement | null;
    if (!row?.isConnected) return null;
    return { rowIndex: row === this.#header ? 0 : this.#body.indexOf(row) + 1, columnIndex: box.cellIndex };
  }

  /** Puts the caret into a cell. */
  focusCell({ rowIndex, columnIndex }: MarkdownTableFocusTarget, goal: CaretGoal = 'end'): void {
    // A row past the end leads to the last one: with 2 body rows, row 5 becomes row 2, and without
    // any body row it becomes the header. A column that doesn't exist gives no cell, and then
    // nothing happens.
    const cell = this.getCell({ rowIndex: Math.min(rowIndex, this.table.rows.length), columnIndex });
    if (!cell) return;
    revealCell(cell.parentElement!, this.scrollport, this.block.view.scrollDOM);
    this.#openCell(cell).focus(goal);
  }

  /**
   * The way back from getPlace; null when there is no such row or column.
   */
  getCell({ rowIndex, columnIndex }: MarkdownTableFocusTarget): HTMLElement | null {
    const row = rowIndex === 0 ? this.#header : this.#body.getRow(rowIndex - 1);
    return (row?.cells[columnIndex]?.firstElementChild ?? null) as HTMLElement | null;
  }

  /** Without the header. */
  getDrawnRows(): readonly DrawnRow[] {
    return this.#body.getDrawnRows();
  }

  openMenu(
    place: MarkdownTableFocusTarget,
    scope: MarkdownTableMenuScope,
    point: { readonly clientX: number; readonly clientY: number },
    onClose: () => void = () => {},
  ): void {
    const showOverlay = this.block.view.state.facet(markdownOverlayFacet);
    const onDismiss = () => {
      // A newer menu puts its own function into the field, so a late call from the older one must
      // not close it. The same check keeps onClose to a single run.
      if (this.#dismissMenu !== onDismiss) return;
      this.#dismissMenu = null;
      showOverlay(null);
      onClose();
    };
    this.#dismissMenu = onDismiss;
    showOverlay(createTableMenu({ table: this, place, scope, point, onDismiss }));
  }

  /**
   * A result without focus leads to the deletion of the whole block. Otherwise the focus moves
   * only if the lines could be written; a document that is read-only or holds something else there
   * leaves it where it was.
   */
  operate(operation: MarkdownTableStructureOperation): void {
    const { view, getPosition } = this.block;
    const { lines, focus } = applyMarkdownTableOperation(this.table, operation);
    if (!focus) deleteBlock(view, getPosition());
    else if (this.#replaceLines(lines)) this.focusCell(focus);
  }

  /** Puts texts into the cells from this one on. */
  fill(cell: HTMLElement, texts: readonly (readonly string[])[]): void {
    const place = this.getPlace(cell);
    if (place) this.#replaceLines(fillMarkdownTable(this.table, place, texts));
  }

  /** What is the same stays. */
  #replaceLines(lines: readonly string[]): boolean {
    const { delimiter, source } = this.table;
    // Up to the delimiter row: the header line, the line break and the prefix of the second line.
    // In a quote this ends with a line break, a > and a space, and exactly that goes between the
    // new lines. The first line gets none, as the source begins behind its prefix.
    const before = source.slice(0, delimiter.from);
    const next = lines.join(before.slice(before.lastIndexOf('\n'))); // in a list or a quote, each line has a prefix
    // Equal texts give no change, which #write still counts as success.
    const change = findTextChange(source, next);
    return this.#write('lines', change ? [change] : [], 'input');
  }

  /** From above and below into the column where the caret was. */
  #enter(event: CustomEvent<BlockEntry>): void {
    event.preventDefault();
    const { isForward, x } = event.detail;
    const { rows, alignments } = this.table;
    const columns = [...this.#header.cells].map((cell) => cell.getBoundingClientRect());
    // With columns from 0 to 80 and from 80 to 200, an x of 120 gives column 1. Without an x, or
    // with one beside the table, it is the first column on the way forward and the last on the way
    // back.
    const column = columns.findIndex(({ left, right }) => x !== undefined && left <= x && x <= right);
    const columnIndex = column >= 0 ? column : isForward ? 0 : alignments.length - 1;
    const atEdge = isForward ? 'start' : 'end';
    this.focusCell(
      { rowIndex: isForward ? 0 : rows.length, columnIndex },
      x === undefined ? atEdge : { x, line: isForward ? 'first' : 'last' },
    );
  }

  /** To the cell that undo has changed. Who writes in one of several stays there. */
  #followHistory(event: CustomEvent<SourceRange>): void {
    const start = this.#findSource();
    if (start === null) return;
    const { from, to } = event.detail;
    // Both ends of the change have to lie in cells; otherwise the event is left unhandled, without
    // preventDefault.
    const [first, last] = [from, to].map((position) => findCellAt(this.table, position - start));
    if (!first || !last) return;
    event.preventDefault();
    const open = this.#open && this.getPlace(this.#open.element);
    // Both ends count as inside, in reading order. For a change from row 1, column 1 to row 2,
    // column 0, an open cell in row 1, column 2 is inside, and one in row 2, column 1 is not.
    const isInside = open && !comesBefore(open, first) && !comesBefore(last, open);
    if (isInside && document.activeElement === this.#open!.element) {
      revealCell(this.#open!.element.parentElement!, this.scrollport, this.block.view.scrollDOM);
      return;
    }
    // The caret goes to the end of the change, counted from the start of the first changed cell.
    this.focusCell(first, to - start - getCellOffset(this.table, first));
  }

  /** As long as it lies in a single cell. */
  #selectFound(event: CustomEvent<SourceRange>): void {
    const start = this.#findSource();
    if (start === null) return;
    const [from, to] = [event.detail.from - start, event.detail.to - start];
    const place = findCellAt(this.table, from);
    // Row 1 is rows[0]. For the header the index is -1, which finds nothing and so falls back to
    // it.
    const row = place && (this.table.rows[place.rowIndex - 1] ?? this.table.header);
    const cell = row && readTableCells(row.source)[place.columnIndex];
    // from and to count from the start of the table, but the cell counts from the start of its
    // row, so row.from is added. A hit that includes a pipe beside the cell goes past these limits
    // and stays unhandled.
    if (!cell || from < row.from + cell.from || to > row.from + cell.to) return;
    event.preventDefault();
    // An escaped pipe is two characters in the source and one in the cell. In tea \| cups the last
    // word starts at 7 in the source, but at 6 in the cell.
    const measureTo = (end: number) =>
      unescapePipes(this.table.source.slice(row.from + cell.from, end)).length;
    this.focusCell(place, { from: measureTo(from), to: measureTo(to) });
  }

  #showBody(kept: Parameters<TableBody['show']>[2] = null): void {
    const { table, overscan } = this.#shown;
    // When only some rows are in the page, their number says nothing about the table. The header
    // counts too, so 119 body rows give 120.
    if (overscan !== null) this.element.ariaRowCount = String(table.rows.length + 1);
    this.#body.show(
      table.rows.map(({ source }) => source),
      overscan,
      kept,
    );
  }

  #createRow(line: string, name: 'td' | 'th'): HTMLTableRowElement {
    const row = document.createElement('tr');
    // Has to be set before the first #updateRow, which reads from it whether a missing cell
    // becomes a td or a th, now and whenever the table gets wider.
    row.dataset['cell'] = name;
    this.#updateRow(row, line);
    return row;
  }

  /**
   * The alignments decide how many cells there are, not the line. With two columns, a line with
   * one cell gets an empty second one, and a third cell in a line is not drawn.
   */
  #updateRow(row: HTMLTableRowElement, line: string): void {
    const cells = readTableCells(line);
    const { alignments } = this.table;
    for (const [column, alignment] of alignments.entries()) {
      const box = row.cells[column] ?? row.appendChild(createCell(row.dataset['cell']!));
      if (box.style.textAlign !== (alignment ?? '')) box.style.textAlign = alignment ?? '';
      this.#showText(box.firstElementChild as HTMLElement, cells[column]?.text ?? '');
    }
    // Columns that have gone. They are copied first, because row.cells is live and shrinks with
    // each removal.
    for (const box of [...row.cells].slice(alignments.length)) {
      endInlineText(box);
      box.remove();
    }
  }

  /**
   * An open cell gets its text through OpenCell, any other is drawn again only if the text
   * differs. #texts is set in both cases, since #close draws from it.
   */
  #showText(cell: HTMLElement, text: string): void {
    if (this.#open?.element === cell) this.#open.show(text);
    else if (this.#texts.get(cell) !== text) showInlineText(this.block.view, cell, text);
    this.#texts.set(cell, text);
    const direction = findTextDirection(text) ?? '';
    if (cell.dir !== direction) cell.dir = direction; // else as the table
  }

  /**
   * The order of the checks matters. A press in the open cell stays with the browser, a link waits
   * for its click, and a read-only document only allows selecting. Then a press beside the text
   * puts the caret at its end, while one on the text opens the cell without preventDefault, so
   * that the browser still handles it.
   */
  #press(event: MouseEvent): void {
    const target = event.target as Element;
    const cell = (target.closest('td, th') ?? this.#findCellBeside(event))?.firstElementChild as
      | HTMLElement
      | null
      | undefined;
    if (event.button !== 0 || !cell) return;
    if (this.#open?.element === cell && cell.contains(target)) return;
    if (target.closest(`${LINK}[data-md-link-interaction='navigate']`)) {
      event.preventDefault(); // the click opens it
      return;
    }
    if (this.block.view.state.readOnly) {
      this.frame.tabIndex = -1; // with the focus, the text around would take back what somebody selects here
      return;
    }
    if (!cell.contains(target)) {
      event.preventDefault(); // below the text of a cell in a high row
      this.focusCell(this.getPlace(cell)!);
      return;
    }
    this.#openCell(cell).awaitPress();
  }

  /** For a press right beside the table. */
  #findCellBeside({ target, clientX, clientY }: MouseEvent): Element | null {
    // Buttons beside the table handle their own presses.
    if ((target as Element).closest('button')) return null;
    const { left, right, top, bottom } = this.element.getBoundingClientRect();
    // Moved just inside the table at the same height: with edges at 100 and 500, a press at 520
    // looks for the cell at 499.
    const x = Math.max(left + 1, Math.min(clientX, right - 1));
    const isBeside = clientY >= top && clientY < bottom; // below it, there may be a scroll bar
    return isBeside ? (document.elementFromPoint(x, clientY)?.closest('td, th') ?? null) : null;
  }

  /**
   * The texts are unchanged, so #showText would skip these cells. The open one is left out, as
   * #close draws it anew anyway.
   */
  #redrawLinks(): void {
    const { view } = this.block;
    for (const cell of this.element.querySelectorAll<HTMLElement>(`.cm-md-table-cell-content:has(${LINK})`)) {
      if (cell !== this.#open?.element) showInlineText(view, cell, this.#texts.get(cell)!);
    }
  }

  #openLink(event: Event): void {
    const target = event.target as Element;
    if (this.#open?.element.contains(target)) return;
    const { view } = this.block;
    // Taken before the link is opened, because the callback may run later. If the document, the
    // selection or the focus is another one by then, the person has gone on to something else, and
    // the caret stays there.
    const { doc, selection } = view.state;
    const cell = target.closest('td, th')?.firstElementChild as HTMLElement | null | undefined;
    const focused = document.activeElement;
    // Who presses the name of a document that isn't there may want to correct it.
    openDrawnLink(event, view, () => {
      const { state } = view;
      const place = cell && !state.readOnly ? this.getPlace(cell) : null;
      const isWaiting =
        state.doc === doc && state.selection.eq(selection) && document.activeElement === focused;
      if (place && isWaiting) this.focusCell(place);
    });
  }

  #openCellMenu(event: MouseEvent): void {
    const cell = (event.target as Element).closest('td, th')?.firstElementChild as
      | HTMLElement
      | null
      | undefined;
    const place = cell && !this.block.view.state.readOnly ? this.getPlace(cell) : null;
    if (!place) return;
    event.preventDefault();
    event.stopPropagation();
    // An open cell keeps its caret and selection; focusCell would put the caret at the end.
    if (this.#open?.element !== cell) this.focusCell(place);
    this.openMenu(place, 'cell', event);
  }

  /**
   * Asking for the open cell again gives the same OpenCell, so its state survives. Any other cell
   * is closed first, which keeps it to one at a time.
   */
  #openCell(element: HTMLElement): OpenCell {
    if (this.#open?.element === element) return this.#open;
    this.#close();
    this.#open = new OpenCell(
      this,
      element,
      (text, userEvent) => this.#writeCell(element, text, userEvent),
      () => {
        if (this.#dismissMenu) return; // the menu gives the focus back
        this.#open?.finish();
        this.#close();
      },
    );
    this.#rememberPlace();
    return this.#open;
  }

  #close(): void {
    const open = this.#open;
    if (!open) return;
    // Cleared before end, so that anything which end sets off and which leads back here returns at
    // once.
    this.#open = null;
    open.end();
    const follower = this.block.view.plugin(tableCaretPlace);
    if (follower) follower.position = null;
    showInlineText(this.block.view, open.element, this.#texts.get(open.element) ?? '');
    // show leaves the columns alone while somebody types in a cell, so they get the table as it is
    // now.
    this.columns.remember(this.table);
  }

  /**
   * False when the row has left the page, or when #write refuses.
   */
  #writeCell(cell: HTMLElement, text: string, userEvent: string): boolean {
    const place = this.getPlace(cell);
    if (!place) return false;
    const row = this.table.rows[place.rowIndex - 1] ?? this.table.header;
    return this.#write('cell', changeTableCell(this.table, row, place.columnIndex, text), userEvent);
  }

  /** @param changes Of the table's source. */
  #write(part: 'cell' | 'lines', changes: readonly TextChange[], userEvent: string): boolean {
    const { view } = this.block;
    const start = this.#findSource();
    if (start === null || view.state.readOnly) return false;
    // Nothing to change is a success, so that operate still moves the focus.
    if (changes.length === 0) return true;
    // A show that runs within the dispatch sees this and treats the change as the table's own. It
    // is cleared even if the dispatch throws, or later changes by others would be taken for it.
    this.#writing = part;
    try {
      // The changes count from the table's source: with a source that starts at 7, one from 22 to
      // 23 becomes 29 to 30. They go out in one transaction, so undo takes them back together.
      view.dispatch({
        changes: changes.map(({ from, to, insert }) => ({ from: start + from, to: start + to, insert })),
        annotations: embeddedEdit.of(true),
        userEvent,
      });
    } finally {
      this.#writing = null;
    }
    return true;
  }

  /** Null when the document holds something else there. */
  #findSource(): number | null {
    // The offsets of the drawn table hold only while its block is as long as its source. A block
    // of 41 characters against a source of 40 gives null, and the callers then leave the document
    // alone.
    const { view, getPosition } = this.block;
    const position = getPosition();
    const block = findDrawnBlock(view.state, position);
    if (!block) return null;
    const start = findTextStart(view.state, block.from);
    return block.to - start === this.table.source.length ? start : null;
  }
}

/**
 * A place does not come before itself; #followHistory relies on that to count both ends of a
 * change as inside.
 */
function comesBefore(one: MarkdownTableFocusTarget, other: MarkdownTableFocusTarget): boolean {
  const rows = one.rowIndex - other.rowIndex;
  return rows < 0 || (rows === 0 && one.columnIndex < other.columnIndex);
}

/**
 * The text lies in a div within the td or th, which the rest of the class finds as
 * firstElementChild, so nothing may be put in front of it.
 */
function createCell(name: string): HTMLElement {
  const box = document.createElement(name);
  const cell = box.appendChild(createElement('div', 'cm-md-table-cell-content'));
  cell.spellcheck = false;
  return box;
}
