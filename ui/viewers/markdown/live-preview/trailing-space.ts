import { EditorSelection } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { isBehind } from '../../text/pressed-space.ts';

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
