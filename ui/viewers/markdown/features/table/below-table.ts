import { ensureSyntaxTree, syntaxTree } from '@codemirror/language';
import { Prec } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { findDrawnBlock } from '../../blocks/block-edges.ts';
import { closestNode } from '../../syntax/closest-node.ts';

const COMPOSING_KEY = 229;
const MAX_WAIT_MS = 50;

/** Text right below a table would be one more row of it for everybody else. So a blank line comes between them. */
function keepApart(view: EditorView): void {
  const { state } = view;
  const { main, ranges } = state.selection;
  const { from, text } = state.doc.lineAt(main.head);
  const isFree = main.empty && ranges.length === 1 && text === '' && from > 0 && !state.readOnly;
  if (!isFree || !findDrawnBlock(state, from - 1)) return;
  const tree = ensureSyntaxTree(state, from, MAX_WAIT_MS) ?? syntaxTree(state); // the parser may lag behind
  const above = tree.resolveInner(from - 1, -1);
  if (!closestNode(above, ({ name }) => name === 'Table')) return;
  view.dispatch({
    changes: { from, insert: '\n' },
    selection: { anchor: from + 1 },
    userEvent: 'input',
  });
}

/** After the editor has given the letter a line of its own. */
export const textBelowTable = Prec.high(
  EditorView.domEventHandlers({
    keydown({ key, keyCode, ctrlKey, metaKey }, view) {
      const isCharacter = key.length === 1 && key !== '|' && !ctrlKey && !metaKey;
      if (isCharacter || keyCode === COMPOSING_KEY) keepApart(view);
      return false;
    },
    paste(_, view) {
      keepApart(view);
      return false;
    },
  }),
);
