import { EditorSelection, type StateEffect } from '@codemirror/state';
import { BlockType, Direction, EditorView, type ViewUpdate } from '@codemirror/view';

/** Where somebody reads: a place in the text, and how far it lies below the upper edge of the view. */
export interface ReadingAnchor {
  /** On the first visible line as it is wrapped. */
  readonly position: number;
  /** In pixels; negative when the line is cut off. */
  readonly offset: number;
  /** The view stays at this end of the text. */
  readonly edge: 'start' | 'end' | null;
  /** Only at the start: the component's own record of the place. */
  readonly snapshot: StateEffect<unknown> | null;
}

export function captureReadingAnchor(view: EditorView): ReadingAnchor | null {
  const { scrollDOM: scroller, contentDOM } = view;
  const { clientWidth, clientHeight, scrollTop, scrollHeight } = scroller;
  if (!view.inView || clientWidth === 0 || clientHeight === 0) return null;
  const box = scroller.getBoundingClientRect();
  const top = box.top + scroller.clientTop;
  const first = view.elementAtHeight(top + 1 - view.documentTop);
  const style = getComputedStyle(contentDOM);
  const left = box.left + scroller.clientLeft;
  const x =
    view.textDirection === Direction.LTR
      ? left + (Number.parseFloat(style.paddingLeft) || 0) + 1
      : left + clientWidth - (Number.parseFloat(style.paddingRight) || 0) - 1;
  // A position in a widget's source would lead to the widget's edge.
  let position = first.type === BlockType.Text ? view.posAtCoords({ x, y: top + 1 }) : null;
  let character = position === null ? null : view.coordsAtPos(position, 1);
  if (!character || character.bottom <= top) {
    // The end of a picture or of another block, which may still grow: what is read is the text below.
    const below = findTextBelow(view, first.to, top + clientHeight);
    position = below ?? position;
    character = position === null ? null : view.coordsAtPos(position, 1);
  }
  if (position === null || !character) return null;

  const isAtStart = scrollTop <= 1;
  const range = scrollHeight - clientHeight;
  const isAtEnd = range > 1 && range - scrollTop <= 1;
  return {
    position,
    offset: character.top - top,
    edge: isAtStart ? 'start' : isAtEnd ? 'end' : null,
    snapshot: isAtStart ? view.scrollSnapshot() : null,
  };
}

/** The first line of text behind the position, if it begins above the lower edge of the view. */
function findTextBelow(view: EditorView, position: number, bottom: number): number | null {
  for (let next = position + 1; next <= view.state.doc.length;) {
    const block = view.lineBlockAt(next);
    if (view.documentTop + block.top >= bottom) return null;
    if (block.type === BlockType.Text && block.length > 0) return block.from;
    next = block.to + 1;
  }
  return null;
}

/** The same place after a change of the text; null when that text has gone. */
export function mapReadingAnchor(
  anchor: ReadingAnchor | null,
  { docChanged, changes }: ViewUpdate,
): ReadingAnchor | null {
  if (!anchor || !docChanged) return anchor;
  const { position, snapshot } = anchor;
  let isDeleted = false;
  changes.iterChangedRanges((from, to) => void (isDeleted ||= from < position && to > position));
  if (isDeleted) return null;
  return { ...anchor, position: changes.mapPos(position, 1), snapshot: snapshot?.map(changes) ?? null };
}

export function restoreReadingAnchor(view: EditorView, anchor: ReadingAnchor): void {
  const { position, offset, edge, snapshot } = anchor;
  if (edge === 'start' && snapshot) {
    view.dispatch({ effects: snapshot });
    return;
  }
  const { length } = view.state.doc;
  const target = edge === 'start' ? 0 : edge === 'end' ? length : Math.min(position, length);
  const { top, bottom } = view.documentPadding;
  const yMargin =
    edge === 'start'
      ? top
      : edge === 'end'
        ? Math.min(view.scrollDOM.clientHeight - 1, bottom + view.defaultLineHeight)
        : offset;
  view.dispatch({
    effects: EditorView.scrollIntoView(EditorSelection.cursor(target, 1), {
      y: edge === 'end' ? 'end' : 'start',
      yMargin,
      x: 'nearest',
    }),
  });
}
