import { EditorState, type TransactionSpec } from '@codemirror/state';
import { embeddedEdit } from '../contract/embedded-edit.ts';
import { getDrawnBlocks } from './block-edges.ts';

/**
 * Nobody sees the lines of a drawn block, and one letter more in them may turn all text below into code. So whatever a key
 * does beside it gets a line of its own, and a key that would change a part of it does nothing. Its own fields may do
 * more, and whoever replaces words or moves the item that it belongs to.
 */
export const markdownWholeBlocks = EditorState.transactionFilter.of((transaction) => {
  const { startState, changes, newDoc, docChanged } = transaction;
  const isKey = ['input', 'delete', 'move'].some((event) => transaction.isUserEvent(event));
  const mayChange =
    transaction.annotation(embeddedEdit) === true ||
    ['input.replace', 'input.items'].some((event) => transaction.isUserEvent(event));
  if (!docChanged || !isKey || mayChange) return transaction;
  const separators = new Set<number>();
  let areWhole = true;
  changes.iterChangedRanges((changedFrom, changedTo) => {
    for (const block of getDrawnBlocks(startState, changedFrom, changedTo)) {
      if (changedFrom <= block.from && block.to <= changedTo) continue; // something takes its place
      const from = changes.mapPos(block.from, 1);
      const to = changes.mapPos(block.to, -1);
      const left = from < to ? newDoc.sliceString(from, to) : '';
      if (left.trim() === '') continue; // it goes as a whole
      areWhole &&= left === startState.doc.sliceString(block.from, block.to);
      if (newDoc.lineAt(from).from < from) separators.add(from);
      if (newDoc.lineAt(to).to > to) separators.add(to);
    }
  });
  if (!areWhole) return [];
  if (separators.size === 0) return transaction;
  const separate: TransactionSpec = {
    changes: Array.from(separators, (from) => ({ from, insert: '\n' })),
    sequential: true,
  };
  return [transaction, separate];
});
