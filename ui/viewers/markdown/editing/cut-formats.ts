import { EditorState, type ChangeSpec, type Extension } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { beforeWriting } from '../blocks/before-writing.ts';
import type { SourceRange } from '../contract/elements.ts';
import { markdownProjectionField } from '../live-preview/projection.ts';
import { getMarkdownPlansInRange } from '../plans/plans-in-range.ts';

/*
 * Who selects a part of a bold word together with what stands beside it has not seen the marks between them. Without one of
 * its marks, the other would stand in the text.
 */

interface CutFormat {
  /** Hidden in the selection. */
  readonly cut: SourceRange;
  /** Outside of it. */
  readonly other: SourceRange;
  readonly isEmptied: boolean;
}

function findCutFormats(state: EditorState, from: number, to: number): readonly CutFormat[] {
  const found: CutFormat[] = [];
  if (from === to) return found;
  /** Marks around what goes as a whole go with it, from the inside out. */
  let [emptiedFrom, emptiedTo] = [from, to];
  const holds = (range: SourceRange) => from <= range.from && range.to <= to;
  for (const { plan } of getMarkdownPlansInRange(state, from, to).toReversed()) {
    if (plan.presentation !== 'inlineMark') continue;
    const { sourceRange, contentRange } = plan;
    const opening = { from: sourceRange.from, to: contentRange.from };
    const closing = { from: contentRange.to, to: sourceRange.to };
    if (holds(opening) === holds(closing)) continue;
    const [cut, other] = holds(opening) ? [opening, closing] : [closing, opening];
    const isMeant = cut.from <= from && to <= cut.to;
    if (isMeant || !isHidden(state, cut)) continue;
    const isEmptied = emptiedFrom <= contentRange.from && contentRange.to <= emptiedTo;
    if (isEmptied) {
      emptiedFrom = Math.min(emptiedFrom, other.from);
      emptiedTo = Math.max(emptiedTo, other.to);
    }
    found.push({ cut, other, isEmptied });
  }
  return found.toSorted((one, next) => one.cut.from - next.cut.from);
}

function isHidden(state: EditorState, { from, to }: SourceRange): boolean {
  let isFound = false;
  state.field(markdownProjectionField, false)?.atomicRanges.between(from, to, (start, end) => {
    isFound ||= start < to && end > from;
  });
  return isFound;
}

function readMarks({ doc }: EditorState, formats: readonly CutFormat[]): string {
  return formats.map(({ cut }) => doc.sliceString(cut.from, cut.to)).join('');
}

/** The marks stay around what is left, and go with the last letter between them. */
const cutFormats = EditorState.transactionFilter.of((transaction) => {
  const { startState, changes, docChanged } = transaction;
  const isPasted = transaction.isUserEvent('input.paste');
  if (!docChanged || !(isPasted || transaction.isUserEvent('delete'))) return transaction;
  const mended: ChangeSpec[] = [];
  changes.iterChanges((from, to, _, newTo, { lines }) => {
    const formats = lines > 1 ? [] : findCutFormats(startState, from, to);
    const kept = formats.filter(({ isEmptied }) => isPasted || !isEmptied);
    if (kept.length > 0) mended.push({ from: newTo, insert: readMarks(startState, kept) });
    for (const format of formats) {
      const { from: start, to: end } = format.other;
      if (!kept.includes(format))
        mended.push({ from: changes.mapPos(start, 1), to: changes.mapPos(end, -1) });
    }
  });
  return mended.length === 0 ? transaction : [transaction, { changes: mended, sequential: true }];
});

/** What is typed over them looks like their first letter. So they go before it comes, all but the marks. */
function makeRoomInFormats({ state, dispatch }: EditorView): boolean {
  const { main, ranges } = state.selection;
  const formats = ranges.length > 1 || state.readOnly ? [] : findCutFormats(state, main.from, main.to);
  if (formats.length === 0) return false;
  const changes = { from: main.from, to: main.to, insert: readMarks(state, formats) };
  dispatch({ changes, selection: { anchor: main.from }, userEvent: 'input.type' });
  return true;
}

export const markdownCutFormats: Extension = [cutFormats, beforeWriting(makeRoomInFormats)];
