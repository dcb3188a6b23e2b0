/*
 * Provides editor commands that put marks into the markdown source or take them out: one toggles a
 * format, the other makes a link. Both refuse a read-only text or several selections, work out a
 * range from the selection or the word at the caret, and dispatch at most one transaction. The
 * toggle tries marks around nothing first, then a caret at the end of a format, and only then
 * removes or adds marks. Existing formats come from the parsed elements, but marks around nothing
 * are found in the text of the line.
 */
import {
  EditorSelection,
  type ChangeSpec,
  type EditorState,
  type SelectionRange,
  type Transaction,
} from '@codemirror/state';
import type { Command, EditorView } from '@codemirror/view';
import { findDrawnBlock } from '../blocks/block-edges.ts';
import type { MarkdownElement, SourceRange } from '../contract/elements.ts';
import type { MarkdownFormatCommand } from '../markdown-format-events.ts';
import { getMarkdownElementsInRange } from '../syntax/collect-elements.ts';
import { findCutFormats, skipMarksAtEnds } from './cut-formats.ts';
import { readListPrefix, readQuotePrefix } from './line-shapes.ts';

type InlineFormat = MarkdownFormatCommand | 'inlineCode';

interface FormatMarks {
  readonly opening: string;
  readonly closing: string;
  /** The tag that says the same. */
  readonly tag: string | null;
}

const FORMATS: Readonly<Record<InlineFormat, FormatMarks>> = {
  strong: { opening: '**', closing: '**', tag: 'strong' },
  emphasis: { opening: '*', closing: '*', tag: 'em' },
  strike: { opening: '~~', closing: '~~', tag: null },
  underline: { opening: '<u>', closing: '</u>', tag: 'u' },
  inlineCode: { opening: '`', closing: '`', tag: null },
};

export function applyMarkdownFormatCommand(view: EditorView, format: MarkdownFormatCommand): boolean {
  return toggleMarkdownFormat(format)(view);
}

/**
 * Takes the format away where the selection has it, else gives it to all of the selection, or to the word at the caret.
 * Each line gets marks of its own, since no format goes from one paragraph into the next.
 */
export function toggleMarkdownFormat(format: InlineFormat): Command {
  return ({ state, dispatch }) => {
    const { main, ranges } = state.selection;
    if (state.readOnly || ranges.length > 1) return false;
    const range = getChosenText(state);
    const empty = range.from === range.to ? findEmptyMarks(state, range.from, FORMATS[format]) : null;
    if (empty) {
      dispatch(state.update({ changes: empty, userEvent: 'delete' }));
      return true;
    }
    const beyond = main.empty ? passMarks(state, main.head, format) : null;
    if (beyond) {
      dispatch(beyond);
      return true;
    }
    // Marks are only taken away if each piece of text lies within the format already. Otherwise
    // the old ones go and new ones enclose the whole: “a **b** c”, all selected, becomes “**a b
    // c**”. A selection of mere space has no pieces and counts as covered, so nothing is added.
    const formatted = getFormattedRanges(state, range, format);
    const removed: ChangeSpec[] = formatted.flatMap(({ markerRanges }) => markerRanges);
    const texts = getTextRanges(state, range, format);
    const isCovered = texts.every((text) =>
      formatted.some(({ from, to }) => from <= text.from && text.to <= to),
    );
    const added = isCovered ? [] : wrap(texts, format);
    const changes = state.changes([...removed, ...added]);
    // The first and last insertions stand at the ends of the formatted text, so that stays
    // selected without the line markers and spaces that were left out.
    const wrapped = { from: added[0]?.from ?? main.from, to: added.at(-1)?.from ?? main.to };
    const isCaret = main.empty && !isCovered;
    dispatch(
      state.update({
        changes,
        selection: isCaret ? placeCaret(main, range, changes) : mapInside(wrapped, changes),
        userEvent: 'input',
      }),
    );
    return true;
  };
}

export const wrapMarkdownLink: Command = ({ state, dispatch }) => {
  if (state.readOnly || state.selection.ranges.length > 1) return false;
  let { from, to } = getChosenText(state);
  if (from === to) return false;
  // A format that ended or began within the link would be none.
  for (const { other } of findCutFormats(state, from, to, () => true)) {
    from = Math.min(from, other.from);
    to = Math.max(to, other.to);
  }
  // The caret goes between the round brackets, ready for the address: “foo” from 0 to 3 becomes
  // “[foo]()” with the caret at 3 + 3 = 6.
  dispatch(
    state.update({
      changes: [
        { from, insert: '[' },
        { from: to, insert: ']()' },
      ],
      selection: { anchor: to + 3 },
      userEvent: 'input',
    }),
  );
  return true;
};

function getFormattedRanges(
  state: EditorState,
  range: SourceRange,
  format: InlineFormat,
): readonly MarkdownElement[] {
  const { tag } = FORMATS[format];
  return getMarkdownElementsInRange(state, range.from, range.to).filter((element) => {
    const isFormat =
      element.kind === 'inlineHtml' ? element.inlineHtml.tagName === tag : element.kind === format;
    // A caret has to be truly inside, and a selection has to overlap: a format from 2 to 9 doesn't
    // count for a selection that begins at 9.
    const touches =
      range.from === range.to
        ? element.from < range.from && element.to > range.to
        : element.from < range.to && element.to > range.from;
    return isFormat && touches;
  });
}

interface Insertion {
  readonly from: number;
  readonly insert: string;
}

function wrap(texts: readonly SourceRange[], format: InlineFormat): readonly Insertion[] {
  const { opening, closing } = FORMATS[format];
  return texts.flatMap(({ from, to }) => [
    { from, insert: opening },
    { from: to, insert: closing },
  ]);
}

/** The text of each line: neither its markers nor the space at its ends, and no block. */
function getTextRanges(
  state: EditorState,
  { from, to }: SourceRange,
  format: InlineFormat,
): readonly SourceRange[] {
  const { doc } = state;
  if (from === to) return [{ from, to }];
  const texts: SourceRange[] = [];
  for (let line = doc.lineAt(from); ; line = doc.line(line.number + 1)) {
    const quoted = line.text.slice(readQuotePrefix(line.text).length);
    const item = quoted.slice(readListPrefix(quoted)?.text.length ?? 0);
    // What is left behind the markers is counted back from the end of the line: “## abc” at 0 ends
    // at 6, and its three letters put the start at 3.
    const textFrom = line.to - item.replace(/^\s*#{1,6}\s+/, '').length;
    const start = Math.max(from, textFrom);
    const end = Math.max(start, Math.min(to, line.to));
    for (const part of findDrawnBlock(state, line.to) ? [] : splitAtFormats(state, start, end, format)) {
      const text = doc.sliceString(part.from, part.to);
      if (text.trim() === '') continue;
      // An opening mark before a space, or a closing one behind it, would be plain text, so the
      // marks go right beside the words.
      const spaceBefore = text.length - text.trimStart().length;
      texts.push({ from: part.from + spaceBefore, to: part.from + text.trimEnd().length });
    }
    if (line.to >= to) return texts;
  }
}

/** No format reaches from the inside of another one to its outside. */
function splitAtFormats(
  state: EditorState,
  from: number,
  to: number,
  format: InlineFormat,
): readonly SourceRange[] {
  // Each piece runs from behind one cut to the start of the next: 0 to 10 with a cut from 4 to 6
  // gives 0 to 4 and 6 to 10. This relies on cuts that come in text order.
  const marks = findCutFormats(state, from, to, ({ kind }) => kind !== format).map(({ cut }) => cut);
  const starts = [from, ...marks.map((mark) => mark.to)];
  return starts.map((start, index) => ({ from: start, to: marks[index]?.from ?? to }));
}

/** Of somebody who has begun a format and thinks better of it. */
function findEmptyMarks(
  { doc }: EditorState,
  caret: number,
  { opening, closing }: FormatMarks,
): SourceRange | null {
  const line = doc.lineAt(caret);
  const before = line.text.slice(0, caret - line.from);
  // Between “**” and “**” the count is even, so emphasis finds nothing of its own to delete.
  // Between “***” and “***” it is odd, and one star goes from each side while the bold marks stay.
  const [stars] = /\**$/.exec(before)!;
  const isOther = opening === '*' && stars.length % 2 === 0; // those of bold text
  if (isOther || !before.endsWith(opening) || !doc.sliceString(caret, line.to).startsWith(closing))
    return null;
  return { from: caret - opening.length, to: caret + closing.length };
}

/** Who has written to the end of a format goes on without it, and the other way round. */
function passMarks(state: EditorState, caret: number, format: InlineFormat): Transaction | null {
  const { closing } = FORMATS[format];
  const line = state.doc.lineAt(caret);
  const before = line.text.slice(0, caret - line.from);
  const after = line.text.slice(caret - line.from);
  // Only closing marks may lie between the place and the end of the format, so an inner format may
  // close there too.
  const endsAt = (edited: EditorState, place: number) =>
    getFormattedRanges(edited, { from: place, to: place }, format).some(({ markerRanges }) => {
      const end = markerRanges.at(-1)!.to;
      return /^(?:[*_]+|~~|`|<\/\w+>)$/.test(edited.sliceDoc(place, end));
    });
  if (after.startsWith(closing)) {
    // Before its last marks a format has no space.
    const [space] = /\s*$/.exec(before)!;
    // In “**foo **” with the caret at 6, the space moves from 5 to behind the marks, and the caret
    // lands at 8, after “**foo** ”.
    const place = caret - space.length;
    const changes =
      space === ''
        ? []
        : [
            { from: place, to: caret },
            { from: caret + closing.length, insert: space },
          ];
    // With a space before its last marks the text isn't a format yet, so the check needs the state
    // after the change. Building the transaction changes nothing in the editor, and it is dropped
    // if the check fails.
    const passed = state.update({
      changes,
      selection: { anchor: caret + closing.length },
      userEvent: space === '' ? 'select' : 'input',
    });
    return endsAt(passed.state, place) ? passed : null;
  }
  const place = caret - closing.length;
  // A letter or digit right behind the marks means that the caret is at another word, which then
  // gets the format itself.
  const isBehind = before.endsWith(closing) && !/^[\p{L}\p{N}]/u.test(after) && endsAt(state, place);
  return isBehind ? state.update({ selection: { anchor: place }, userEvent: 'select' }) : null;
}

/** Marks in them would be a part of the code, the name or the formula. */
const WITHOUT_MARKS: ReadonlySet<string> = new Set(['inlineCode', 'wikiLink', 'mathInline']);

/** What is selected, or the word at the caret, and the whole of what can have no marks inside. */
function getChosenText(state: EditorState): SourceRange {
  const { main } = state.selection;
  // An end inside such an element moves out to its edge: code from 4 to 9 and a selection from 6
  // to 12 give 4 to 12.
  let { from, to } = main.empty ? getWordAround(state, main.head) : skipMarksAtEnds(state, main);
  for (const element of getMarkdownElementsInRange(state, from, to)) {
    if (!WITHOUT_MARKS.has(element.kind)) continue;
    if (element.from < from && from < element.to) from = element.from;
    if (element.from < to && to < element.to) to = element.to;
  }
  return { from, to };
}

/** Empty where no word is. */
function getWordAround({ doc }: EditorState, position: number): SourceRange {
  const line = doc.lineAt(position);
  const offset = position - line.from;
  // In “foo bar” on a line that starts at 10, a caret at 12 has two letters before it and one
  // behind, which gives 10 to 13.
  const before = /[\p{L}\p{N}_-]*$/u.exec(line.text.slice(0, offset))![0].length;
  const after = /^[\p{L}\p{N}_-]*/u.exec(line.text.slice(offset))![0].length;
  return { from: position - before, to: position + after };
}

type Changes = ReturnType<EditorState['changes']>;

/** The same text stays selected, without its new marks. */
function mapInside({ from, to }: SourceRange, changes: Changes): SelectionRange {
  // The start goes behind marks inserted there and the end stays before them: “foo” from 4 to 7 is
  // at 6 to 9 once it is bold. If the two would cross, the selection is empty at the start.
  const start = changes.mapPos(from, 1);
  return EditorSelection.range(start, Math.max(start, changes.mapPos(to, -1)));
}

function placeCaret({ head }: SelectionRange, word: SourceRange, changes: Changes): SelectionRange {
  if (word.from === word.to) {
    return EditorSelection.cursor(changes.mapPos(head, -1) + (changes.newLength - changes.length) / 2);
  }
  // At the end of the word the caret stays before the closing marks, so that typing goes on in the
  // format. At its first letter it lands behind the opening ones.
  return EditorSelection.cursor(head === word.to ? changes.mapPos(head, -1) : changes.mapPos(head, 1));
}
