import { EditorSelection } from '@codemirror/state';
import { Direction, EditorView } from '@codemirror/view';

/** A press so near to the text still means its last letter. */
const GAP = 3;

/** A press in the empty space behind a line means its end, with all that is hidden there; a drag selects from it. */
export const trailingSpaceSelection = EditorView.mouseSelectionStyle.of((view, press) => {
  const isPlain = !press.shiftKey && !press.altKey && !press.metaKey && !press.ctrlKey;
  if (press.button !== 0 || press.detail !== 1 || !isPlain) return null;
  let lineEnd = view.state.doc.lineAt(view.posAtCoords(press, false)).to;
  if (!isBehind(view, lineEnd, press)) return null;
  return {
    get: (event) =>
      EditorSelection.single(
        lineEnd,
        isBehind(view, lineEnd, event) ? lineEnd : view.posAtCoords(event, false),
      ),
    update({ docChanged, changes }) {
      if (docChanged) lineEnd = changes.mapPos(lineEnd);
      return docChanged;
    },
  };
});

function isBehind(view: EditorView, lineEnd: number, { clientX, clientY }: MouseEvent): boolean {
  const line = view.state.doc.lineAt(lineEnd);
  const edge = line.from === line.to ? null : view.coordsAtPos(lineEnd, -1);
  if (!edge || clientY < edge.top || clientY > edge.bottom) return false;
  const isLeftToRight = view.textDirectionAt(lineEnd) === Direction.LTR;
  return (isLeftToRight ? clientX - edge.right : edge.left - clientX) > GAP;
}
