import { EditorState } from '@codemirror/state';
import { isFocusLent } from '../../../../kit/overlays/overlay-order.ts';
import { TEXT_GAP } from '../../../text/pressed-space.ts';
import { connectBlockField, type BlockField } from '../../blocks/block-field.ts';
import { drawInlineText } from '../../blocks/inline-text.ts';
import type { SourceRange } from '../../contract/elements.ts';
import { CellField } from './cell-field.ts';
import { listenToFormatKeys } from './cell-formats.ts';
import { listenToCellKeys } from './cell-keys.ts';
import { readPastedTable } from './paste-table.ts';
import { readWrittenCell } from './table-text.ts';
import type { TableView } from './table-view.ts';

/** Where the caret goes in the text of a cell, or what is selected there; from above and below it stays in its column. */
export type CaretGoal =
  | 'start'
  | 'end'
  | number
  | SourceRange
  | { readonly x: number; readonly line: 'first' | 'last' };

/** From the edge of a cell to the middle of its first or last line. */
const LINE_MIDDLE = 17;

/** The cell in which somebody writes: it shows its text as it is written. */
export class OpenCell {
  readonly element: HTMLElement;
  readonly #text: CellField;
  readonly #field: BlockField;
  readonly #end = new AbortController();

  /** @param write Puts the text into the document. */
  constructor(
    table: TableView,
    element: HTMLElement,
    write: (text: string, userEvent: string) => boolean,
    onBlur: () => void,
  ) {
    const { view } = table.block;
    const { signal } = this.#end;
    this.element = element;
    this.#text = new CellField(element, (text) => drawInlineText(view, text, true));
    listenToCellKeys(table, this.#text, (text) => this.#insert(text), signal);
    this.#field = connectBlockField(this.#text, { ...table.block, signal }, write);
    listenToFormatKeys(view, this.#text, this.#field, signal);
    element.addEventListener('input', (event) => event.isComposing || this.#text.redraw(), {
      signal,
    });
    element.addEventListener('compositionend', () => this.#text.redraw(), { signal });
    element.addEventListener('mousedown', (event) => this.#selectPressedWord(event), { signal });
    element.addEventListener('copy', (event) => this.#copy(event), { signal });
    element.addEventListener('cut', (event) => this.#copy(event) && this.#insert(''), { signal });
    element.addEventListener('paste', (event) => this.#paste(event, table), { signal });
    element.addEventListener(
      'blur',
      (event) => {
        if (isFocusLent(event)) return;
        if (document.activeElement !== element) onBlur(); // else only the window has lost the focus
      },
      { signal },
    );
  }

  get caret(): number {
    return this.#text.selectionStart;
  }

  /** Nothing that has been typed may go with the field. */
  finish(): void {
    this.#field.finish();
  }

  /** What the document holds now. */
  show(text: string): void {
    if (readWrittenCell(this.#text.value) !== text) this.#field.show(text); // a space at the end is still being typed
  }

  focus(goal: CaretGoal): void {
    this.element.focus({ preventScroll: true });
    this.#text.redraw();
    const { length } = this.#text.value;
    const caret = typeof goal === 'number' ? Math.min(goal, length) : goal === 'start' ? 0 : length;
    this.#text.setSelectionRange(caret, caret);
    if (typeof goal !== 'object') return;
    if ('from' in goal) return this.#text.setSelectionRange(goal.from, goal.to);
    const { top, bottom } = this.element.getBoundingClientRect();
    const y = goal.line === 'first' ? top + LINE_MIDDLE : bottom - LINE_MIDDLE;
    const place = document.caretPositionFromPoint(goal.x, y);
    if (place && this.element.contains(place.offsetNode))
      getSelection()?.collapse(place.offsetNode, place.offset);
  }

  /** The browser is about to put the caret where somebody presses; until then, nothing may move. */
  awaitPress(): void {
    const { signal } = this.#end;
    document.addEventListener('mouseup', () => this.#text.redraw(), { once: true, signal });
  }

  /** The marks that show since the first press have moved it. In the empty space beside the text no word is meant. */
  #selectPressedWord(event: MouseEvent): void {
    if (event.button !== 0 || event.detail !== 2 || event.shiftKey) return;
    if (!isOnText(this.element, event)) return event.preventDefault();
    const { value, selectionStart: pressed } = this.#text;
    const state = EditorState.create({ doc: value });
    const behindMarks = pressed + /^[*_~`]*/.exec(value.slice(pressed))![0].length;
    const beforeMarks = value.slice(0, pressed).replace(/[*_~`]*$/, '').length;
    const word = state.wordAt(pressed) ?? state.wordAt(behindMarks) ?? state.wordAt(beforeMarks);
    if (!word) return;
    event.preventDefault();
    this.#text.setSelectionRange(word.from, word.to);
  }

  end(): void {
    this.#end.abort();
    this.element.removeAttribute('contenteditable');
    this.element.removeAttribute('tabindex');
  }

  #insert(text: string): void {
    this.#field.replace(this.#text.selectionStart, this.#text.selectionEnd, text);
    this.#text.redraw();
  }

  /** As it is written. By itself the browser would add how that looks, and whoever pastes it get bold stars. */
  #copy(event: ClipboardEvent): boolean {
    const { value, selectionStart, selectionEnd } = this.#text;
    if (selectionStart === selectionEnd) return false;
    event.preventDefault();
    event.clipboardData?.setData('text/plain', value.slice(selectionStart, selectionEnd));
    return true;
  }

  /** Here go letters; the cells of another table go into those from here on. */
  #paste(event: ClipboardEvent, table: TableView): void {
    event.preventDefault();
    const texts = readPastedTable(event.clipboardData);
    if (texts) return table.fill(this.element, texts);
    const text = event.clipboardData?.getData('text/plain') ?? '';
    if (text !== '') this.#insert(text.trim().replace(/\s*[\r\n]\s*/g, ' '));
  }
}

function isOnText(element: HTMLElement, { clientX, clientY }: MouseEvent): boolean {
  const text = document.createRange();
  text.selectNodeContents(element);
  return [...text.getClientRects()].some(
    ({ left, right, top, bottom }) =>
      clientX >= left - TEXT_GAP &&
      clientX <= right + TEXT_GAP &&
      clientY >= top - TEXT_GAP &&
      clientY <= bottom + TEXT_GAP,
  );
}
