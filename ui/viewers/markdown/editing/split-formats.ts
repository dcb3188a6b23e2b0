import type { EditorState } from '@codemirror/state';
import type { Command } from '@codemirror/view';
import type { InlineMarkPlan } from '../contract/plans.ts';
import { isMarkdownDrawn } from '../live-preview/projection.ts';
import { getMarkdownPlansInRange } from '../plans/plans-in-range.ts';

/** From the inside out. */
function getFormatsAround(state: EditorState, caret: number): readonly InlineMarkPlan[] {
  if (!isMarkdownDrawn(state)) return [];
  return getMarkdownPlansInRange(state, caret, caret)
    .map(({ plan }) => plan)
    .filter((plan) => plan.presentation === 'inlineMark')
    .filter(({ sourceRange: { from, to } }) => from < caret && caret < to)
    .toReversed();
}

/** A new line begins outside of a format that ends or begins at the caret: no format ends with a space. */
export const leaveFormatAtEdge: Command = ({ state, dispatch }) => {
  const { main, ranges } = state.selection;
  if (!main.empty || ranges.length > 1 || state.readOnly) return false;
  let anchor = main.head;
  for (const { sourceRange, contentRange } of getFormatsAround(state, anchor)) {
    if (anchor >= contentRange.to) anchor = sourceRange.to;
    else if (anchor <= contentRange.from) anchor = sourceRange.from;
    else break;
  }
  if (anchor !== main.head) dispatch(state.update({ selection: { anchor } }));
  return false; // the key does more
};

/** What ends the formats around the caret, and begins them again in another block. */
export function readSplitMarks(state: EditorState, caret: number): { closing: string; opening: string } {
  let [closing, opening] = ['', ''];
  for (const { sourceRange, contentRange } of getFormatsAround(state, caret)) {
    closing += state.sliceDoc(contentRange.to, sourceRange.to);
    opening = state.sliceDoc(sourceRange.from, contentRange.from) + opening;
  }
  return { closing, opening };
}
