import { WidgetType, type EditorView, type Rect } from '@codemirror/view';
import { failMarkdownPreview } from '../contract/preview-failure.ts';
import { findDrawnBlock } from './block-edges.ts';
import { getBlockEdgeCoords, getMappedWidgetPosition } from './widget-geometry.ts';

/** One kind of block, such as code or tables. */
export interface BlockKind<Model> {
  readonly className: string;
  /**
   * Fills the element of a new block, and returns what shows a newer model in it: the block's own edits come back that
   * way, and those of everybody else. The element stays, with focus, caret and composition.
   */
  mount(block: MountedBlock, model: Model): (next: Model) => void;
}

export interface MountedBlock {
  readonly view: EditorView;
  readonly element: HTMLElement;
  /** Aborted when the element leaves. Listeners, renders and addresses end with it, not with the next edit elsewhere. */
  readonly signal: AbortSignal;
  /** Where the block begins now; null when it has left. */
  getPosition(): number | null;
}

interface Mounted {
  readonly kind: BlockKind<never>;
  readonly show: (next: never) => void;
  readonly end: AbortController;
}

const mounted = new WeakMap<HTMLElement, Mounted>();

/** Stands for whole lines. Two are equal when they show the same, wherever they are. */
export class BlockWidget<Model> extends WidgetType {
  readonly #kind: BlockKind<Model>;
  readonly #model: Model;
  readonly #key: string;
  readonly #height: number;

  /** @param key Names all that is shown of the model. */
  constructor(kind: BlockKind<Model>, model: Model, key: string, height: number) {
    super();
    this.#kind = kind;
    this.#model = model;
    this.#key = key;
    this.#height = height;
  }

  override eq(other: BlockWidget<unknown>): boolean {
    return other.#kind === this.#kind && other.#key === this.#key;
  }

  override get estimatedHeight(): number {
    return this.#height;
  }

  override toDOM(view: EditorView): HTMLElement {
    const element = document.createElement('div');
    element.className = `cm-md-block ${this.#kind.className}`;
    const end = new AbortController();
    const getPosition = () => getMappedWidgetPosition(view, element);
    try {
      const show = this.#kind.mount({ view, element, signal: end.signal, getPosition }, this.#model);
      mounted.set(element, { kind: this.#kind, show, end });
    } catch (error) {
      end.abort();
      failMarkdownPreview(view, error);
    }
    element.addEventListener('mousedown', (event) => pressBeside(view, element, event)); // after the block's own
    return element;
  }

  override updateDOM(element: HTMLElement, view: EditorView): boolean {
    const block = mounted.get(element);
    if (block?.kind !== this.#kind) return false;
    try {
      block.show(this.#model as never);
    } catch (error) {
      failMarkdownPreview(view, error);
    }
    return true;
  }

  override destroy(element: HTMLElement): void {
    mounted.get(element)?.end.abort();
    mounted.delete(element);
  }

  override coordsAt(element: HTMLElement, position: number): Rect {
    return getBlockEdgeCoords(element, position > 0);
  }

  /** What happens in a block is its own. */
  override ignoreEvent(): boolean {
    return true;
  }
}

/** What does something with a press by itself. */
const CONTROLS = "a, button, input, textarea, summary, video, [tabindex], [contenteditable='plaintext-only']";

/** A press on nothing leads to the nearer edge: the browser's own caret would stand in a drawing, where letters get lost. */
function pressBeside(view: EditorView, element: HTMLElement, event: MouseEvent): void {
  const control = (event.target as Element).closest(CONTROLS);
  if (event.button !== 0 || event.defaultPrevented || view.state.readOnly || element.contains(control))
    return;
  const position = getMappedWidgetPosition(view, element);
  const block = findDrawnBlock(view.state, position);
  if (!block) return;
  event.preventDefault();
  const { top, bottom } = element.getBoundingClientRect();
  view.dispatch({ selection: { anchor: event.clientY < (top + bottom) / 2 ? block.from : block.to } });
  view.focus();
}
