import { selectAll } from '@codemirror/commands';
import {
  EditorSelection,
  Prec,
  StateEffect,
  StateField,
  type EditorState,
  type Extension,
  type Line,
  type TransactionSpec,
} from '@codemirror/state';
import { Direction, EditorView, keymap, type Command, type KeyBinding } from '@codemirror/view';
import type { SourceRange } from '../contract/elements.ts';
import { markdownRevealedSourceEffect } from '../contract/revealed-source.ts';
import { markdownProjectionField } from '../live-preview/projection.ts';
import { noteLineBreaks } from './added-lines.ts';
import { beforeWriting, withNextLetter } from './before-writing.ts';
import { getMarkdownReveal } from '../live-preview/reveal-state.ts';

/*
 * A block that is drawn leaves the caret only its two edges. There one must still be able to write, and no key may join
 * the lines beside a block with its source.
 */

interface BlockEdge extends SourceRange {
  readonly side: 'before' | 'after';
}

/** The drawn block at whose edge the caret stands. */
function findBlockEdge(state: EditorState): BlockEdge | null {
  const { main, ranges } = state.selection;
  if (!main.empty || ranges.length > 1) return null;
  const block = findDrawnBlock(state, main.head);
  if (!block) return null;
  return { ...block, side: main.head === block.to ? 'after' : 'before' };
}

/** The block whose drawing covers the position, or ends there. A widget that has left the text has no position. */
export function findDrawnBlock(state: EditorState, position: number | null): SourceRange | null {
  return position === null ? null : (getDrawnBlocks(state, position, position)[0] ?? null);
}

/** Those that touch the range, as whole lines. */
export function getDrawnBlocks(state: EditorState, from: number, to: number): readonly SourceRange[] {
  const drawn: SourceRange[] = [];
  state.field(markdownProjectionField, false)?.blocks.between(from, to, (start, end, { spec }) => {
    if (spec.block) drawn.push({ from: start, to: end });
  });
  return drawn;
}

/** Behind what stands before a line in a list or a quote. */
export function findTextStart({ doc }: EditorState, lineFrom: number): number {
  return lineFrom + /^[\s>]*/.exec(doc.lineAt(lineFrom).text)![0].length;
}

/** So many letters behind the beginning of a block's source, where somebody begins to edit it. */
export function findEditPlace(state: EditorState, blockFrom: number, offset: number): number {
  const place = findTextStart(state, blockFrom) + offset;
  return place === state.doc.lineAt(place).from ? findTextStart(state, place) : place;
}

/**
 * Gives what is about to be written a line of its own. What it takes the place of goes first: the browser would put letters
 * elsewhere that replace a block.
 *
 * @returns Whether there was none.
 */
function makeRoom(view: EditorView): boolean {
  const { state } = view;
  const { main, ranges } = state.selection;
  const blocks = state.readOnly || ranges.length > 1 ? [] : getDrawnBlocks(state, main.from, main.to);
  if (blocks.length === 0) return false;
  const above = blocks.some((block) => block.to === main.from) ? '\n' : '';
  const below = blocks.find((block) => block.from <= main.to && main.to < block.to);
  const to = below?.from ?? main.to; // the caret may stand behind its indentation
  const from = Math.min(main.from, to);
  const insert = above + (below ? '\n' : '');
  view.dispatch({
    changes: { from, to, insert },
    effects: main.empty ? noteLineBreaks(from, insert.length) : [],
    selection: { anchor: from + above.length },
    annotations: withNextLetter(),
    userEvent: main.empty ? 'input' : 'delete.selection',
  });
  return true;
}

const selectedFrom = StateEffect.define<number>();

/** Where the caret stood when Backspace or Delete selected the block beside it, for as long as that stays selected. */
const placeBeforeSelecting = StateField.define<number | null>({
  create: () => null,
  update(place, { effects, docChanged, selection }) {
    const effect = effects.find((each) => each.is(selectedFrom));
    if (effect) return effect.value;
    return docChanged || selection ? null : place;
  },
});

/** Whoever has pressed Backspace once too often writes on where they were, and not in place of a whole table. */
function returnToText(view: EditorView): boolean {
  const place = view.state.field(placeBeforeSelecting);
  if (place === null) return false;
  view.dispatch({ selection: { anchor: place }, scrollIntoView: true });
  return true;
}

/** A key that is held to erase a line stops at the block: only another press takes that away. */
function stopAtBlock({ key, repeat }: KeyboardEvent, view: EditorView): boolean {
  return repeat && /^(Backspace|Delete)$/.test(key) && view.state.field(placeBeforeSelecting) !== null;
}

/** To the line beside the block; where there is none, it makes one. */
export function leaveBlock(view: EditorView, position: number | null, side: 'before' | 'after'): void {
  view.focus(); // a field writes its last letters when it loses that
  const { state } = view;
  const block = findDrawnBlock(state, position);
  if (!block) return;
  const isAtEnd = side === 'before' ? block.from === 0 : block.to === state.doc.length;
  if (isAtEnd && !state.readOnly) {
    view.dispatch({
      changes: { from: side === 'before' ? 0 : block.to, insert: '\n' },
      effects: noteLineBreaks(side === 'before' ? 0 : block.to, 1),
      selection: { anchor: side === 'before' ? 0 : block.to + 1 },
      scrollIntoView: true,
      userEvent: 'input',
    });
    return;
  }
  const target = side === 'before' ? block.from - 1 : block.to + 1;
  view.dispatch({
    selection: EditorSelection.cursor(Math.max(0, Math.min(target, state.doc.length))),
    scrollIntoView: true,
  });
}

/** Goes on outside with a selection that has come to an end of the block's text; it takes the whole block then. */
export function selectBeyondBlock(view: EditorView, position: number | null, side: 'before' | 'after'): void {
  view.focus();
  const { state } = view;
  const block = findDrawnBlock(state, position);
  if (!block) return;
  const [anchor, head] = side === 'before' ? [block.to, block.from - 1] : [block.from, block.to + 1];
  view.dispatch({
    selection: { anchor, head: Math.max(0, Math.min(head, state.doc.length)) },
    scrollIntoView: true,
  });
}

/** The text of the block is selected already. */
export function selectDocument(view: EditorView): void {
  view.focus();
  selectAll(view);
}

/** Makes the line that is missing below a block that ends the text, while that still stands there as source. */
function leaveLastSource(view: EditorView): boolean {
  const { doc, readOnly } = view.state;
  if (readOnly || getMarkdownReveal(view.state).block?.to !== doc.length) return false;
  // Not as input: with that a table would go on.
  view.dispatch({
    changes: { from: doc.length, insert: '\n' },
    selection: { anchor: doc.length + 1 },
    scrollIntoView: true,
  });
  return true;
}

const leaveLastSourceLine: Command = (view) => {
  const { doc, selection } = view.state;
  const { main } = selection;
  const isLastLine = main.empty && doc.lineAt(main.head).to === doc.length;
  return isLastLine && view.moveVertically(main, true).head === doc.length && leaveLastSource(view);
};

/** A press below the text goes there to write, and not into the last mark of a block. */
function leaveByPress({ button, detail, shiftKey, clientY }: MouseEvent, view: EditorView): boolean {
  if (button !== 0 || detail !== 1 || shiftKey) return false;
  const end = view.coordsAtPos(view.state.doc.length);
  if (!end || clientY <= end.bottom || !leaveLastSource(view)) return false;
  view.focus();
  return true;
}

/** Takes the block away and leaves the caret in its place. */
export function deleteBlock(view: EditorView, position: number | null): void {
  const block = findDrawnBlock(view.state, position);
  if (!block || view.state.readOnly) return;
  view.focus();
  view.dispatch({
    changes: { from: block.from, to: block.to },
    selection: { anchor: block.from },
    userEvent: 'delete',
  });
}

/** The first press selects the block, the second one deletes it; what is written after the first stays beside it. */
function selectBeforeDeleting(side: 'before' | 'after'): Command {
  return (view) => {
    const { state } = view;
    const { main } = state.selection;
    if (!main.empty) return false;
    const line = state.doc.lineAt(main.head);
    const edge = findBlockEdge(state);
    const isBesideLine = main.head === (side === 'after' ? line.from : line.to);
    const beside = edge === null && isBesideLine ? findBlockBeside(state, line, side) : null;
    const block = edge?.side === side ? edge : beside;
    if (!block) return false;
    // An empty line beside a block goes away by itself.
    const joined = beside && line.text === '' ? joinLines(state, line, side) : null;
    const caret = { anchor: side === 'after' ? block.to : block.from - 1 }; // a line break before it has gone
    if (joined) view.dispatch(joined, { selection: caret, sequential: true });
    else {
      const selection = EditorSelection.range(block.from, block.to);
      view.dispatch({ selection, effects: selectedFrom.of(main.head), scrollIntoView: true });
    }
    return true;
  };
}

/** Right above or below the line, or beyond an empty one that has to stay. */
function findBlockBeside(state: EditorState, line: Line, side: 'before' | 'after'): SourceRange | null {
  const { doc } = state;
  const findAt = (steps: number) => {
    const number = line.number + (side === 'after' ? -steps : steps);
    const isLine = number >= 1 && number <= doc.lines;
    // The block may be indented: the end of its first line is surely inside.
    return isLine ? { text: doc.line(number).text, block: findDrawnBlock(state, doc.line(number).to) } : null;
  };
  const next = findAt(1);
  if (next?.block || next?.text !== '' || line.text === '') return next?.block ?? null;
  const beyond = findAt(2)?.block ?? null;
  return beyond && joinLines(state, line, side) ? null : beyond;
}

/** Null where a line would get into a block, or that into the line. */
function joinLines(state: EditorState, line: Line, side: 'before' | 'after'): TransactionSpec | null {
  const from = side === 'after' ? line.from - 1 : line.to;
  const edit: TransactionSpec = { changes: { from, to: from + 1 }, userEvent: 'delete' };
  return state.update(edit).newDoc.eq(state.doc) ? null : edit;
}

/** Alone, and with what makes them delete a word or a line. */
function deletingKeys(key: 'Backspace' | 'Delete', run: Command): readonly KeyBinding[] {
  return [
    { key, run, shift: run },
    { key: `Mod-${key}`, run },
    { mac: `Alt-${key}`, run },
  ];
}

const isAtBlock: Command = ({ state }) => findBlockEdge(state) !== null;

/** What a block gets when a key leads into it. One that takes the caret to a place of its own prevents it. */
export interface BlockEntry {
  readonly isForward: boolean;
  /** Of a caret that comes from above or below. */
  readonly x: number | undefined;
}

export const BLOCK_ENTRY_EVENT = 'marrovek:block-entry';

/** Puts the caret into the field of the next block, where it would otherwise jump over it. */
function enterBlock(key: 'ArrowUp' | 'ArrowDown' | 'ArrowLeft' | 'ArrowRight'): Command {
  const isVertical = key === 'ArrowDown' || key === 'ArrowUp';
  return (view) => {
    const { main } = view.state.selection;
    if (!main.empty) return false;
    const isLeftToRight = isVertical || view.textDirectionAt(main.head) === Direction.LTR;
    const forward = (key === 'ArrowDown' || key === 'ArrowRight') === isLeftToRight;
    const { head } = isVertical ? view.moveVertically(main, forward) : view.moveByChar(main, forward);
    const block = head === main.head ? null : findBlockBetween(view.state, main.head, head);
    const element = block && findBlockElement(view, block);
    if (!element) return false;
    const x = isVertical ? view.coordsAtPos(main.head)?.left : undefined;
    const detail: BlockEntry = { isForward: forward, x };
    if (!element.dispatchEvent(new CustomEvent(BLOCK_ENTRY_EVENT, { detail, cancelable: true }))) return true;
    const fields = element.querySelectorAll<HTMLTextAreaElement>('[data-md-block-field]');
    const field = [...fields].at(forward ? 0 : -1);
    if (!field) return isVertical && focusDrawing(view, block, element);
    field.focus();
    const caret = findFieldPosition(field, forward, x);
    field.setSelectionRange(caret, caret);
    return true;
  };
}

/** A formula or a piece of HTML: Enter opens it, and the next arrow goes on. */
function focusDrawing(view: EditorView, { to }: SourceRange, element: HTMLElement): boolean {
  const drawing =
    element.tabIndex === 0 ? element : element.querySelector<HTMLElement>(':scope > [tabindex="0"]');
  if (!drawing || view.state.selection.main.head === to) return false;
  view.dispatch({ selection: { anchor: to }, scrollIntoView: true }); // what is written comes there
  drawing.focus({ preventScroll: true });
  return true;
}

/** The drawn block that a caret meets first on its way. */
function findBlockBetween(state: EditorState, from: number, to: number): SourceRange | null {
  const isForward = to > from;
  const blocks = getDrawnBlocks(state, Math.min(from, to), Math.max(from, to)).filter((block) =>
    isForward ? block.from >= from : block.to <= from,
  );
  return blocks.at(isForward ? 0 : -1) ?? null;
}

/** Undefined for one that is out of view. */
export function findBlockElement(view: EditorView, { from }: SourceRange): HTMLElement | undefined {
  return [...view.contentDOM.querySelectorAll<HTMLElement>('.cm-md-block')].find(
    (each) => view.posAtDOM(each) === from,
  );
}

/** In its first or last line, below or above where the caret was. */
function findFieldPosition(field: HTMLTextAreaElement, isFirstLine: boolean, x?: number): number {
  const end = isFirstLine ? 0 : field.value.length;
  if (x === undefined) return end;
  const { left, right, top, bottom } = field.getBoundingClientRect();
  const y = isFirstLine ? top + 1 : bottom - 1;
  const inside = Math.max(left + 1, Math.min(x, right - 1)); // text around may begin further out
  const place = field.ownerDocument.caretPositionFromPoint(inside, y);
  return place?.offsetNode === field ? place.offset : end;
}

/** Marks at the beginning of a formula or a picture, behind which somebody begins to edit. */
const OPENING_MARKS = /^(?:!?\[+|\$+\s*)?/;

/** What a click and Enter do with a drawing, for those who have selected it with the keyboard. */
const openSelected: Command = (view) => {
  const { state } = view;
  const { from, to } = state.selection.main;
  const { atomicRanges } = state.field(markdownProjectionField, false) ?? {};
  let presentation: 'block' | 'inline' | null = null;
  atomicRanges?.between(from, to, (start, end, { spec }) => {
    if (start === from && end === to && spec.widget && !spec.syntax) {
      presentation = spec.block ? 'block' : 'inline';
    }
  });
  if (from === to || state.readOnly || !presentation) return false;
  const element = presentation === 'block' ? findBlockElement(view, { from, to }) : undefined;
  const field = element?.querySelector<HTMLElement>('[data-md-block-field]');
  if (field) {
    field.focus();
    return true;
  }
  const detail: BlockEntry = { isForward: true, x: undefined };
  const entry = new CustomEvent(BLOCK_ENTRY_EVENT, { detail, cancelable: true });
  if (element?.dispatchEvent(entry) === false) return true;
  const isBlock = presentation === 'block';
  const [marks] = OPENING_MARKS.exec(state.sliceDoc(isBlock ? findTextStart(state, from) : from, to))!;
  view.dispatch({
    effects: markdownRevealedSourceEffect.of({ from, to, presentation }),
    selection: { anchor: isBlock ? findEditPlace(state, from, marks.length) : from + marks.length },
    scrollIntoView: true,
  });
  return true;
};

export const markdownBlockEdges: Extension = [
  placeBeforeSelecting,
  Prec.highest([
    beforeWriting(returnToText),
    beforeWriting(makeRoom),
    EditorView.domEventHandlers({ mousedown: leaveByPress, keydown: stopAtBlock }),
  ]),
  Prec.highest(keymap.of([{ key: 'Enter', run: openSelected }])),
  Prec.high(
    keymap.of([
      ...deletingKeys('Backspace', selectBeforeDeleting('after')),
      ...deletingKeys('Delete', selectBeforeDeleting('before')),
      // A copy of its first or last line would begin a block of its own.
      { key: 'Shift-Alt-ArrowUp', run: isAtBlock },
      { key: 'Shift-Alt-ArrowDown', run: isAtBlock },
      { key: 'ArrowDown', run: leaveLastSourceLine },
      ...(['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight'] as const).map((key) => ({
        key,
        run: enterBlock(key),
      })),
    ]),
  ),
];
