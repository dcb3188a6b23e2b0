import {
  ChangeSet,
  type ChangeDesc,
  type ChangeSpec,
  type EditorState,
  type Text,
  type TransactionSpec,
} from '@codemirror/state';
import type { SyntaxNode } from '@lezer/common';
import { closestNode, readTreeAround } from '../syntax/closest-node.ts';

const MOST_CHANGES = 100;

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
  const written = writeOn(edited.newDoc, edited.newSelection.main.head);
  const changes = edited.changes.compose(written);
  const { state: next } = state.update({ changes, filter: false });
  const { doc } = next;
  const numbers: ChangeSpec[] = [];
  const seen = new Set<number>();
  changes.iterChangedRanges((_, __, from, to) => {
    for (const position of [from, to, Math.min(doc.length, doc.lineAt(to).to + 1)]) {
      const list = findOrderedList(next, position);
      if (!list || seen.has(list.from)) continue;
      seen.add(list.from);
      numbers.push(...getOrderedListRenumberChanges(doc, list, written.invertedDesc, firstNumber));
    }
  });
  if (numbers.length === 0) return edit;
  const numbering = ChangeSet.of(numbers, edited.newDoc.length);
  return {
    ...edit,
    changes: edited.changes.compose(joinMany(numbering, edited.newDoc)),
    selection: edited.newSelection.map(numbering, 1),
  };
}

/**
 * The editor takes each position in the text past each change. With thousands of both that would be seconds, and no time
 * at all when they are one change that writes what stands between them once more.
 */
function joinMany(changes: ChangeSet, doc: Text): ChangeSet {
  let count = 0;
  let from = doc.length;
  let to = 0;
  changes.iterChangedRanges((start, end) => {
    count += 1;
    from = Math.min(from, start);
    to = Math.max(to, end);
  });
  if (count <= MOST_CHANGES) return changes;
  const insert = changes.apply(doc).slice(from, changes.mapPos(to, 1));
  return ChangeSet.of({ from, to, insert }, doc.length);
}

/** An item without a text takes over nothing of what stands below it; with the first letter it would. */
function writeOn(doc: Text, caret: number): ChangeSet {
  const { text, to } = doc.lineAt(caret);
  const isItem = caret === to && /[-*+.)\]]\s+$/.test(text);
  return ChangeSet.of(isItem ? { from: caret, insert: 'x' } : [], doc.length);
}

/** The innermost one around the position. */
function findOrderedList(state: EditorState, position: number): SyntaxNode | null {
  return closestNode(
    readTreeAround(state, position).resolveInner(position, -1),
    ({ name }) => name === 'OrderedList',
  );
}

/** @param origin Leads back to the text that gets the numbers. */
function getOrderedListRenumberChanges(
  doc: Text,
  list: SyntaxNode,
  origin: ChangeDesc,
  firstNumber?: number,
): readonly ChangeSpec[] {
  const changes: ChangeSpec[] = [];
  let number = firstNumber === undefined ? null : firstNumber - 1;
  for (const item of list.getChildren('ListItem')) {
    const mark = item.getChild('ListMark');
    if (!mark) continue;
    const digits = doc.sliceString(mark.from, mark.to - 1);
    number = number === null ? Number.parseInt(digits) : number + 1;
    if (Number.parseInt(digits) === number) continue;
    const [from, to] = [mark.from, mark.to - 1].map((position) => origin.mapPos(position));
    changes.push({ from: from!, to: to!, insert: String(number) });
  }
  return changes;
}
