import { EditorSelection, type EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import type { SourceRange } from '../contract/elements.ts';
import { markdownProjectionField } from './projection.ts';
import { getHiddenLineStart } from './visible-carets.ts';

/** As far as a hand moves in a click. */
const MAX_MOVEMENT = 4;

/**
 * A double click selects the word that its first press has met: the marks that show around the caret have moved it since. A
 * triple click selects what a line shows, so that what is typed over it stays an item or a heading, and joins no other line.
 */
export const repeatedPressSelection = EditorView.mouseSelectionStyle.of((view, press) => {
  if (press.button !== 0 || press.detail < 2 || press.shiftKey) return null;
  const { doc, selection } = view.state;
  let pressed = selection.main.head;
  const isElsewhere = doc.lineAt(view.posAtCoords(press, false)).from !== doc.lineAt(pressed).from;
  const getRange = press.detail === 2 ? getSeenWord : getSeenLine;
  if (isElsewhere || !getRange(view.state, pressed)) return null;
  return {
    get(event) {
      const first = getRange(view.state, pressed) ?? { from: pressed, to: pressed };
      const moved = Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY);
      if (moved <= MAX_MOVEMENT) return EditorSelection.single(first.from, first.to);
      const position = view.posAtCoords(event, false);
      const last = getRange(view.state, position) ?? { from: position, to: position };
      return last.from < first.from
        ? EditorSelection.single(first.to, last.from)
        : EditorSelection.single(first.from, Math.max(first.to, last.to));
    },
    update({ docChanged, changes }) {
      if (docChanged) pressed = changes.mapPos(pressed);
      return docChanged;
    },
  };
});

/** Hidden marks may lie between it and the position. */
function getSeenWord(state: EditorState, position: number): SourceRange | null {
  let word = state.wordAt(position);
  state.field(markdownProjectionField).atomicRanges.between(position, position, (from, to) => {
    word ??= state.wordAt(position === from ? to : from);
  });
  return word;
}

function getSeenLine(state: EditorState, position: number): SourceRange {
  const line = state.doc.lineAt(position);
  return { from: getHiddenLineStart(state, line), to: line.to };
}
