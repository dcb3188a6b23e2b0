import type { EditorState, Line, TransactionSpec } from '@codemirror/state';
import type { Command, KeyBinding } from '@codemirror/view';
import { markdownRevealedSourceEffect } from '../contract/revealed-source.ts';
import { isMarkdownDrawn } from '../live-preview/projection.ts';
import { getExpandableInlineAtomAtSelection, getMarkdownPlansInRange } from '../plans/plans-in-range.ts';
import { closestNode, isInSourceBlock, readTreeTo } from '../syntax/closest-node.ts';
import { getNextMarker, readListPrefix, readQuotePrefix, type ListPrefix } from './line-shapes.ts';
import { withOrderedNumbers } from './renumber-lists.ts';
import { leaveFormatAtEdge, readSplitMarks } from './split-formats.ts';

/** A picture or a line break that is selected shows its source. */
const openAtom: Command = ({ state, dispatch }) => {
  const { main, ranges } = state.selection;
  if (!isMarkdownDrawn(state) || state.readOnly || ranges.length > 1) return false;
  const atom = getExpandableInlineAtomAtSelection(state, main.from, main.to);
  if (!atom) return false;
  const source = { ...atom.sourceRange, presentation: 'inline' } as const;
  dispatch(
    state.update({
      effects: markdownRevealedSourceEffect.of(source),
      selection: { anchor: Math.min(source.to, source.from + 2) },
    }),
  );
  return true;
};

/** Where a new line is about to begin. */
interface Place {
  readonly caret: number;
  readonly line: Line;
  /** What stands before the text: quote signs, then the marker of an item. */
  readonly quote: string;
  readonly item: ListPrefix | null;
  readonly textFrom: number;
}

/** @param write Null leaves the key to the next command. */
function atCaret(write: (state: EditorState, place: Place) => TransactionSpec | null): Command {
  return ({ state, dispatch }) => {
    const { main, ranges } = state.selection;
    if (state.readOnly || ranges.length > 1 || !main.empty || isInSourceBlock(state, main.head)) return false;
    const line = state.doc.lineAt(main.head);
    const quote = readQuotePrefix(line.text);
    const item = readItem(state, line, quote.length);
    const textFrom = line.from + quote.length + (item?.text.length ?? 0);
    const edit = write(state, { caret: main.head, line, quote, item, textFrom });
    if (!edit) return false;
    dispatch(state.update(edit, { scrollIntoView: true, userEvent: 'input' }));
    return true;
  };
}

/** At the beginning of a heading, the line comes above it. */
const moveHeadingDown = atCaret((state, { caret, line }) => {
  const isBefore =
    isMarkdownDrawn(state) &&
    caret < line.to &&
    getMarkdownPlansInRange(state, line.from, line.to).some(
      ({ element }) =>
        element.kind === 'heading' &&
        element.markerRanges.some(({ from, to }) => from === line.from && to === caret),
    );
  return isBefore ? { changes: { from: line.from, insert: '\n' } } : null;
});

/** An empty line ends a paragraph, and so the formats that go on from one of its lines to the next. */
const splitParagraph = atCaret((state, { caret, line, textFrom }) => {
  if (caret !== line.from || textFrom > caret || line.number === 1 || line.text.trim() === '') return null;
  const { closing, opening } = readSplitMarks(state, caret);
  if (closing === '') return null;
  const changes = [
    { from: caret - 1, insert: closing },
    { from: caret, insert: `\n${opening}` },
  ];
  return { changes, selection: { anchor: caret + closing.length + opening.length + 1 } };
});

/** An empty item goes, and the quote around it stays for one more key. */
const endBlock = atCaret((state, { caret, line, quote, item, textFrom }) => {
  const isEmpty = state.sliceDoc(textFrom, line.to).trim() === '';
  if (!isEmpty || textFrom === line.from || caret < textFrom) return null;
  const kept = item ? quote : '';
  const insert = isBelowParagraph(state, line) ? `${kept.trimEnd()}\n${kept}` : kept;
  // Only the first number begins a list right below a text.
  const next = line.number < state.doc.lines ? state.doc.line(line.number + 1).text : '';
  const below = item && /^[\s>]*\d+[.)]\s/.test(next) ? `\n${kept.trimEnd()}` : '';
  const edit = {
    changes: { from: line.from, to: line.to, insert: insert + below },
    selection: { anchor: line.from + insert.length },
  };
  return item ? withOrderedNumbers(state, edit) : edit;
});

/** At the beginning of a task the new one comes above it, so that the text keeps its tick. */
const moveTaskDown = atCaret((state, { caret, line, quote, item, textFrom }) => {
  if (!item || item.checkbox === '' || caret !== textFrom) return null;
  const insert = `${item.indentation}${item.marker} [ ] \n${quote}`;
  const changes = { from: line.from + quote.length, insert };
  return withOrderedNumbers(state, { changes, selection: { anchor: caret + insert.length } });
});

/** Goes on with the list or the quote. */
const continueBlock = atCaret((state, { caret, line, quote, item, textFrom }) => {
  const isHeading = /^ {0,3}#{1,6}\s/.test(line.text);
  if ((textFrom === line.from && !isHeading) || caret < textFrom) return null;
  const marker = item ? `${item.indentation}${getNextMarker(item.marker)} ` : '';
  const box = item && item.checkbox !== '' ? '[ ] ' : '';
  // The lines of a quote are one text, and its formats go on.
  const marks = item || isHeading ? readSplitMarks(state, caret) : null;
  const insert = `${marks?.closing ?? ''}\n${quote}${marker}${box}${marks?.opening ?? ''}`;
  const edit = { changes: { from: caret, insert }, selection: { anchor: caret + insert.length } };
  return item ? withOrderedNumbers(state, edit) : edit;
});

/** Begins a line that stands below the text, in the same item and quote. */
const breakLine = atCaret((_, { caret, line, quote, item, textFrom }) => {
  if (textFrom === line.from || caret < textFrom) return null;
  const space = item ? ' '.repeat(item.indentation.length + item.marker.length + 1) : '';
  const insert = `\n${quote}${space}`;
  return { changes: { from: caret, insert }, selection: { anchor: caret + insert.length } };
});

/** What is written directly below a paragraph is a part of it, also when that stands in a list or a quote. */
function isBelowParagraph(state: EditorState, line: Line): boolean {
  if (line.number === 1) return false;
  const inner = readTreeTo(state, line.from).resolveInner(line.from - 1, -1);
  return closestNode(inner, ({ name }) => name === 'Paragraph' || name === 'Task') !== null;
}

/** A line with text may only look like an item, such as `2024. A good year` within a paragraph, or `* * *`. */
function readItem(state: EditorState, line: Line, offset: number): ListPrefix | null {
  const item = readListPrefix(line.text.slice(offset));
  if (!item || line.text.slice(offset + item.text.length).trim() === '') return item;
  const mark = readTreeTo(state, line.to).resolveInner(line.from + offset + item.indentation.length, 1);
  return mark.name === 'ListMark' ? item : null;
}

/** Each does what it is for, or leaves the key to the next. */
export const newLineKeys: readonly KeyBinding[] = [
  { key: 'Enter', run: openAtom },
  { key: 'Enter', run: leaveFormatAtEdge, shift: leaveFormatAtEdge },
  ...[moveHeadingDown, splitParagraph, endBlock, moveTaskDown].map((run) => ({ key: 'Enter', run })),
  { key: 'Enter', run: continueBlock, shift: breakLine },
];
