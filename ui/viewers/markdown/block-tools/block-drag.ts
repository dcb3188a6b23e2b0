/*
 * Moves a markdown block among its siblings, by a handle that is dragged or by two key bindings.
 * Hovering finds the group of the block under the pointer, a press takes that group into a drag,
 * and from the threshold on a frame loop scrolls the text and picks the boundary. Releasing turns
 * the boundary into a transaction. The group holds positions of the text it was read from, so
 * every change of the document ends the drag and hides the handle.
 */
import type { Extension } from '@codemirror/state';
import { keymap, ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view';
import { getMarkdownLocalization } from '../contract/localization.ts';
import './block-drag.css';
import { getMarkdownMovableBlockGroup, type MarkdownMovableBlockGroup } from './movable-blocks.ts';
import { buildMarkdownBlockMoveTransaction, moveMarkdownBlock } from './move-block.ts';

/** A press that moves less is a click. */
const THRESHOLD = 4;
const HANDLE_SIZE = 22;
const HANDLE_GAP = 8;
/** So near to an edge, the text scrolls by itself. */
const SCROLL_ZONE = 48;
/**
 * Pixels per frame, reached at the edge itself and kept beyond it.
 */
const MAX_SCROLL_STEP = 14;

interface Drag {
  readonly group: MarkdownMovableBlockGroup;
  readonly startY: number;
  y: number;
  isStarted: boolean;
  /** Where the block would go; null for its own place. */
  boundary: number | null;
}

/** A handle beside the block under the pointer; dragging it moves the block among its siblings. */
class BlockDrag {
  readonly #view: EditorView;
  readonly #handle = document.createElement('button');
  readonly #indicator = document.createElement('div');
  readonly #listening = new AbortController();
  #hovered: MarkdownMovableBlockGroup | null = null;
  /**
   * Set from press to release. Meanwhile hovering, leaving and scrolling let the handle be.
   */
  #drag: Drag | null = null;

  constructor(view: EditorView) {
    this.#view = view;
    this.#handle.type = 'button';
    this.#handle.tabIndex = -1; // the keyboard has keys of its own
    this.#handle.className = 'cm-md-block-drag-handle';
    this.#handle.title = this.#handle.ariaLabel =
      getMarkdownLocalization(view).t('editor.markdown.moveBlock');
    this.#indicator.className = 'cm-md-block-drop-indicator';
    this.#handle.hidden = this.#indicator.hidden = true;
    view.dom.append(this.#handle, this.#indicator);

    const { signal } = this.#listening;
    view.dom.addEventListener('pointermove', (event) => this.#hover(event), { passive: true, signal });
    view.dom.addEventListener('pointerleave', () => this.#drag ?? this.#show(null), { signal });
    view.scrollDOM.addEventListener('scroll', () => this.#drag ?? this.#show(null), {
      passive: true,
      signal,
    });
    this.#handle.addEventListener('pointerdown', (event) => this.#press(event), { signal });
    this.#handle.addEventListener('pointermove', (event) => this.#move(event), { signal });
    this.#handle.addEventListener('pointerup', () => this.#drop(), { signal });
    // This comes after an ordinary release too; `#drop` has then already taken the drag, and
    // nothing is left to cancel.
    this.#handle.addEventListener('lostpointercapture', () => this.#cancel(), { signal });
    // Capturing on the document gets Escape before the editor's own keys do. Without a drag the
    // key passes on untouched.
    view.dom.ownerDocument.addEventListener(
      'keydown',
      (event) => {
        if (event.key !== 'Escape' || !this.#drag) return;
        event.preventDefault();
        event.stopPropagation();
        this.#cancel();
      },
      { capture: true, signal },
    );
  }

  /** The text has changed under the pointer: by somebody else, or by typing. */
  update({ docChanged, state }: ViewUpdate): void {
    if (!docChanged && !state.readOnly) return;
    this.#cancel();
    this.#show(null);
  }

  destroy(): void {
    this.#cancel();
    this.#listening.abort();
    this.#handle.remove();
    this.#indicator.remove();
  }

  #hover({ target, clientX, clientY }: PointerEvent): void {
    const view = this.#view;
    // Over the handle itself the last group stays, or the handle could not be pressed.
    if (this.#drag || view.state.readOnly || view.composing || target === this.#handle) return;
    const { left, right } = view.contentDOM.getBoundingClientRect();
    const x = Math.max(left + 1, Math.min(clientX, right - 1)); // the margin belongs to the block beside it
    const position = view.posAtCoords({ x, y: clientY });
    this.#show(position === null ? null : getMarkdownMovableBlockGroup(view.state, position));
  }

  #show(group: MarkdownMovableBlockGroup | null): void {
    const block = group?.blocks[group.sourceIndex];
    const shown = this.#hovered?.blocks[this.#hovered.sourceIndex];
    this.#hovered = group;
    // Within one block the handle keeps its place, though `#hovered` has taken the newer group.
    // Without a block the code goes on, to hide it.
    if (block?.from === shown?.from && block !== undefined) return;
    const place = block && this.#view.coordsAtPos(block.from, 1);
    this.#handle.hidden = !place;
    if (!place) return;
    const root = this.#view.dom.getBoundingClientRect();
    // With the text at 100 and the editor at 20, the handle starts at 100 - 20 - 8 - 22 = 50px. In
    // a narrow margin it stops at 0.
    const x = this.#textLeft() - root.left - HANDLE_GAP - HANDLE_SIZE;
    this.#handle.style.insetInlineStart = `${Math.max(0, x)}px`;
    this.#handle.style.top = `${(place.top + place.bottom) / 2 - root.top - HANDLE_SIZE / 2}px`;
  }

  /**
   * Where the text begins, in window coordinates. `|| 0` catches the NaN that an empty padding
   * value gives.
   */
  #textLeft(): number {
    const line = this.#view.contentDOM.querySelector('.cm-line');
    const padding = line
      ? Number.parseFloat(getComputedStyle(line).getPropertyValue('padding-inline-end'))
      : 0;
    return this.#view.contentDOM.getBoundingClientRect().left + (padding || 0);
  }

  #press(event: PointerEvent): void {
    if (event.button !== 0 || !this.#hovered) return;
    event.preventDefault();
    // From here on the handle gets the moves and the release wherever the pointer goes.
    this.#handle.setPointerCapture(event.pointerId);
    const { clientY: startY } = event;
    this.#drag = { group: this.#hovered, startY, y: startY, isStarted: false, boundary: null };
  }

  #move({ clientY }: PointerEvent): void {
    const drag = this.#drag;
    if (!drag) return;
    drag.y = clientY;
    // Once the drag has started, a move only records `y`; the frame loop does the rest.
    if (drag.isStarted || Math.abs(clientY - drag.startY) <= THRESHOLD) return;
    drag.isStarted = true;
    this.#view.dom.dataset['mdBlockDragging'] = '';
    // Runs each frame even while the pointer rests, so that the text goes on scrolling at an edge.
    // It ends by itself as soon as `#drag` is no longer this one.
    const follow = () => {
      if (this.#drag !== drag) return;
      this.#scrollAtEdge(drag.y);
      this.#aim(drag);
      requestAnimationFrame(follow);
    };
    follow();
  }

  #scrollAtEdge(y: number): void {
    const { scrollDOM } = this.#view;
    const { top, bottom } = scrollDOM.getBoundingClientRect();
    // Positive near the upper edge, negative near the lower. 12 pixels below the upper edge the
    // depth is 36, the share 0.75, and the text scrolls up by 11 pixels.
    const depth = Math.max(0, top + SCROLL_ZONE - y) - Math.max(0, y - (bottom - SCROLL_ZONE));
    const share = Math.max(-1, Math.min(depth / SCROLL_ZONE, 1));
    scrollDOM.scrollTop -= Math.round(share * MAX_SCROLL_STEP);
  }

  /** Between which siblings the pointer is; only those on the screen count. */
  #aim(drag: Drag): void {
    const view = this.#view;
    const { blocks, sourceIndex } = drag.group;
    // Line blocks are measured from the top of the document, so the pointer is brought there too.
    // This has to follow the scrolling in each frame.
    const documentY = drag.y - view.documentTop;
    const next = blocks.findIndex(({ from, to }) => {
      const { top } = view.lineBlockAt(from);
      const { bottom } = view.lineBlockAt(to);
      return documentY < (top + bottom) / 2;
    });
    const boundary = next === -1 ? blocks.length : next;
    // Boundaries count the gaps between blocks: block 1 lies between 1 and 2, so both would leave
    // it where it is.
    const isOwnPlace = boundary === sourceIndex || boundary === sourceIndex + 1;
    drag.boundary = isOwnPlace ? null : boundary;
    this.#indicator.hidden = isOwnPlace;
    if (isOwnPlace) return;
    const edge =
      boundary === blocks.length
        ? view.lineBlockAt(blocks.at(-1)!.to).bottom
        : view.lineBlockAt(blocks[boundary]!.from).top;
    const root = view.dom.getBoundingClientRect();
    const inset = this.#textLeft() - root.left;
    // From document to window coordinates, then to those of the editor that holds the indicator.
    this.#indicator.style.top = `${edge + view.documentTop - root.top}px`;
    this.#indicator.style.insetInline = `${inset}px`;
  }

  #drop(): void {
    const drag = this.#drag;
    // The drag is read before this clears it, and cleared before the dispatch, which calls
    // `update`.
    this.#cancel();
    if (!drag || drag.boundary === null) return;
    const move = buildMarkdownBlockMoveTransaction(this.#view.state, drag.group, drag.boundary);
    if (move) this.#view.dispatch(move);
    this.#view.focus();
  }

  /**
   * May be called without a drag: it only resets, and the frame loop stops when it finds `#drag`
   * gone.
   */
  #cancel(): void {
    this.#drag = null;
    this.#indicator.hidden = true;
    delete this.#view.dom.dataset['mdBlockDragging'];
  }
}

export const markdownBlockDrag: Extension = [
  ViewPlugin.fromClass(BlockDrag),
  keymap.of([
    { key: 'Mod-Shift-ArrowUp', run: moveMarkdownBlock('up') },
    { key: 'Mod-Shift-ArrowDown', run: moveMarkdownBlock('down') },
  ]),
];
