import { isolateHistory } from '@codemirror/commands';
import { EditorSelection, type EditorState, type TransactionSpec } from '@codemirror/state';
import type { Command } from '@codemirror/view';
import { withOrderedNumbers } from '../editing/renumber-lists.ts';
import { getMarkdownMovableBlockGroup, type MarkdownMovableBlockGroup } from './movable-blocks.ts';

/**
 * Puts a block before the sibling number `boundary`, or behind the last one. Whole lines move, with the selection in
 * them; a blank line comes between neighbours that would run into each other.
 */
export function buildMarkdownBlockMoveTransaction(
  state: EditorState,
  { blocks, sourceIndex, areItems, firstNumber }: MarkdownMovableBlockGroup,
  boundary: number,
  userEvent = 'move.block.drop',
): TransactionSpec | null {
  const isNoop = boundary === sourceIndex || boundary === sourceIndex + 1;
  if (state.readOnly || isNoop || boundary < 0 || boundary > blocks.length) return null;
  const isUp = boundary < sourceIndex;
  const block = blocks[sourceIndex]!;
  const text = state.doc.sliceString(block.from, block.to);
  /** Between two neighbours; empty at the ends. */
  const readGap = (index: number) =>
    index > 0 && index < blocks.length
      ? state.doc.sliceString(blocks[index - 1]!.to, blocks[index]!.from)
      : '';
  /** What a gap that stays lacks of a blank line: it will lie between others. */
  const widen = (index: number) => (!areItems && readGap(index).length === 1 ? '\n' : '');
  const taken = isUp ? sourceIndex : sourceIndex + 1;
  const separator = readGap(taken) + widen(taken);
  const target = isUp ? blocks[boundary]!.from : blocks[boundary - 1]!.to;
  const changes = state.changes(
    isUp
      ? [
          { from: target, insert: widen(boundary) + text + separator },
          { from: blocks[sourceIndex - 1]!.to, to: block.to, insert: widen(sourceIndex + 1) },
        ]
      : [
          { from: block.from, to: blocks[sourceIndex + 1]!.from, insert: widen(sourceIndex) },
          { from: target, insert: separator + text + widen(boundary) },
        ],
  );
  const movedFrom = changes.mapPos(target, -1) + (isUp ? widen(boundary) : separator).length;
  const ranges = state.selection.ranges.map((range) =>
    range.from >= block.from && range.to <= block.to
      ? EditorSelection.range(range.anchor - block.from + movedFrom, range.head - block.from + movedFrom)
      : range.map(changes),
  );
  const move = {
    changes,
    selection: EditorSelection.create(ranges, state.selection.mainIndex),
    annotations: isolateHistory.of('full'),
    scrollIntoView: true,
    userEvent,
  };
  return firstNumber === null ? move : withOrderedNumbers(state, move, firstNumber);
}

/** Changes places with the block above or below. */
export function moveMarkdownBlock(direction: 'up' | 'down'): Command {
  return (view) => {
    const { state } = view;
    const group = view.composing ? null : getMarkdownMovableBlockGroup(state, state.selection.main.head);
    if (!group) return false;
    const boundary = group.sourceIndex + (direction === 'up' ? -1 : 2);
    const move = buildMarkdownBlockMoveTransaction(state, group, boundary, 'move.block.keyboard');
    if (!move) return false;
    view.dispatch(move);
    return true;
  };
}

/** Several blocks go by letting the one above or below change sides. False where no several are selected. */
export function moveSelectedMarkdownBlocks(direction: 'up' | 'down'): Command {
  return ({ state, dispatch }) => {
    const { from, to } = state.selection.main;
    const text = state.sliceDoc(from, to);
    const [anchor, head] = [to - text.trimStart().length, from + text.trimEnd().length];
    const first = getMarkdownMovableBlockGroup(state, anchor);
    const last = getMarkdownMovableBlockGroup(state, head);
    const areSiblings = first && last && first.blocks[0]!.from === last.blocks[0]!.from;
    if (!areSiblings || first.sourceIndex === last.sourceIndex) return false;
    const [sourceIndex, boundary] =
      direction === 'up'
        ? [first.sourceIndex - 1, last.sourceIndex + 1]
        : [last.sourceIndex + 1, first.sourceIndex];
    if (!first.blocks[sourceIndex]) return true;
    // A line break behind the last one would take in what comes there.
    const selected = state.update({ selection: { anchor, head } }).state;
    const group = { ...first, sourceIndex };
    const move = buildMarkdownBlockMoveTransaction(selected, group, boundary, 'move.block.keyboard');
    if (move) dispatch(move);
    return true;
  };
}
