import { WidgetType, type EditorView, type Rect } from '@codemirror/view';
import {
  getInlineWidgetEdgeX,
  getInlineWidgetTextCoords,
  getMappedWidgetPosition,
} from '../../blocks/widget-geometry.ts';
import type { SourceRange } from '../../contract/elements.ts';
import type { MarkdownInlineAtomPlan } from '../../contract/plans.ts';
import { markdownRevealedSourceEffect } from '../../contract/revealed-source.ts';
import { getKnownPictureSize, showMarkdownPicture } from '../../embeds/picture.ts';

type Image = MarkdownInlineAtomPlan<'image'>['atom'];

/** As wide as a column of text. */
const MAX_WIDTH = 720;
const LINK = '[data-md-link-interaction="navigate"]';
const mounted = new WeakMap<HTMLElement, AbortController>();

/** A picture that is clicked has the focus: it can be deleted then, or opened into its source. */
export class ImagePreviewWidget extends WidgetType {
  readonly #image: Image;
  readonly #sourceLength: number;
  readonly #height: number | undefined;

  constructor(image: Image, sourceLength: number, height: number | undefined) {
    super();
    this.#image = image;
    this.#sourceLength = sourceLength;
    this.#height = height;
  }

  override eq(other: ImagePreviewWidget): boolean {
    const isSame = this.#sourceLength === other.#sourceLength && this.#showsSame(other);
    return isSame && this.#image.displayMode === other.#image.displayMode;
  }

  #showsSame(other: ImagePreviewWidget): boolean {
    return JSON.stringify(this.#image.picture) === JSON.stringify(other.#image.picture);
  }

  override get estimatedHeight(): number {
    const size = getKnownPictureSize(this.#image.picture);
    return size ? size.height * Math.min(1, MAX_WIDTH / size.width) : (this.#height ?? -1);
  }

  override toDOM(view: EditorView): HTMLElement {
    const { picture } = this.#image;
    const element = document.createElement('span');
    this.#describe(element);
    const end = new AbortController();
    mounted.set(element, end);
    showMarkdownPicture(view, element, picture, end.signal);
    listenToGestures(element, view, end.signal);
    return element;
  }

  /** Text beside it makes it smaller, and leaves it as it is otherwise. */
  override updateDOM(element: HTMLElement, _: EditorView, from: WidgetType): boolean {
    if (!(from instanceof ImagePreviewWidget) || !this.#showsSame(from)) return false;
    this.#describe(element);
    return true;
  }

  #describe(element: HTMLElement): void {
    const { displayMode, picture } = this.#image;
    element.className = `cm-md-image-widget is-${displayMode}`;
    element.title = picture.title ?? picture.href;
    element.setAttribute('role', 'img');
    element.ariaLabel = picture.alt || picture.href;
    element.tabIndex = 0;
    element.dataset['sourceLength'] = String(this.#sourceLength);
  }

  override destroy(element: HTMLElement): void {
    mounted.get(element)?.abort();
    mounted.delete(element);
  }

  override coordsAt(element: HTMLElement, position: number, side: number): Rect | null {
    return getInlineWidgetTextCoords(element, getInlineWidgetEdgeX(element, position, side));
  }

  /** A link around it is opened as any other. */
  override ignoreEvent({ target }: Event): boolean {
    return !(target instanceof Element && target.closest(LINK));
  }
}

function listenToGestures(element: HTMLElement, view: EditorView, signal: AbortSignal): void {
  const isLinked = () => element.closest(LINK) !== null;
  element.addEventListener(
    'mousedown',
    (event) => {
      if (isLinked() || event.button !== 0) return;
      event.preventDefault(); // the caret would open the source while somebody only looks
      element.focus({ preventScroll: true });
    },
    { signal },
  );
  element.addEventListener('dblclick', () => revealSource(element, view), { signal });
  element.addEventListener(
    'keydown',
    (event) => {
      const range = event.target === element ? getSourceRange(element, view) : null;
      if (!range || !pressKey(event.key, element, view, range)) return;
      event.preventDefault();
      event.stopPropagation();
    },
    { signal },
  );
}

function pressKey(key: string, element: HTMLElement, view: EditorView, { from, to }: SourceRange): boolean {
  if (key === 'Enter') revealSource(element, view);
  else if (key === 'Backspace' || key === 'Delete') {
    if (view.state.readOnly) return false;
    view.dispatch({ changes: { from, to }, selection: { anchor: from }, userEvent: 'delete' });
    view.focus();
  } else if (key === 'Escape' || key.startsWith('Arrow')) {
    const isBefore = key === 'ArrowLeft' || key === 'ArrowUp';
    view.dispatch({ selection: { anchor: isBefore ? from : to }, scrollIntoView: true });
    view.focus();
  } else return false;
  return true;
}

function revealSource(element: HTMLElement, view: EditorView): void {
  const range = getSourceRange(element, view);
  if (!range) return;
  view.dispatch({
    effects: markdownRevealedSourceEffect.of({ ...range, presentation: 'inline' }),
    selection: { anchor: Math.min(range.to, range.from + 2) },
  });
  view.focus();
}

function getSourceRange(element: HTMLElement, view: EditorView): SourceRange | null {
  const from = getMappedWidgetPosition(view, element);
  if (from === null) return null;
  return { from, to: Math.min(view.state.doc.length, from + Number(element.dataset['sourceLength'])) };
}
