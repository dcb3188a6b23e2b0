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

/** One place for the eye is one place for the caret. */
export const markdownVisibleCarets = EditorState.transactionFilter.of((transaction) => {
  const { startState: state, newSelection, selection, docChanged } = transaction;
  if (!selection || docChanged) return transaction; // who types knows where
  const ranges = newSelection.ranges.map((range) => {
    if (!range.empty) return range;
    const start = getHiddenLineStart(state, state.doc.lineAt(range.head));
    return range.head < start ? EditorSelection.cursor(start, 1, undefined, range.goalColumn) : range;
  });
  const isSame = ranges.every((range, index) => range === newSelection.ranges[index]);
  if (isSame) return transaction;
  return [
    transaction,
    { selection: EditorSelection.create(ranges, newSelection.mainIndex), sequential: true },
  ];
});
