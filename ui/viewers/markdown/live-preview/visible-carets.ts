import { EditorSelection, EditorState, type Line } from '@codemirror/state';
import type { SourceRange } from '../contract/elements.ts';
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

/** One place for the eye is one place for the caret. What somebody selects in a line is what one sees of it. */
export const markdownVisibleCarets = EditorState.transactionFilter.of((transaction) => {
  const { startState: state, newSelection, selection, docChanged } = transaction;
  if (!selection || docChanged) return transaction; // who types knows where
  const isByHand = transaction.isUserEvent('select');
  const ranges = newSelection.ranges.map((range) => {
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
