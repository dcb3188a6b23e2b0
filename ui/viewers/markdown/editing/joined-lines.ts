import { EditorState, type ChangeSpec, type Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { isWritingKey } from '../blocks/block-edges.ts';
import { getHiddenLineStart } from '../live-preview/visible-carets.ts';

/*
 * A selection may end where a line begins. To the eye that line has no part in it, and its marks are hidden: within a line
 * they would be text.
 */

/** Where two lines become one, the second comes without its marks. */
const joinedLines = EditorState.transactionFilter.of((transaction) => {
  const { startState, changes, newDoc, docChanged } = transaction;
  if (!docChanged || !transaction.isUserEvent('delete')) return transaction;
  const marks: ChangeSpec[] = [];
  changes.iterChanges((from, to, _, newTo) => {
    const line = startState.doc.lineAt(to);
    const textFrom = getHiddenLineStart(startState, line);
    const isJoined = from < line.from && newDoc.lineAt(newTo).from < newTo;
    if (isJoined && to < textFrom) marks.push({ from: newTo, to: newTo + textFrom - to });
  });
  return marks.length === 0 ? transaction : [transaction, { changes: marks, sequential: true }];
});

/** What is typed over whole lines takes the place of their text, and runs into no line below. */
function keepLineBelow({ state, dispatch }: EditorView): void {
  const { doc, selection } = state;
  const { from, to } = selection.main;
  const line = doc.lineAt(to);
  if (selection.ranges.length > 1 || from >= line.from) return;
  const textFrom = getHiddenLineStart(state, line);
  if (to > textFrom) return;
  const areWhole = from <= getHiddenLineStart(state, doc.lineAt(from));
  const head = areWhole ? from + doc.sliceString(from, line.from).trimEnd().length : textFrom;
  if (head !== to) dispatch({ selection: { anchor: from, head } });
}

export const markdownJoinedLines: Extension = [
  joinedLines,
  EditorView.domEventHandlers({
    keydown(event, view) {
      if (isWritingKey(event)) keepLineBelow(view);
      return false;
    },
  }),
];
