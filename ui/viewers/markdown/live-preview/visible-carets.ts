import { EditorSelection, EditorState, type Line } from '@codemirror/state';
import { findDrawnBlock, findTextStart } from '../blocks/block-edges.ts';
import type { SourceRange } from '../contract/elements.ts';
import { markdownRevealedSourceEffect } from '../contract/revealed-source.ts';
import { markdownProjectionField } from './projection.ts';
import { LINE_SYNTAX } from './widgets.ts';

/** Where the text of a line begins for the eye: behind the markers that are hidden at its start. */
export function getHiddenLineStart(state: EditorState, line: Line): number {
  const markers: SourceRange[] = [];
  const { atomicRanges } = state.field(markdownProjectionField, false) ?? {};
  atomicRanges?.between(line.from, line.to, (from, to, { spec }) => {
    if (LINE_SYNTAX.has(spec.syntax)) markers.push({ from, to });
  });
  let start = line.from;
  for (const { from, to } of markers.toSorted((one, other) => one.from - other.from)) {
    if (from === start) start = to;
  }
  return start;
}

/** In what stands before a drawn block in its quote or item, one sees the caret at the edge of the block. */
function leaveBlockPrefix(state: EditorState, position: number): number {
  const block = findDrawnBlock(state, position);
  if (!block || position === block.to) return position;
  return position <= findTextStart(state, block.from) ? block.from : position;
}

/** One place for the eye is one place for the caret. What somebody selects in a line is what one sees of it. */
export const markdownVisibleCarets = EditorState.transactionFilter.of((transaction) => {
  const { startState: state, newSelection, selection, docChanged, effects } = transaction;
  const isOpening = effects.some((effect) => effect.is(markdownRevealedSourceEffect));
  if (!selection || docChanged || isOpening) return transaction; // who types or opens a source knows where
  const isByHand = transaction.isUserEvent('select');
  const ranges = newSelection.ranges.map((given) => {
    const [from, to] = [given.anchor, given.head].map((position) => leaveBlockPrefix(state, position));
    const isSeen = from === given.anchor && to === given.head;
    const range = isSeen ? given : EditorSelection.range(from!, to!, given.goalColumn);
    const line = state.doc.lineAt(range.from);
    const isAll = range.anchor === 0 && range.head === state.doc.length;
    const isWithinLine = isByHand && range.to <= line.to && !isAll;
    const start = range.empty || isWithinLine ? getHiddenLineStart(state, line) : 0;
    if (range.from >= start) return range;
    const [anchor, head] = [Math.max(range.anchor, start), Math.max(range.head, start)];
    return anchor === head
      ? EditorSelection.cursor(start, 1, undefined, range.goalColumn)
      : EditorSelection.range(anchor, head, range.goalColumn);
  });
  const isSame = ranges.every((range, index) => range === newSelection.ranges[index]);
  if (isSame) return transaction;
  return [
    transaction,
    { selection: EditorSelection.create(ranges, newSelection.mainIndex), sequential: true },
  ];
});
