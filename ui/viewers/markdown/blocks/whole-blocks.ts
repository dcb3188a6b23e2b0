import { syntaxTree } from '@codemirror/language';
import { EditorState, type ChangeSpec, type Extension, type Text, type Transaction } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import type { SourceRange } from '../contract/elements.ts';
import { embeddedEdit } from '../contract/embedded-edit.ts';
import { markdownAddedLines, noteLineBreaks } from './added-lines.ts';
import { beforeWriting, withNextLetter } from './before-writing.ts';
import { getDrawnBlocks } from './block-edges.ts';

/** Fields of blocks may do more, and whoever replaces words or moves the item that a block belongs to. */
function isKey(transaction: Transaction): boolean {
  const mayChange =
    transaction.annotation(embeddedEdit) === true ||
    ['input.replace', 'input.items'].some((event) => transaction.isUserEvent(event));
  const events = ['input', 'delete', 'move'];
  return transaction.docChanged && !mayChange && events.some((event) => transaction.isUserEvent(event));
}

/**
 * Nobody sees the lines of a drawn block, and one letter more in them may turn all text below into code. So whatever a key
 * does beside it gets a line of its own, and a key that would change a part of it does nothing.
 */
const wholeBlocks = EditorState.transactionFilter.of((transaction) => {
  if (!isKey(transaction)) return transaction;
  const { startState, changes, newDoc } = transaction;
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
  return [transaction, { changes: breakLines(separators), sequential: true }];
});

const breakLines = (places: Iterable<number>): readonly ChangeSpec[] =>
  Array.from(places, (from) => ({ from, insert: '\n' }));

/**
 * Text that comes right above a rule would make a heading of both, and right below a table it would be one more row. So the
 * empty line between them stays.
 */
const blocksApart = EditorState.transactionFilter.of((transaction) => {
  if (!isKey(transaction)) return transaction;
  const { startState, changes, newDoc } = transaction;
  const separators = new Set<number>();
  changes.iterChangedRanges((changedFrom, changedTo) => {
    for (const block of getDrawnBlocks(startState, changedFrom - 1, changedTo + 1)) {
      const from = changes.mapPos(block.from, 1);
      const to = changes.mapPos(block.to, -1);
      if (to - from !== block.to - block.from) continue;
      const { doc } = startState;
      const isJoined = (step: 1 | -1) =>
        readBeside(doc, block, step) === '' && readBeside(newDoc, { from, to }, step) !== '';
      if (isJoined(-1) && !isSameBlock(transaction, block)) separators.add(from);
      if (!isJoined(1)) continue;
      const isTable = getKind(startState, block) === 'Table'; // what begins like a row is meant as one
      const fits = isTable
        ? readBeside(newDoc, { from, to }, 1).startsWith('|')
        : isSameBlock(transaction, block);
      if (!fits) separators.add(to);
    }
  });
  if (separators.size === 0) return transaction;
  return [transaction, { changes: breakLines(separators), sequential: true }];
});

/** The line above or below, without the space and the quote signs at its ends. */
function readBeside(doc: Text, { from, to }: SourceRange, step: 1 | -1): string {
  const number = doc.lineAt(step > 0 ? to : from).number + step;
  return number < 1 || number > doc.lines ? '' : doc.line(number).text.replace(/^[\s>]+/, '');
}

/** The parser decides what the block would be; it is asked only here, since that costs a whole state. */
function isSameBlock({ startState, state, changes }: Transaction, block: SourceRange): boolean {
  const range = { from: changes.mapPos(block.from, 1), to: changes.mapPos(block.to, -1) };
  return getKind(startState, block) === getKind(state, range);
}

/** Of the outermost syntax that fills the range. */
function getKind(state: EditorState, { from, to }: SourceRange): string | null {
  let kind: string | null = null;
  for (let node = syntaxTree(state).resolveInner(to, -1); node.from >= from && node.to <= to;) {
    if (node.to === to) kind = node.name;
    if (!node.parent) break;
    node = node.parent;
  }
  return kind;
}

/** An input method would lose its word if the empty line came only with that. */
function makeEmptyLine({ state, dispatch }: EditorView, letter = 'x'): boolean {
  const { main, ranges } = state.selection;
  const { from, to } = state.doc.lineAt(main.head);
  const isFree = main.empty && ranges.length === 1 && from === to;
  if (!isFree || getDrawnBlocks(state, from - 1, to + 1).length === 0) return false;
  const written = state.update(state.replaceSelection(letter), { userEvent: 'input.type' });
  const above = written.newSelection.main.head - letter.length - from;
  const lines = written.newDoc.length - letter.length - state.doc.length;
  if (lines === 0) return false;
  dispatch({
    changes: { from, insert: '\n'.repeat(lines) },
    effects: noteLineBreaks(from, lines),
    selection: { anchor: from + above },
    annotations: withNextLetter(),
    userEvent: 'input.type',
  });
  return true;
}

export const markdownWholeBlocks: Extension = [
  markdownAddedLines,
  blocksApart,
  wholeBlocks,
  beforeWriting(makeEmptyLine),
];
