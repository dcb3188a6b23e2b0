/*
 * Deletes or passes a word as it looks while Markdown marks are hidden, even where they split it
 * or stand between it and the caret. Both commands ask for the word's pieces on the caret's line,
 * and return false when no mark is in the way, so that the next binding for the key can act.
 */
import type { ChangeSpec, EditorState } from '@codemirror/state';
import { Direction, type Command } from '@codemirror/view';
import type { SourceRange } from '../contract/elements.ts';
import { markdownProjectionField } from '../live-preview/projection.ts';
import { LINE_SYNTAX } from '../live-preview/widgets.ts';
import { getMarkdownPlansInRange } from '../plans/plans-in-range.ts';

/**
 * A run of letters, digits and underscores, or a run of other signs: from the end of "foo.bar" the
 * last word is "bar". Blanks between word and caret belong to the match and go with it.
 */
const WORD = String.raw`(?:[\p{L}\p{M}\p{N}_]+|[^\p{L}\p{M}\p{N}_\s]+)`;
const LAST_WORD = new RegExp(String.raw`${WORD}\s*$`, 'u');
const FIRST_WORD = new RegExp(String.raw`^\s*${WORD}`, 'u');

/** Deletes a word as it is seen. Hidden marks stay around what is left between them, and go with the last word. */
export function deleteSeenWord(direction: 'backward' | 'forward'): Command {
  return ({ state, dispatch }) => {
    const { main, ranges } = state.selection;
    if (state.readOnly || ranges.length > 1 || !main.empty) return false;
    const seen = findWordBehindMarks(state, main.head, direction);
    const [first, last] = [seen.at(0), seen.at(-1)];
    if (!first || !last) return false;
    const from = Math.min(first.from, main.head);
    const to = Math.max(last.to, main.head);
    // A format goes when its whole content does. With the caret at 11 and a bold word at 6 to 9,
    // whose marks reach from 4 to 11, the span is 6 to 11 and all of 4 to 11 is deleted.
    const emptied = getMarkdownPlansInRange(state, from, to).flatMap(({ plan }) => {
      if (plan.presentation !== 'inlineMark') return [];
      const { contentRange, sourceRange } = plan;
      return contentRange.from >= from && contentRange.to <= to ? [sourceRange] : [];
    });
    const changes = state.changes(joinRanges([...seen, ...emptied]));
    const selection = { anchor: changes.mapPos(direction === 'backward' ? first.from : main.head, -1) };
    dispatch(state.update({ changes, selection, scrollIntoView: true, userEvent: `delete.${direction}` }));
    return true;
  };
}

/** Passes a word as it is seen. By itself the editor would stop at its hidden marks, and seem not to move. */
export function moveBySeenWord(arrow: 'ArrowLeft' | 'ArrowRight', isSelecting: boolean): Command {
  return (view) => {
    const { main, ranges } = view.state.selection;
    if (ranges.length > 1 || (!main.empty && !isSelecting)) return false;
    const isForward = (arrow === 'ArrowRight') === (view.textDirectionAt(main.head) === Direction.LTR);
    const seen = findWordBehindMarks(view.state, main.head, isForward ? 'forward' : 'backward');
    const head = isForward ? seen.at(-1)?.to : seen[0]?.from;
    if (head === undefined) return false;
    const selection = { anchor: isSelecting ? main.anchor : head, head };
    view.dispatch({ selection, scrollIntoView: true, userEvent: 'select' });
    return true;
  };
}

/** Empty where no marks are in the way. */
function findWordBehindMarks(
  state: EditorState,
  caret: number,
  direction: 'backward' | 'forward',
): readonly SourceRange[] {
  const seen = findSeenWord(state, caret, direction);
  // A single piece that touches the caret needs no help. One with a mark between it and the caret
  // does, and so do several pieces.
  const isBesideCaret = direction === 'backward' ? seen[0]?.to === caret : seen[0]?.from === caret;
  return seen.length === 1 && isBesideCaret ? [] : seen;
}

/** Its pieces between hidden marks. Empty where the line ends, or where a picture is next. */
function findSeenWord(state: EditorState, caret: number, direction: 'backward' | 'forward'): SourceRange[] {
  const isBackward = direction === 'backward';
  const line = state.doc.lineAt(caret);
  let [start, end] = isBackward ? [line.from, caret] : [caret, line.to];
  const hidden: SourceRange[] = [];
  state.field(markdownProjectionField, false)?.atomicRanges.between(start, end, (from, to, { spec }) => {
    if (spec.syntax === 'escape' || from >= end || to <= start) return; // who deletes a sign means its backslash, too
    // A mark within the line is skipped, and the word may go on behind it. Anything else is a
    // wall: the span begins after it or ends before it.
    if (spec.syntax && !LINE_SYNTAX.has(spec.syntax)) hidden.push({ from, to });
    else if (isBackward) start = Math.min(to, end);
    else end = Math.max(from, start);
  });
  const pieces: SourceRange[] = [];
  let position = start;
  // The empty range at the end closes the last piece. Marks collected before a wall narrowed the
  // span may lie outside of it and must add nothing.
  for (const { from, to } of [...hidden, { from: end, to: end }]) {
    if (from > position && position < end) pieces.push({ from: position, to: Math.min(from, end) });
    position = Math.max(position, to);
  }
  const text = pieces.map(({ from, to }) => state.doc.sliceString(from, to)).join('');
  const word = (isBackward ? LAST_WORD : FIRST_WORD).exec(text);
  if (!word) return [];
  const found: SourceRange[] = [];
  let offset = 0;
  for (const piece of pieces) {
    // The match counts in the joined text, where this piece begins at offset. With pieces 0 to 4
    // and 6 to 9 and a word at 4 to 7, the first gives nothing and the second 6 to 9.
    const from = piece.from + Math.max(0, word.index - offset);
    const to = Math.min(piece.to, piece.from + word.index + word[0].length - offset);
    if (from < to) found.push({ from, to });
    offset += piece.to - piece.from;
  }
  return found;
}

/**
 * A format's range can cover pieces of the word: 4 to 5, 7 to 8 and 2 to 7 become 2 to 8.
 */
function joinRanges(ranges: readonly SourceRange[]): readonly ChangeSpec[] {
  const joined: { from: number; to: number }[] = [];
  for (const { from, to } of ranges.toSorted((one, other) => one.from - other.from)) {
    const last = joined.at(-1);
    if (last && from <= last.to) last.to = Math.max(last.to, to);
    else joined.push({ from, to });
  }
  return joined;
}
