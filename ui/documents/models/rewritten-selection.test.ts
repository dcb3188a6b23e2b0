/*
 * Replaces a whole text around a selected word, then undoes and redoes that, and expects a caret
 * behind the new text both times.
 */
import { history, redo, undo } from '@codemirror/commands';
import { EditorState, type Transaction } from '@codemirror/state';
import { expect, test } from 'vitest';
import { keepRewrittenTextUnselected } from './rewritten-selection.ts';

test('what others write in the place of a selected word is not selected, also when it comes again', () => {
  // Patches a prototype, so it holds for every editor state in this process from here on.
  keepRewrittenTextUnselected();
  let state = EditorState.create({
    doc: 'one two three',
    selection: { anchor: 4, head: 7 },
    extensions: history(),
  });
  const dispatch = (transaction: Transaction) => void ({ state } = transaction);
  // `Other words` has 11 characters, hence a caret at 11.
  dispatch(state.update({ changes: { from: 0, to: 13, insert: 'Other words' } }));
  const places = [state.selection.main.toJSON()];
  undo({ state, dispatch });
  redo({ state, dispatch });
  places.push(state.selection.main.toJSON());
  expect(places).toEqual([
    { anchor: 11, head: 11 },
    { anchor: 11, head: 11 },
  ]);
});
