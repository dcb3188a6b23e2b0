/*
 * Moves the caret between cells, or out of the table, when a key would lead beyond the text of the
 * current one. `press` tries the keys in order, from Tab and Enter to the arrows, and answers
 * whether it has handled the key; the listener then stops the browser. Row 0 is the heading, so
 * `rows.length` is the index of the last row, not one past it.
 */
import { leaveBlock, selectBeyondBlock, selectDocument } from '../../blocks/block-edges.ts';
import { getSelectingDirection } from '../../blocks/block-field.ts';
import type { CellField } from './cell-field.ts';
import type { CaretGoal } from './open-cell.ts';
import type { TableView } from './table-view.ts';

/** What the keys do that lead from one cell to another, or out of the table. */
export function listenToCellKeys(
  table: TableView,
  text: CellField,
  insert: (text: string) => void,
  signal: AbortSignal,
): void {
  const { view, getPosition } = table.block;

  /** False where the browser moves the caret. */
  function press(event: KeyboardEvent): boolean {
    const { key, shiftKey, altKey, ctrlKey, metaKey } = event;
    const place = table.getPlace(text.element);
    if (!place) return false;
    const { rowIndex, columnIndex } = place;
    const { rows, alignments } = table.table;
    const lastColumn = alignments.length - 1;
    const isMod = ctrlKey || metaKey;
    const leave = (side: 'before' | 'after') => leaveBlock(view, getPosition(), side);
    const goTo = (row: number, column: number, goal?: CaretGoal) =>
      table.focusCell({ rowIndex: row, columnIndex: column }, goal);
    // From the first column to the last one of the row above; from the first cell of all, out in
    // front of the table.
    const goBack = () => {
      if (columnIndex > 0) goTo(rowIndex, columnIndex - 1);
      else if (rowIndex > 0) goTo(rowIndex - 1, lastColumn);
      else leave('before');
    };
    // The caller says what happens behind the last cell: Tab adds a row there, an arrow leaves the
    // table.
    const goOn = (goal: CaretGoal, leaveTable: () => void) => {
      if (columnIndex < lastColumn) goTo(rowIndex, columnIndex + 1, goal);
      else if (rowIndex < rows.length) goTo(rowIndex + 1, 0, goal);
      else leaveTable();
    };

    if (key === 'Tab' && !isMod && !altKey) {
      if (shiftKey) goBack();
      else goOn('end', () => table.operate({ type: 'insert-row-below', ...place }));
      return true;
    }
    if (key === 'Enter') {
      // Tested before the plain Enter, so a new row comes below from any row and not just the
      // last.
      if (isMod) table.operate({ type: 'insert-row-below', ...place });
      else if (shiftKey) insert('<br>');
      else if (rowIndex < rows.length) goTo(rowIndex + 1, columnIndex);
      else leave('after');
      return true;
    }
    if (isMod && key.toLowerCase() === 'a' && !shiftKey && !altKey) {
      const { length } = text.value;
      // By itself the browser would select the whole document. That is what the second press means, but not in an empty
      // cell: whoever wants to replace its text would replace everything.
      if (text.selectionEnd - text.selectionStart < length) text.setSelectionRange(0, length);
      else if (length > 0) selectDocument(view);
      return true;
    }
    if (isMod && (key === 'Home' || key === 'End')) {
      const end = key === 'Home' ? 0 : text.value.length;
      const other = key === 'Home' ? text.selectionEnd : text.selectionStart;
      // With Shift the far end of the selection stays: in a text of 10 with 3 to 5 selected, End
      // selects 3 to 10 and Home selects 5 back to 0.
      text.setSelectionRange(shiftKey ? other : end, end);
      return true;
    }
    // Has to come before the next check, which leaves all keys with Shift to the browser.
    const selecting = getSelectingDirection(event, text);
    if (selecting) {
      selectBeyondBlock(view, getPosition(), selecting);
      return true;
    }
    // Left and right may lead out of the cell even with Alt, Ctrl or Meta; other keys held with
    // these go to the browser, and so does any key while text is selected.
    const isWordStep = key === 'ArrowLeft' || key === 'ArrowRight';
    if (shiftKey || ((altKey || isMod) && !isWordStep) || text.selectionStart !== text.selectionEnd)
      return false;
    const caret = text.selectionStart;
    switch (key) {
      case 'ArrowLeft':
      case 'ArrowRight': {
        // In text from right to left the left arrow goes forward: both comparisons are false, and
        // so they are equal.
        const isForward = (key === 'ArrowRight') === (getComputedStyle(text.element).direction === 'ltr');
        // Inside the text the browser moves the caret; the cell changes at its very edge.
        if (caret !== (isForward ? text.value.length : 0)) return false;
        if (isForward) goOn('start', () => leave('after'));
        else goBack();
        return true;
      }
      case 'ArrowUp':
        if (!isCaretInLine(text.element, 'first')) return false;
        // The horizontal place goes along, so the caret can land under or over where it was, in
        // the nearest line of the next cell.
        if (rowIndex > 0) goTo(rowIndex - 1, columnIndex, { x: getCaretX(text), line: 'last' });
        else leave('before');
        return true;
      case 'ArrowDown':
        if (!isCaretInLine(text.element, 'last')) return false;
        if (rowIndex < rows.length) goTo(rowIndex + 1, columnIndex, { x: getCaretX(text), line: 'first' });
        else leave('after');
        return true;
      default:
        return false;
    }
  }

  text.element.addEventListener(
    'keydown',
    (event) => {
      // While a character is being composed, Enter and the arrows belong to the input method.
      if (event.isComposing) return;
      const isDone = press(event);
      if (isDone) event.preventDefault();
      // Arrows that the browser follows stay within the text.
      if (isDone || event.key.startsWith('Arrow')) event.stopImmediatePropagation();
    },
    { signal },
  );
}

function getCaretBox(): DOMRect | undefined {
  const selection = getSelection()!;
  return selection.rangeCount > 0 ? selection.getRangeAt(0).getClientRects()[0] : undefined;
}

function getCaretX({ element }: CellField): number {
  // Without a box for the caret, the left edge of the cell stands in for it.
  return getCaretBox()?.left ?? element.getBoundingClientRect().left;
}

/** Of a text that wraps. */
function isCaretInLine(cell: HTMLElement, line: 'first' | 'last'): boolean {
  const caret = getCaretBox();
  if (!caret) return true; // an empty cell
  const all = document.createRange();
  all.selectNodeContents(cell);
  const { top, bottom } = all.getBoundingClientRect();
  // Half a line of tolerance, since the boxes needn't match exactly. With text from 100 to 160 and
  // a caret 20 high, a top of 100 is below 110 and so in the first line, 120 isn't; a bottom of
  // 160 is past 150 and so in the last.
  return line === 'first' ? caret.top < top + caret.height / 2 : caret.bottom > bottom - caret.height / 2;
}
