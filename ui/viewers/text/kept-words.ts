import { EditorState, Prec, type Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';

/** Words that would go although nobody has cut them out. */
export const keptWords: Extension = Prec.lowest([
  EditorView.domEventHandlers({
    // A picture, or an empty clipboard, would take the place of the selected words with nothing.
    paste: ({ clipboardData }) =>
      clipboardData !== null && !['text/plain', 'text/uri-list'].some((type) => clipboardData.getData(type)),
    // Who drags a word into another field, such as that for searching, would take it out of the text.
    beforeinput: ({ inputType }) => inputType === 'deleteByDrag',
  }),
  // What is dropped would stay marked, and go with the next letter.
  EditorState.transactionFilter.of((transaction) => {
    if (!transaction.isUserEvent('input.drop') && !transaction.isUserEvent('move.drop')) return transaction;
    return [transaction, { selection: { anchor: transaction.newSelection.main.to }, sequential: true }];
  }),
]);
