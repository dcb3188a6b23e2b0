import { EditorState, type ChangeSpec, type Extension, type Text } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { beforeWriting, withNextLetter } from '../blocks/before-writing.ts';
import type { MarkdownElement, SourceRange } from '../contract/elements.ts';
import { markdownProjectionField } from '../live-preview/projection.ts';
import { getMarkdownPlansInRange, type IndexedMarkdownPlan } from '../plans/plans-in-range.ts';

/*
 * Who selects a part of a bold word together with what stands beside it has not seen the marks between them. Without one of
 * its marks, the other would stand in the text.
 */

interface CutFormat {
  /** In the selection. */
  readonly cut: SourceRange;
  /** Outside of it. */
  readonly other: SourceRange;
  readonly isEmptied: boolean;
}

/** Formats that begin or end within a text, but not both. */
export function findCutFormats(
  state: EditorState,
  from: number,
  to: number,
  concerns: (element: MarkdownElement, cut: SourceRange) => boolean,
): readonly CutFormat[] {
  const found: CutFormat[] = [];
  if (from === to) return found;
  /** Marks around what goes as a whole go with it, from the inside out. */
  let [emptiedFrom, emptiedTo] = [from, to];
  const holds = (range: SourceRange) => from <= range.from && range.to <= to;
  for (const { element, plan } of getPlansAtEnds(state, from, to).toReversed()) {
    if (plan.presentation !== 'inlineMark') continue;
    const { sourceRange, contentRange } = plan;
    const opening = { from: sourceRange.from, to: contentRange.from };
    const closing = { from: contentRange.to, to: sourceRange.to };
    if (holds(opening) === holds(closing)) continue;
    const [cut, other] = holds(opening) ? [opening, closing] : [closing, opening];
    const isMeant = cut.from <= from && to <= cut.to;
    if (isMeant || !concerns(element, cut)) continue;
    const isEmptied = emptiedFrom <= contentRange.from && contentRange.to <= emptiedTo;
    if (isEmptied) {
      emptiedFrom = Math.min(emptiedFrom, other.from);
      emptiedTo = Math.max(emptiedTo, other.to);
    }
    found.push({ cut, other, isEmptied });
  }
  return found.toSorted((one, next) => one.cut.from - next.cut.from);
}

/** All others lie inside or outside as a whole, and a long text has many. */
function getPlansAtEnds(state: EditorState, from: number, to: number): readonly IndexedMarkdownPlan[] {
  const first = getMarkdownPlansInRange(state, from, from);
  const isFirst = ({ element }: IndexedMarkdownPlan) =>
    first.some((other) => other.element.from === element.from && other.element.to === element.to);
  return [...first, ...getMarkdownPlansInRange(state, to, to).filter((plan) => !isFirst(plan))];
}

/** Marks that are seen are letters like any others. */
export function findHiddenCuts(state: EditorState, start: number, end: number): readonly CutFormat[] {
  return findCutFormats(state, start, end, (_, cut) => isHidden(state, cut));
}

/** Whoever selects what stands beside a bold word may also have got marks of the word, but none of its letters. */
export function skipMarksAtEnds(state: EditorState, selection: SourceRange): SourceRange {
  let { from, to } = selection;
  const formats = findHiddenCuts(state, from, to);
  for (const { cut, other } of formats) if (other.from < cut.from && cut.from === from) from = cut.to;
  for (const { cut, other } of formats.toReversed()) {
    if (other.from > cut.from && cut.to === to) to = cut.from;
  }
  return { from, to };
}

function isHidden(state: EditorState, { from, to }: SourceRange): boolean {
  let isFound = false;
  state.field(markdownProjectionField, false)?.atomicRanges.between(from, to, (start, end) => {
    isFound ||= start < to && end > from;
  });
  return isFound;
}

/** What ends and at once begins again goes on. */
function readMarks(
  { doc }: EditorState,
  formats: readonly CutFormat[],
): { closing: string; opening: string } {
  const closing: string[] = [];
  const opening: string[] = [];
  for (const { cut, other } of formats) {
    const mark = doc.sliceString(cut.from, cut.to);
    if (other.from < cut.from) closing.push(mark);
    else if (opening.length === 0 && closing.at(-1) === mark) closing.pop();
    else opening.push(mark);
  }
  return { closing: closing.join(''), opening: opening.join('') };
}

/** Where a format can begin or end: there it has no space. */
function skipSpace(doc: Text, position: number, direction: 1 | -1): number {
  const { from, text } = doc.lineAt(position);
  return direction > 0
    ? position + /^\s*/.exec(text.slice(position - from))![0].length
    : from + text.slice(0, position - from).trimEnd().length;
}

/** What comes in the place of a selection looks like its first letter. */
function staysWithText({ cut, other, isEmptied }: CutFormat): boolean {
  return !isEmptied || other.from < cut.from;
}

/** The marks stay around what is left, and go with the last letter between them. */
const cutFormats = EditorState.transactionFilter.of((transaction) => {
  const { startState, changes, newDoc, docChanged } = transaction;
  const isPasted = transaction.isUserEvent('input.paste');
  const isTaken = transaction.isUserEvent('delete') || transaction.isUserEvent('move.drop');
  if (!docChanged || !(isPasted || isTaken)) return transaction;
  const mended: ChangeSpec[] = [];
  changes.iterChanges((from, to, newFrom, newTo, { lines }) => {
    const formats = findHiddenCuts(startState, from, to);
    const kept = formats.filter((format) => (isPasted ? staysWithText(format) : !format.isEmptied));
    const { closing, opening } = readMarks(startState, kept);
    const isWord = isPasted && lines === 1;
    const end = isWord ? newTo : skipSpace(newDoc, newFrom, -1);
    if (closing !== '') mended.push({ from: end, insert: closing });
    if (opening !== '') mended.push({ from: skipSpace(newDoc, newTo, 1), insert: opening });
    for (const format of formats) {
      const { other } = format;
      if (!kept.includes(format))
        mended.push({ from: changes.mapPos(other.from, 1), to: changes.mapPos(other.to, -1) });
    }
  }, true);
  return mended.length === 0 ? transaction : [transaction, { changes: mended, sequential: true }];
});

/**
 * A selection goes before the letter comes that is typed over it, all but the marks. Several lines, or what is hidden, the
 * browser would replace in its own way, and then tell a wrong place for the caret.
 */
function makeRoom({ state, dispatch }: EditorView, letter?: string): boolean {
  const { main, ranges } = state.selection;
  if (main.empty || ranges.length > 1 || state.readOnly) return false;
  const isInLine = main.to <= state.doc.lineAt(main.from).to;
  if (isInLine && letter === ' ') {
    // Marks around a space alone format nothing: they go as with the Delete key.
    const annotations = withNextLetter();
    dispatch({ ...state.replaceSelection(''), annotations, userEvent: 'delete.selection' });
    return true;
  }
  const formats = findHiddenCuts(state, main.from, main.to);
  const isPlain = isInLine && !isHidden(state, main);
  if (formats.length === 0 && isPlain) return false;
  const kept = formats.filter(staysWithText);
  const emptied = formats.filter((format) => !kept.includes(format)).map(({ other }) => other);
  const { closing, opening } = readMarks(state, kept);
  dispatch({
    changes: [
      { from: main.from, to: main.to, insert: closing },
      { from: skipSpace(state.doc, main.to, 1), insert: opening },
      ...emptied,
    ],
    selection: { anchor: main.from },
    userEvent: 'input.type',
  });
  return true;
}

export const markdownCutFormats: Extension = [cutFormats, beforeWriting(makeRoom)];
