/*
 * Gives an editable element the interface of a text field, with offsets that run over its text
 * nodes in order. `#texts` is the base of it all: value, measuring and placing walk the same nodes
 * and skip those inside drawn source, so an offset means the same in each. Changes to the text
 * replace the nodes, so the selection is read as offsets before and set again after.
 */
import type { EditableField } from '../../blocks/block-field.ts';
import { DRAWN_SOURCE } from '../../blocks/inline-text.ts';

/**
 * Lets people edit the text of an element like that of a field. Hidden parts of the text count; what is drawn beside them
 * doesn't.
 */
export class CellField implements EditableField {
  readonly element: HTMLElement;
  readonly #draw: (text: string) => Node;

  constructor(element: HTMLElement, draw: (text: string) => Node) {
    this.element = element;
    this.#draw = draw;
  }

  addEventListener(...listener: Parameters<HTMLElement['addEventListener']>): void {
    this.element.addEventListener(...listener);
  }

  get value(): string {
    let text = '';
    for (const node of this.#texts()) text += node.data;
    return text;
  }

  get readOnly(): boolean {
    return !this.element.isContentEditable;
  }

  set readOnly(isReadOnly: boolean) {
    // `plaintext-only` keeps the browser from putting markup of its own into the text.
    this.element.contentEditable = isReadOnly ? 'false' : 'plaintext-only';
  }

  get tabIndex(): number {
    return this.element.tabIndex;
  }

  set tabIndex(index: number) {
    this.element.tabIndex = index;
  }

  get selectionStart(): number {
    // Someone may select backwards, so the anchor can lie behind the head.
    return Math.min(...this.#readSelection());
  }

  get selectionEnd(): number {
    return Math.max(...this.#readSelection());
  }

  setSelectionRange(from: number, to: number): void {
    if (document.activeElement !== this.element) return; // it would take the focus from a menu
    const [anchor, head] = [this.#findPlace(from), this.#findPlace(to)];
    getSelection()?.setBaseAndExtent(...anchor, ...head);
  }

  setRangeText(text: string, from: number, to: number, mode: 'end' | 'preserve'): void {
    const { value } = this;
    // Must come before `#show`: afterwards the nodes that held the selection are gone.
    const [anchor, head] = this.#readSelection();
    // With `abcdef` and 2 to 4 replaced by `X`, place 1 stays, 5 becomes 4, and 3, inside the
    // replaced part, goes to 3, the end of the new text.
    const move = (place: number) =>
      place <= from ? place : place >= to ? place + text.length - (to - from) : from + text.length;
    this.#show(value.slice(0, from) + text + value.slice(to));
    if (mode === 'end') this.setSelectionRange(from + text.length, from + text.length);
    else this.setSelectionRange(move(anchor), move(head));
  }

  /** Draws the text anew, as it looks now. */
  redraw(): void {
    const [anchor, head] = this.#readSelection();
    const drawing = document.createElement('div');
    drawing.append(this.#draw(this.value));
    this.element.normalize();
    // If the markup is the same, the nodes stay, and the browser's selection in them.
    if (drawing.innerHTML === this.element.innerHTML) return;
    this.element.replaceChildren(...drawing.childNodes);
    this.setSelectionRange(anchor, head);
  }

  #show(text: string): void {
    this.element.replaceChildren(this.#draw(text));
  }

  /** Anchor and head. */
  #readSelection(): readonly [number, number] {
    const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection()!;
    return [this.#measureTo(anchorNode, anchorOffset), this.#measureTo(focusNode, focusOffset)];
  }

  #measureTo(node: Node | null, offset: number): number {
    // A selection elsewhere counts as the beginning of the cell.
    if (!node || !this.element.contains(node)) return 0;
    const before = document.createRange();
    before.setStart(this.element, 0);
    before.setEnd(node, offset);
    let length = 0;
    for (const text of this.#texts()) {
      if (text === node) return length + offset;
      // Reached when the point lies between nodes or in drawn source: the texts before it count in
      // full, and the first one behind it ends the count.
      if (!before.intersectsNode(text) || before.comparePoint(text, 0) > 0) return length;
      length += text.length;
    }
    return length;
  }

  #findPlace(offset: number): [Node, number] {
    let rest = offset;
    let last: Text | null = null;
    for (const text of this.#texts()) {
      // On the border of two texts the earlier wins: with `ab` and `cd`, 2 is the end of `ab` and
      // 3 is place 1 in `cd`. An offset past the end gives the end of the last text.
      if (rest <= text.length) return [text, rest];
      rest -= text.length;
      last = text;
    }
    return last ? [last, last.length] : [this.element, 0];
  }

  *#texts(): Generator<Text> {
    const nodes = document.createTreeWalker(this.element, NodeFilter.SHOW_TEXT);
    for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
      if (!node.parentElement!.closest(`.${DRAWN_SOURCE}`)) yield node as Text;
    }
  }
}
