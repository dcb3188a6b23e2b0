import { EditorView, runScopeHandlers } from '@codemirror/view';
import { focusQuietly } from '../../kit/overlays/focus.ts';

/**
 * People go on while a document takes no input for a moment: they click into its text, and type. It gets that as soon
 * as it takes input again.
 */
export class EarlyInput {
  readonly #document: HTMLElement;
  /** What had the focus, or what somebody has pressed since. */
  #place: HTMLElement | null = null;
  #typed = '';
  #watch: AbortController | null = null;

  constructor(element: HTMLElement) {
    this.#document = element;
  }

  /** Before it stops taking input. */
  begin(): void {
    const { activeElement } = document;
    if (this.#document.contains(activeElement)) this.#place = activeElement as HTMLElement;
    if (this.#watch) return;
    this.#watch = new AbortController();
    const options = { capture: true, signal: this.#watch.signal };
    window.addEventListener('pointerdown', (event) => this.#press(event), options);
    window.addEventListener('keydown', (event) => this.#type(event), options);
  }

  /** As soon as it takes input again. */
  end(): void {
    const [place, typed] = [this.#place, this.#typed];
    this.forget();
    if (!place || !this.#isFocusFree()) return;
    focusQuietly(place);
    // The editors inside hear a moment later that they may be changed.
    if (typed !== '' && place === document.activeElement) queueMicrotask(() => write(place, typed));
  }

  forget(): void {
    this.#watch?.abort();
    this.#watch = null;
    this.#place = null;
    this.#typed = '';
  }

  #press(event: PointerEvent): void {
    this.#typed = '';
    this.#place = null;
    if (!isOn(this.#document, event)) return;
    // At once, since the text may move until it takes input again, as when git adds lines above.
    const { inert } = this.#document;
    this.#document.inert = false;
    this.#place = putCaret(event);
    this.#document.inert = inert;
  }

  #type(event: KeyboardEvent): void {
    if (!this.#place || !this.#isFocusFree()) return;
    // As for a press: whoever clicks into a line goes to its end, and types there.
    if (this.#typed === '' && !event.altKey && /^(Home|End|Arrow.*)$/.test(event.key)) {
      const view = findView(this.#place);
      if (view && runScopeHandlers(view, event, 'editor')) event.preventDefault();
      return;
    }
    const isShortcut = event.ctrlKey || event.metaKey || event.altKey;
    if (isShortcut && !event.getModifierState('AltGraph')) return;
    if (event.key === 'Backspace') this.#typed = this.#typed.slice(0, -1);
    else if (event.key === 'Enter') this.#typed += '\n';
    else if (event.key.length === 1) this.#typed += event.key;
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  /** The browser takes the focus from what is inert, but only when it draws. */
  #isFocusFree(): boolean {
    const { activeElement, body } = document;
    return activeElement === body || this.#document.contains(activeElement);
  }
}

/** What is inert hears of no press. What lies around it does, unless something else covers it. */
function isOn(element: HTMLElement, { target, clientX, clientY }: PointerEvent): boolean {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  const isInside = clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;
  return isInside && target instanceof Node && target.contains(element);
}

/** Puts the caret there, and returns where it is. What lies in a text, such as a table, would need the real press. */
function putCaret({ clientX: x, clientY: y }: PointerEvent): HTMLElement | null {
  const pressed = document.elementFromPoint(x, y)?.closest<HTMLElement>('[contenteditable]');
  const view = pressed && findView(pressed);
  view?.dispatch({ selection: { anchor: view.posAtCoords({ x, y }, false) } });
  return view?.contentDOM ?? null;
}

function write(field: HTMLElement, text: string): void {
  const view = findView(field);
  if (view) {
    for (const part of text.split(/(\n)/)) {
      if (part === '\n' && pressEnter(view)) continue;
      view.dispatch(view.state.replaceSelection(part), { userEvent: 'input.type', scrollIntoView: true });
    }
  } else if (field.isContentEditable || field.matches('textarea, input')) {
    document.execCommand('insertText', false, text);
  }
}

/** In a list, it also begins the next item. */
function pressEnter(view: EditorView): boolean {
  return runScopeHandlers(view, new KeyboardEvent('keydown', { key: 'Enter' }), 'editor');
}

/** Fields inside a text, such as the cells of a table, are none themselves. */
function findView(field: HTMLElement): EditorView | null {
  const view = EditorView.findFromDOM(field);
  return view?.contentDOM === field ? view : null;
}
