import { EditorSelection, Prec } from '@codemirror/state';
import { Direction, EditorView } from '@codemirror/view';

/** A press so near to the text still means its letters. */
export const TEXT_GAP = 3;

/**
 * A double click in the empty space behind or below a text means its end, as a single one does, and not its last word: what
 * is typed next would take its place.
 */
export const pressedSpaceSelection = Prec.high(
  EditorView.mouseSelectionStyle.of((view, press) => {
    if (press.button !== 0 || press.detail !== 2 || press.shiftKey) return null;
    let end = view.state.selection.main.head; // where the first press has put it
    const isInSpace = (event: MouseEvent) => isBehind(view, end, event) || isBelow(view, end, event);
    if (view.state.doc.lineAt(end).to !== end || !isInSpace(press)) return null;
    return {
      get: (event) => EditorSelection.single(end, isInSpace(event) ? end : view.posAtCoords(event, false)),
      update({ docChanged, changes }) {
        if (docChanged) end = changes.mapPos(end);
        return docChanged;
      },
    };
  }),
);

export function isBehind(view: EditorView, lineEnd: number, { clientX, clientY }: MouseEvent): boolean {
  const line = view.state.doc.lineAt(lineEnd);
  const edge = line.from === line.to ? null : view.coordsAtPos(lineEnd, -1);
  if (!edge || clientY < edge.top || clientY > edge.bottom) return false;
  const isLeftToRight = view.textDirectionAt(lineEnd) === Direction.LTR;
  return (isLeftToRight ? clientX - edge.right : edge.left - clientX) > TEXT_GAP;
}

function isBelow(view: EditorView, position: number, { clientY }: MouseEvent): boolean {
  const edge = position === view.state.doc.length && view.coordsAtPos(position, -1);
  return Boolean(edge && clientY > edge.bottom);
}
