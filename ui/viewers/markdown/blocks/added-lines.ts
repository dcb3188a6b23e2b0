import { EditorState, MapMode, StateEffect, StateField, type Extension } from '@codemirror/state';

/*
 * What is written at the edge of a block gets a line of its own. When all of it is deleted again, that line goes as well:
 * else the file would have changed for nothing.
 */

/** The positions of the line breaks that have just come into the text for that. */
const addedLineBreaks = StateEffect.define<readonly number[]>();

/** As long as the caret stays in the line. */
const lineBreaks = StateField.define<readonly number[]>({
  create: () => [],
  update(before, { effects, changes, state, selection, docChanged }) {
    const added = effects.find((effect) => effect.is(addedLineBreaks));
    if (added) return added.value;
    if (before.length === 0 || (!docChanged && !selection)) return before;
    const line = state.doc.lineAt(state.selection.main.head);
    return before
      .map((position) => changes.mapPos(position, 1, MapMode.TrackAfter))
      .filter((position) => position !== null)
      .filter((position) => position === line.from - 1 || position === line.to);
  },
});

const linesLeaveWithText = EditorState.transactionFilter.of((transaction) => {
  const { startState, changes, newDoc, newSelection } = transaction;
  const added = startState.field(lineBreaks);
  if (added.length === 0 || !transaction.docChanged || !transaction.isUserEvent('delete')) return transaction;
  const line = newDoc.lineAt(newSelection.main.head);
  const left = added.map((position) => changes.mapPos(position, 1, MapMode.TrackAfter));
  if (line.length > 0 || left.includes(null)) return transaction;
  return [transaction, { changes: left.map((from) => ({ from: from!, to: from! + 1 })), sequential: true }];
});

export const markdownAddedLines: Extension = [lineBreaks, linesLeaveWithText];

/** For a number of line breaks in a row. */
export function noteLineBreaks(from: number, count: number): StateEffect<readonly number[]> {
  return addedLineBreaks.of(Array.from({ length: count }, (_, index) => from + index));
}
