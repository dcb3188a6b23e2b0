import { redo, undo } from '@codemirror/commands';
import { forceParsing } from '@codemirror/language';
import type { Extension, StateCommand } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { joinTexts, mergeTexts } from '#shared/files/merge-texts.ts';
import { findTextChange, findTextChanges } from '#shared/files/text-changes.ts';
import { finishInputFacet } from '../../../documents/models/unfinished-input.ts';
import { changeFieldText } from '../../../kit/controls/field-text.ts';
import { embeddedEdit } from '../contract/embedded-edit.ts';
import { findDrawnBlock, leaveBlock, selectBeyondBlock, selectDocument } from './block-edges.ts';
import type { MountedBlock } from './block-widget.ts';

/** A field of the page, or whatever is edited like one. */
export interface EditableField {
  readonly value: string;
  readOnly: boolean;
  tabIndex: number;
  readonly selectionStart: number | null;
  readonly selectionEnd: number | null;
  setSelectionRange(from: number, to: number): void;
  setRangeText(text: string, from: number, to: number, mode: 'end' | 'preserve'): void;
  addEventListener(...listener: Parameters<HTMLElement['addEventListener']>): void;
}

export interface BlockField {
  /** What the document holds now. */
  show(text: string): void;
  /** Writes what the document has not taken yet, since the parser lags behind. */
  finish(): void;
  /** Writes like somebody who types, and leaves the caret behind it. */
  replace(from: number, to: number, text: string): void;
}

const RETRY_MS = 50;

/** What finishes those whose latest letters are not in the document. */
const unwritten = new WeakMap<EditorView, Set<() => void>>();

export const markdownUnwrittenFields: Extension = finishInputFacet.of((view) => {
  for (const finish of unwritten.get(view) ?? []) finish();
});

/**
 * Connects a field in a block with the part of the document that it edits. Each letter is in the document at once, so
 * that saving, undo and other writers meet it like all text.
 *
 * @param write Puts the text into the document, or returns false when it can't. The event is for the history.
 */
export function connectBlockField(
  field: EditableField,
  { view, element, signal, getPosition }: MountedBlock,
  write: (text: string, userEvent: string) => boolean,
): BlockField {
  /** What the field held when the document last got it. */
  let given = field.value;
  /** What the document holds; more than the field shows while an input method keeps it to itself. */
  let latest = given;
  let isComposing = false;
  /** However long somebody composes, undo takes all of it as one step. */
  let composed = '';
  field.readOnly = view.state.readOnly;
  const waiting = unwritten.get(view) ?? new Set();
  unwritten.set(view, waiting);
  signal.addEventListener('abort', () => waiting.delete(finish));

  function commit(userEvent: string): void {
    const { value } = field;
    const text =
      latest === given ? value : (mergeTexts(given, value, latest) ?? joinTexts(given, value, latest));
    const before = { given, latest };
    given = value;
    latest = text; // the document gives it back at once
    const isWritten = text === before.latest || write(text, userEvent);
    if (!isWritten) ({ given, latest } = before);
    if (isWritten || view.state.readOnly) {
      waiting.delete(finish);
      showText();
      return;
    }
    waiting.add(finish);
    setTimeout(commitRest, RETRY_MS, userEvent); // the parser has not come so far yet
  }

  /** What the document has not taken so far. */
  function commitRest(userEvent: string): void {
    if (!signal.aborted && field.value !== given) commit(userEvent);
  }

  function finish(): void {
    const position = getPosition();
    const block = findDrawnBlock(view.state, position);
    if (field.value === given || !block) return;
    forceParsing(view, block.to, Infinity); // no further
    commitRest('input');
  }

  function showText(): void {
    if (isComposing) return;
    given = latest;
    changeFieldText(field, findTextChanges(field.value, latest));
  }

  /** The history is the document's; the caret goes to what has come back. */
  function moveHistory(step: StateCommand): void {
    const before = field.value;
    step(view);
    const change = findTextChange(before, field.value);
    if (change)
      field.setSelectionRange(change.from + change.insert.length, change.from + change.insert.length);
  }

  const listen = <Name extends keyof HTMLElementEventMap>(
    name: Name,
    listener: (event: HTMLElementEventMap[Name]) => void,
  ) => field.addEventListener(name, listener as EventListener, { signal });

  listen('input', (event) => {
    commit(isComposing ? composed : nameInput(event.inputType));
    if (isComposing) composed = 'input.type.compose';
  });
  listen('compositionstart', () => {
    isComposing = true;
    composed = 'input.type.compose.start';
  });
  listen('compositionend', () => {
    isComposing = false;
    commit(composed);
    showText();
  });
  // Arrows lead into a block; Tab passes it, but goes through its fields once one of them has the focus.
  field.tabIndex = -1;
  element.addEventListener('focusin', () => void (field.tabIndex = 0), { signal });
  element.addEventListener(
    'focusout',
    ({ relatedTarget }) => {
      if (!element.contains(relatedTarget as Node | null)) field.tabIndex = -1;
    },
    { signal },
  );
  // Where the text's own caret was, letters would land after this block has gone.
  listen('focus', () => {
    const position = getPosition();
    if (position !== null) {
      view.dispatch({ selection: { anchor: position }, annotations: embeddedEdit.of(true) });
    }
  });
  listen('beforeinput', (event) => {
    if (view.state.readOnly) event.preventDefault(); // it may have become so since
    if (event.inputType !== 'historyUndo' && event.inputType !== 'historyRedo') return;
    event.preventDefault();
    moveHistory(event.inputType === 'historyUndo' ? undo : redo);
  });
  listen('keydown', (event) => {
    if (event.isComposing) return;
    const direction = getLeavingDirection(event, field);
    const selecting = getSelectingDirection(event, field);
    const step = getHistoryStep(event);
    if (step) moveHistory(step);
    else if (direction) leaveBlock(view, getPosition(), direction);
    else if (selecting) selectBeyondBlock(view, getPosition(), selecting);
    else if (isWholeSelected(event, field)) selectDocument(view);
    else return;
    event.preventDefault();
    event.stopPropagation();
  });
  return {
    show(text) {
      latest = text;
      if (field.value === given) showText();
      else queueMicrotask(() => commitRest('input')); // nothing can be written while the editor draws
    },
    finish,
    replace(from, to, text) {
      field.setRangeText(text, from, to, 'end');
      commit('input');
    },
  };
}

/** As the editor names what happens in its own text: letters that are typed in a row are one step for undo. */
function nameInput(inputType: string): string {
  if (inputType === 'insertText') return 'input.type';
  return inputType.startsWith('delete') ? 'delete.backward' : 'input';
}

/** What the keys for undo and redo do, in whatever part of a document they are pressed. */
export function getHistoryStep({
  key,
  ctrlKey,
  metaKey,
  altKey,
  shiftKey,
}: KeyboardEvent): StateCommand | null {
  if (!(ctrlKey || metaKey) || altKey || !/^[zy]$/i.test(key)) return null;
  return shiftKey || key.toLowerCase() === 'y' ? redo : undo;
}

/** A selection that has come to an end of the field goes on outside. */
export function getSelectingDirection(
  { key, shiftKey, altKey, ctrlKey, metaKey }: KeyboardEvent,
  { selectionStart, selectionEnd, value }: Pick<EditableField, 'selectionStart' | 'selectionEnd' | 'value'>,
): 'before' | 'after' | null {
  if (!shiftKey || altKey || ctrlKey || metaKey) return null;
  if (key === 'ArrowUp' && selectionStart === 0) return 'before';
  return key === 'ArrowDown' && selectionEnd === value.length ? 'after' : null;
}

/** The first press of Ctrl+A means the field, the second one the document. An empty field has no second one. */
function isWholeSelected(
  { key, shiftKey, altKey, ctrlKey, metaKey }: KeyboardEvent,
  field: EditableField,
): boolean {
  const isKey = key.toLowerCase() === 'a' && (ctrlKey || metaKey) && !shiftKey && !altKey;
  const { selectionStart, selectionEnd, value } = field;
  return isKey && value !== '' && selectionStart === 0 && selectionEnd === value.length;
}

/** Escape leaves with everything that was typed; arrows leave at the ends. */
function getLeavingDirection(event: KeyboardEvent, field: EditableField): 'before' | 'after' | null {
  if (event.key === 'Escape') return 'after';
  if (event.shiftKey || event.altKey || event.ctrlKey || event.metaKey) return null;
  const { selectionStart, selectionEnd, value } = field;
  if (selectionStart === null || selectionStart !== selectionEnd) return null;
  const isFirstLine = !value.slice(0, selectionStart).includes('\n');
  const isLastLine = !value.slice(selectionStart).includes('\n');
  if ((event.key === 'ArrowUp' && isFirstLine) || (event.key === 'ArrowLeft' && selectionStart === 0)) {
    return 'before';
  }
  const isAtEnd = event.key === 'ArrowRight' && selectionStart === value.length;
  return (event.key === 'ArrowDown' && isLastLine) || isAtEnd ? 'after' : null;
}
