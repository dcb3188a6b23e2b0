import type { EditorView } from '@codemirror/view';
import type { SourceRange } from '../contract/elements.ts';
import { markdownRevealedSourceEffect } from '../contract/revealed-source.ts';
import { isWritingKey } from './before-writing.ts';
import { findEditPlace, leaveBlock } from './block-edges.ts';
import { getHistoryStep } from './block-field.ts';

/** As far as a hand moves in a click. */
const MAX_MOVEMENT = 4;

const MOVING_KEY = /^(Home|End|Page(Up|Down)|Arrow(Left|Right|Up|Down))$/;
const BACKWARD_KEY = /^(Home|PageUp|ArrowLeft|ArrowUp)$/;

/** What stands for a piece of source, and is no field itself: a formula, a picture. */
export interface Drawing {
  readonly view: EditorView;
  readonly element: HTMLElement;
  readonly presentation: 'inline' | 'block';
  /** The source as it is now; null when the drawing has left. */
  getRange(): SourceRange | null;
  /** Where somebody begins to edit, behind the beginning of the source. */
  readonly caretOffset: number;
}

/**
 * A click gives it the focus, a double click or Enter opens its source; Backspace and Delete take it away. What is written
 * stands behind it, and keys that move the caret do so from there.
 *
 * @returns What opens its source.
 */
export function listenToDrawing({
  view,
  element,
  presentation,
  getRange,
  caretOffset,
}: Drawing): () => boolean {
  let press: MouseEvent | null = null;
  element.tabIndex = 0;

  function open(): boolean {
    const range = getRange();
    if (!range) return false;
    const place =
      presentation === 'block'
        ? findEditPlace(view.state, range.from, caretOffset)
        : range.from + caretOffset;
    view.dispatch({
      effects: markdownRevealedSourceEffect.of({ ...range, presentation }),
      selection: { anchor: Math.min(range.to, place) },
      scrollIntoView: true,
    });
    view.focus();
    return true;
  }

  function remove(): boolean {
    const range = view.state.readOnly ? null : getRange();
    if (!range) return false;
    view.dispatch({ changes: range, selection: { anchor: range.from }, userEvent: 'delete' });
    view.focus();
    return true;
  }

  /** To the line above or below a block. */
  function leaveLines(side: 'before' | 'after'): boolean {
    if (presentation === 'block') leaveBlock(view, getRange()?.from ?? null, side);
    else leave(side === 'before' ? 'from' : 'to');
    return true;
  }

  function leave(side: 'from' | 'to'): boolean {
    const range = getRange();
    if (!range) return false;
    view.dispatch({ selection: { anchor: range[side] }, scrollIntoView: true });
    view.focus();
    return true;
  }

  /** The browser gives the text what it does with the key: there the caret or the selection is by then. */
  function passOn(event: KeyboardEvent): void {
    const { key, keyCode } = event;
    const isMod = event.ctrlKey || event.metaKey;
    const selection = getSelection()!;
    const hasSelectedWords = !selection.isCollapsed && element.contains(selection.anchorNode);
    const range = hasSelectedWords ? null : getRange(); // the browser copies those words alone
    if (range && isMod && /^[cx]$/i.test(key)) {
      view.dispatch({ selection: { anchor: range.from, head: range.to } });
      view.focus();
    } else if (isMod ? /^v$/i.test(key) : isWritingKey(event)) {
      leave('to');
      // It makes room beside a block before an input method begins.
      if (!isMod) view.contentDOM.dispatchEvent(new KeyboardEvent('keydown', { key, keyCode }));
    } else if (MOVING_KEY.test(key) || (isMod && /^a$/i.test(key))) {
      const { ctrlKey, metaKey, shiftKey, altKey } = event;
      const modifiers = { ctrlKey, metaKey, shiftKey, altKey };
      leave(BACKWARD_KEY.test(key) ? 'from' : 'to');
      const moving = new KeyboardEvent('keydown', { key, keyCode, ...modifiers, cancelable: true });
      if (!view.contentDOM.dispatchEvent(moving)) own(event);
    }
  }

  const own = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  element.addEventListener('mousedown', (event) => {
    if (event.button !== 0) return;
    press = event;
    own(event);
  });
  element.addEventListener('click', (event) => {
    own(event);
    const distance = Math.max(
      Math.abs(event.clientX - (press?.clientX ?? event.clientX)),
      Math.abs(event.clientY - (press?.clientY ?? event.clientY)),
    );
    if (distance <= MAX_MOVEMENT) element.focus({ preventScroll: true });
  });
  element.addEventListener('dblclick', (event) => {
    own(event);
    open();
  });
  element.addEventListener('keydown', (event) => {
    if (event.target !== element) return;
    const step = getHistoryStep(event);
    const isPlain = !event.ctrlKey && !event.metaKey && !event.altKey;
    if (step ? step(view) : isPlain && KEYS[event.key]?.({ open, remove, leave, leaveLines })) own(event);
    else passOn(event);
  });
  return open;
}

interface Actions {
  open(): boolean;
  remove(): boolean;
  leave(side: 'from' | 'to'): boolean;
  leaveLines(side: 'before' | 'after'): boolean;
}

const KEYS: Readonly<Record<string, (actions: Actions) => boolean>> = {
  Enter: ({ open }) => open(),
  Backspace: ({ remove }) => remove(),
  Delete: ({ remove }) => remove(),
  ArrowLeft: ({ leave }) => leave('from'),
  ArrowUp: ({ leaveLines }) => leaveLines('before'),
  ArrowRight: ({ leave }) => leave('to'),
  ArrowDown: ({ leaveLines }) => leaveLines('after'),
  Escape: ({ leave }) => leave('to'),
};
