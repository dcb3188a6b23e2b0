/*
 * Shows a picture in place of its markdown source. The element can outlive the widget that made
 * it: when only the source length or display mode differs, `updateDOM` lets a new widget take it
 * over, and the picture isn't loaded again. What changes in that way is kept on the element
 * itself, and the controller that ends the loading is found by element, not by widget.
 */
import { WidgetType, type EditorView, type Rect } from '@codemirror/view';
import { listenToDrawing } from '../../blocks/drawing-gestures.ts';
import {
  getInlineWidgetEdgeX,
  getInlineWidgetTextCoords,
  getMappedWidgetPosition,
} from '../../blocks/widget-geometry.ts';
import type { MarkdownInlineAtomPlan } from '../../contract/plans.ts';
import { getKnownPictureSize, showMarkdownPicture } from '../../embeds/picture.ts';

type Image = MarkdownInlineAtomPlan<'image'>['atom'];

/** As wide as a column of text. */
const MAX_WIDTH = 720;
const mounted = new WeakMap<HTMLElement, AbortController>();

export class ImagePreviewWidget extends WidgetType {
  readonly #image: Image;
  readonly #sourceLength: number;
  readonly #height: number | undefined;
  /** All that its element shows, except for its place. */
  readonly #key: string;

  constructor(image: Image, sourceLength: number, height: number | undefined) {
    super();
    this.#image = image;
    this.#sourceLength = sourceLength;
    this.#height = height;
    this.#key = JSON.stringify([image.picture, image.isLinked]);
  }

  override eq(other: ImagePreviewWidget): boolean {
    const isSame = this.#sourceLength === other.#sourceLength && this.#key === other.#key;
    return isSame && this.#image.displayMode === other.#image.displayMode;
  }

  /**
   * A remembered size is scaled down to the widest column: 1440 by 900 gives 450. Without one the
   * height from the plan counts, and -1 tells the editor that nothing is known.
   */
  override get estimatedHeight(): number {
    const size = getKnownPictureSize(this.#image.picture);
    return size ? size.height * Math.min(1, MAX_WIDTH / size.width) : (this.#height ?? -1);
  }

  override toDOM(view: EditorView): HTMLElement {
    const { picture, isLinked } = this.#image;
    const element = document.createElement('span');
    element.title = picture.title ?? picture.href;
    element.setAttribute('role', 'img');
    element.ariaLabel = picture.alt || picture.href;
    this.#describe(element);
    const end = new AbortController();
    mounted.set(element, end);
    showMarkdownPicture(view, element, picture, end.signal);
    // Presses on a linked picture are left to the editor, so no listener of its own is set up.
    if (isLinked) return element;
    listenToDrawing({
      view,
      element,
      presentation: 'inline',
      caretOffset: 2,
      getRange() {
        const from = getMappedWidgetPosition(view, element);
        // The length is read from the element, because this closure belongs to the first widget,
        // and a later one may have written another length there.
        return from === null ? null : { from, to: from + Number(element.dataset['sourceLength']) };
      },
    });
    return element;
  }

  /** Text beside it changes its size, not the picture. */
  override updateDOM(element: HTMLElement, _: EditorView, from: WidgetType): boolean {
    if (!(from instanceof ImagePreviewWidget) || from.#key !== this.#key) return false;
    this.#describe(element);
    return true;
  }

  #describe(element: HTMLElement): void {
    element.className = `cm-md-image-widget is-${this.#image.displayMode}`;
    element.dataset['sourceLength'] = String(this.#sourceLength);
  }

  override destroy(element: HTMLElement): void {
    mounted.get(element)?.abort();
    mounted.delete(element);
  }

  override coordsAt(element: HTMLElement, position: number): Rect | null {
    // Measured at the drawn picture, as the span around it may have other edges; until there is a
    // child, the span has to do.
    const picture = element.firstElementChild ?? element;
    return getInlineWidgetTextCoords(element, getInlineWidgetEdgeX(picture, position));
  }

  /** The link around it opens as any other. */
  override ignoreEvent(): boolean {
    return !this.#image.isLinked;
  }
}
