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
  { blocks, sourceIndex, firstNumber }: MarkdownMovableBlockGroup,
  boundary: number,
  userEvent = 'move.drop',
): TransactionSpec | null {
  const isNoop = boundary === sourceIndex || boundary === sourceIndex + 1;
  if (state.readOnly || isNoop || boundary < 0 || boundary > blocks.length) return null;
  const isUp = boundary < sourceIndex;
  const block = blocks[sourceIndex]!;
  const neighbour = blocks[isUp ? sourceIndex - 1 : sourceIndex + 1]!;
  const text = state.doc.sliceString(block.from, block.to);
  const gap = isUp
    ? state.doc.sliceString(neighbour.to, block.from)
    : state.doc.sliceString(block.to, neighbour.from);
  const isList = firstNumber !== null || /^\s*[-*+]\s/.test(text);
  const separator = isList || gap.length > 1 ? gap : '\n\n';
  const target = isUp ? blocks[boundary]!.from : blocks[boundary - 1]!.to;
  const changes = state.changes(
    isUp
      ? [
          { from: target, insert: text + separator },
          { from: neighbour.to, to: block.to },
        ]
      : [
          { from: block.from, to: neighbour.from },
          { from: target, insert: separator + text },
        ],
  );
  const movedFrom = changes.mapPos(target, -1) + (isUp ? 0 : separator.length);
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
