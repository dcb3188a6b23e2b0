import type { ChangeSpec, EditorState, TransactionSpec } from '@codemirror/state';
import type { SyntaxNode } from '@lezer/common';
import { closestNode, readTreeAround } from '../syntax/closest-node.ts';

/**
 * Puts the numbers of the lists that an edit touches in order, in the same step as the edit. A list keeps its first
 * number, or gets the given one, and no other list changes.
 */
export function withOrderedNumbers(
  state: EditorState,
  edit: TransactionSpec,
  firstNumber?: number,
): TransactionSpec {
  const edited = state.update(edit);
  const changes: ChangeSpec[] = [];
  const seen = new Set<number>();
  edited.changes.iterChangedRanges((_, __, from, to) => {
    const { doc } = edited.state;
    for (const position of [from, to, Math.min(doc.length, doc.lineAt(to).to + 1)]) {
      const list = findOrderedList(edited.state, position);
      if (!list || seen.has(list.from)) continue;
      seen.add(list.from);
      changes.push(...getOrderedListRenumberChanges(edited.state, list, firstNumber));
    }
  });
  if (changes.length === 0) return edit;
  const numbering = edited.state.changes(changes);
  return {
    ...edit,
    changes: edited.changes.compose(numbering),
    selection: edited.newSelection.map(numbering, 1),
  };
}

/** The innermost one around the position. */
function findOrderedList(state: EditorState, position: number): SyntaxNode | null {
  return closestNode(
    readTreeAround(state, position).resolveInner(position, -1),
    ({ name }) => name === 'OrderedList',
  );
}

function getOrderedListRenumberChanges(
  state: EditorState,
  list: SyntaxNode,
  firstNumber?: number,
): readonly ChangeSpec[] {
  const changes: ChangeSpec[] = [];
  let number = firstNumber === undefined ? null : firstNumber - 1;
  for (const item of list.getChildren('ListItem')) {
    const mark = item.getChild('ListMark');
    if (!mark) continue;
    const digits = state.doc.sliceString(mark.from, mark.to - 1);
    number = number === null ? Number.parseInt(digits) : number + 1;
    if (Number.parseInt(digits) !== number) {
      changes.push({ from: mark.from, to: mark.to - 1, insert: String(number) });
    }
  }
  return changes;
}
