import { syntaxTree } from '@codemirror/language';
import { EditorSelection, type EditorState, type Line } from '@codemirror/state';
import { Direction, type Command, type KeyBinding } from '@codemirror/view';
import { getMarkdownMovableBlockGroup } from '../block-tools/movable-blocks.ts';
import { moveMarkdownBlock } from '../block-tools/move-block.ts';
import { findDrawnBlock } from '../blocks/block-edges.ts';
import { getHiddenLineStart } from '../live-preview/visible-carets.ts';
import { markdownRevealedSourceEffect } from '../contract/revealed-source.ts';
import { markdownProjectionField } from '../live-preview/projection.ts';
import { getMarkdownReveal } from '../live-preview/reveal-state.ts';
import {
  getCollapsedMarkerDeletionUnit,
  getExpandableInlineAtomAtSelection,
  getMarkdownPlansInRange,
} from '../plans/plans-in-range.ts';
import { closestNode } from '../syntax/closest-node.ts';
import {
  indentMarkdownListItem,
  outdentMarkdownListItem,
  setMarkdownHeadingLevel,
  toggleMarkdownList,
  toggleMarkdownQuote,
} from './block-commands.ts';
import { toggleMarkdownFormat, wrapMarkdownLink } from './inline-formats.ts';
import { getNextMarker, readListPrefix, readQuotePrefix, type ListPrefix } from './line-shapes.ts';
import { withOrderedNumbers } from './renumber-lists.ts';
import { leaveFormatAtEdge, readSplitMarks } from './split-formats.ts';
import { deleteSeenWord, moveBySeenWord } from './seen-words.ts';

/** Otherwise all marks are seen, and are letters like any others. */
function isDrawn(state: EditorState): boolean {
  return state.field(markdownProjectionField, false) !== undefined;
}

/** The lines of a quote are one text, and its formats go on. */
const NO_MARKS = { closing: '', opening: '' };

/** Goes on with the list or the quote; in an empty item it ends it. */
const continueBlock: Command = (view) => {
  const { state } = view;
  const { main, ranges } = state.selection;
  if (state.readOnly || ranges.length > 1) return false;
  const atom = isDrawn(state) ? getExpandableInlineAtomAtSelection(state, main.from, main.to) : null;
  if (atom) {
    const source = { ...atom.sourceRange, presentation: 'inline' } as const;
    view.dispatch({
      effects: markdownRevealedSourceEffect.of(source),
      selection: { anchor: Math.min(source.to, source.from + 2) },
    });
    return true;
  }
  if (!main.empty || isInCode(state, main.head)) return false;

  const line = state.doc.lineAt(main.head);
  if (isDrawn(state) && isBeforeHeading(state, main.head)) {
    view.dispatch({ changes: { from: line.from, insert: '\n' }, scrollIntoView: true, userEvent: 'input' });
    return true;
  }
  const quote = readQuotePrefix(line.text);
  const item = readItem(state, line, quote.length);
  const prefix = quote + (item?.text ?? '');
  const isHeading = /^ {0,3}#{1,6}\s/.test(line.text);
  if ((prefix === '' && !isHeading) || main.head < line.from + prefix.length) return false;
  if (line.text.slice(prefix.length).trim() === '') {
    // The item goes, the quote around it stays for one more key.
    const kept = item ? quote : '';
    const insert = isBelowParagraph(state, line) ? `${kept.trimEnd()}\n${kept}` : kept;
    view.dispatch({
      changes: { from: line.from, to: line.to, insert },
      selection: { anchor: line.from + insert.length },
      scrollIntoView: true,
      userEvent: 'input',
    });
    return true;
  }
  if (item && item.checkbox !== '' && main.head === line.from + prefix.length) {
    // The text keeps its tick.
    const { indentation, marker } = item;
    const insert = `${indentation}${marker} [ ] \n${quote}`;
    const changes = { from: line.from + quote.length, insert };
    const selection = { anchor: main.head + insert.length };
    view.dispatch(
      withOrderedNumbers(state, { changes, selection, scrollIntoView: true, userEvent: 'input' }),
    );
    return true;
  }
  const next = item
    ? `${item.indentation}${getNextMarker(item.marker)} ${item.checkbox === '' ? '' : '[ ] '}`
    : '';
  const { closing, opening } = item || isHeading ? readSplitMarks(state, main.head) : NO_MARKS;
  const insert = `${closing}\n${quote}${next}${opening}`;
  const edit = {
    changes: { from: main.head, insert },
    selection: { anchor: main.head + insert.length },
    scrollIntoView: true,
    userEvent: 'input',
  };
  view.dispatch(item ? withOrderedNumbers(state, edit) : edit);
  return true;
};

/** Begins a line that stands below the text, in the same item and quote. */
const breakLine: Command = ({ state, dispatch }) => {
  const { main, ranges } = state.selection;
  if (state.readOnly || ranges.length > 1 || isInCode(state, main.from)) return false;
  const line = state.doc.lineAt(main.from);
  const quote = readQuotePrefix(line.text);
  const item = readItem(state, line, quote.length);
  const textFrom = line.from + quote.length + (item?.text.length ?? 0);
  if (textFrom === line.from || main.from < textFrom) return false;
  const space = item ? ' '.repeat(item.indentation.length + item.marker.length + 1) : '';
  const edit = state.replaceSelection(`\n${quote}${space}`);
  dispatch(state.update(edit, { scrollIntoView: true, userEvent: 'input' }));
  return true;
};

/** What is written directly below a paragraph is a part of it, also when that stands in a list or a quote. */
function isBelowParagraph(state: EditorState, line: Line): boolean {
  if (line.number === 1) return false;
  const inner = syntaxTree(state).resolveInner(line.from - 1, -1);
  return closestNode(inner, ({ name }) => name === 'Paragraph' || name === 'Task') !== null;
}

/** Between the hidden marks of a heading and its text. */
function isBeforeHeading(state: EditorState, caret: number): boolean {
  const line = state.doc.lineAt(caret);
  if (caret === line.to) return false;
  return getMarkdownPlansInRange(state, line.from, line.to).some(
    ({ element }) =>
      element.kind === 'heading' &&
      element.markerRanges.some(({ from, to }) => from === line.from && to === caret),
  );
}

/** A line with text may only look like an item, such as `2024. A good year` within a paragraph, or `* * *`. */
function readItem(state: EditorState, line: Line, offset: number): ListPrefix | null {
  const item = readListPrefix(line.text.slice(offset));
  if (!item || line.text.slice(offset + item.text.length).trim() === '') return item;
  const mark = syntaxTree(state).resolveInner(line.from + offset + item.indentation.length, 1);
  return mark.name === 'ListMark' ? item : null;
}

/** What is hidden goes as a whole: the marks of a heading, the box of a task, the stars behind bold text. */
function deleteMarker(direction: 'backward' | 'forward'): Command {
  return ({ state, dispatch }) => {
    const { main, ranges } = state.selection;
    const line = state.doc.lineAt(main.head);
    const isTypingMarker = getMarkdownReveal(state).line?.from === line.from;
    if (!isDrawn(state) || state.readOnly || ranges.length > 1 || !main.empty || isTypingMarker) return false;
    const block = direction === 'backward' ? getBlockMarkerBefore(state, main.head) : null;
    const unit = block ?? getCollapsedMarkerDeletionUnit(state, main.head, direction);
    if (!unit) return false;
    dispatch(
      state.update({
        changes: { from: unit.from, to: unit.to },
        selection: { anchor: unit.from },
        userEvent: `delete.${direction}`,
      }),
    );
    return true;
  };
}

const LINE_MARKERS: ReadonlySet<string> = new Set(['heading', 'list', 'task', 'quoteMark']);

/** Of a task first the box, then the bullet. */
function getBlockMarkerBefore(
  state: EditorState,
  caret: number,
): { readonly from: number; readonly to: number } | null {
  const line = state.doc.lineAt(caret);
  for (const { element } of getMarkdownPlansInRange(state, line.from, line.to).toReversed()) {
    const marker = LINE_MARKERS.has(element.kind)
      ? element.markerRanges.findLast(({ to }) => to === caret)
      : undefined;
    if (marker && marker.from >= line.from) return marker;
  }
  return null;
}

/** Also while the markers are seen, since somebody types at them, the text begins behind them. */
const moveToTextStart =
  (isSelecting: boolean): Command =>
  (view) => {
    const { state } = view;
    const { main, ranges } = state.selection;
    const line = state.doc.lineAt(main.head);
    const start = getTextStart(state, line);
    if (!isDrawn(state) || ranges.length > 1 || start === line.from || start === main.head) return false;
    if (view.moveToLineBoundary(main, false).head > start) return false; // a later row of the line
    const selection = { anchor: isSelecting ? main.anchor : start, head: start };
    view.dispatch({ selection, scrollIntoView: true });
    return true;
  };

function getTextStart(state: EditorState, line: Line): number {
  let start = line.from;
  for (const { element } of getMarkdownPlansInRange(state, line.from, line.to)) {
    if (!LINE_MARKERS.has(element.kind)) continue;
    for (const { from, to } of element.markerRanges) {
      const isNext = from >= start && to <= line.to && state.doc.sliceString(start, from).trim() === '';
      if (isNext) start = to;
    }
  }
  return start;
}

/** Where the caret may not stand in a hidden marker, the next place before the text is the line above. */
const moveToLineAbove =
  (direction: Direction, isSelecting: boolean): Command =>
  (view) => {
    const { state } = view;
    const { main, ranges } = state.selection;
    if (ranges.length > 1 || (!main.empty && !isSelecting)) return false;
    if (view.textDirectionAt(main.head) !== direction) return false;
    const line = state.doc.lineAt(main.head);
    const start = getHiddenLineStart(state, line);
    if (start === line.from || start !== main.head) return false;
    if (line.number === 1) return true;
    const head = line.from - 1;
    view.dispatch({ selection: { anchor: isSelecting ? main.anchor : head, head }, scrollIntoView: true });
    return true;
  };

/** An empty line that only keeps two texts apart is low, and is a line all the same. */
const moveToEmptyLine =
  (step: 1 | -1, isSelecting: boolean): Command =>
  (view) => {
    const { doc, selection } = view.state;
    const { main, ranges } = selection;
    if (ranges.length > 1 || (!main.empty && !isSelecting)) return false;
    const { head, goalColumn } = view.moveVertically(main, step > 0);
    const line = doc.lineAt(main.head);
    const isPassed = (doc.lineAt(head).number - line.number) * step > 1;
    const next = isPassed ? doc.line(line.number + step) : null;
    if (next?.text !== '' || findDrawnBlock(view.state, next.from)) return false;
    const range = EditorSelection.range(isSelecting ? main.anchor : next.from, next.from, goalColumn);
    view.dispatch({ selection: EditorSelection.create([range]), scrollIntoView: true, userEvent: 'select' });
    return true;
  };

/** By letters and by words. */
function arrowKeys(arrow: 'ArrowLeft' | 'ArrowRight', direction: Direction): readonly KeyBinding[] {
  const commands = { run: moveToLineAbove(direction, false), shift: moveToLineAbove(direction, true) };
  return [
    { key: arrow, ...commands },
    { key: `Mod-${arrow}`, mac: `Alt-${arrow}`, ...commands },
    {
      key: `Mod-${arrow}`,
      mac: `Alt-${arrow}`,
      run: moveBySeenWord(arrow, false),
      shift: moveBySeenWord(arrow, true),
    },
  ];
}

const closeRevealedSource: Command = ({ state, dispatch }) => {
  const { source } = getMarkdownReveal(state);
  if (!source) return false;
  dispatch(
    state.update({ effects: markdownRevealedSourceEffect.of(null), selection: { anchor: source.to } }),
  );
  return true;
};

/** An item takes along what it holds; a line goes past a drawn block, and a block at the caret goes as a whole. */
const moveWholeBlock =
  (direction: 'up' | 'down'): Command =>
  (view) => {
    const { doc, selection } = view.state;
    const line = doc.lineAt(selection.main.head);
    const group = selection.main.empty ? getMarkdownMovableBlockGroup(view.state, selection.main.head) : null;
    const isItem = group?.areItems === true && group.blocks[group.sourceIndex]!.from === line.from;
    if (isItem && moveMarkdownBlock(direction)(view)) return true;
    const neighbour = direction === 'up' ? line.from - 1 : line.to + 1;
    const places = [line.to, Math.max(0, Math.min(neighbour, doc.length))];
    if (!selection.main.empty || !places.some((place) => findDrawnBlock(view.state, place))) return false;
    moveMarkdownBlock(direction)(view);
    return true;
  };

function isInCode(state: EditorState, position: number): boolean {
  const inner = syntaxTree(state).resolveInner(position, -1);
  return (
    closestNode(inner, ({ name }) => /^(?:FencedCode|CodeBlock|HTMLBlock|HTMLFlow|MathBlock)$/.test(name)) !==
    null
  );
}

/** A key that formats never does anything else, such as opening the page's own bookmarks. */
const format = (key: string, run: Command): KeyBinding => ({ key, run, preventDefault: true });

/** What also works in a text that is only a part of a line, such as a cell. */
export const markdownFormatKeymap: readonly KeyBinding[] = [
  format('Mod-b', toggleMarkdownFormat('strong')),
  format('Mod-i', toggleMarkdownFormat('emphasis')),
  format('Mod-u', toggleMarkdownFormat('underline')),
  format('Mod-e', toggleMarkdownFormat('inlineCode')),
  format('Mod-d', toggleMarkdownFormat('strike')),
  format('Mod-Shift-x', toggleMarkdownFormat('strike')),
  format('Mod-k', wrapMarkdownLink),
];

export const markdownEditingKeymap: readonly KeyBinding[] = [
  { key: 'Escape', run: closeRevealedSource },
  { key: 'Backspace', run: deleteMarker('backward') },
  { key: 'Delete', run: deleteMarker('forward') },
  { key: 'Mod-Backspace', mac: 'Alt-Backspace', run: deleteSeenWord('backward') },
  { key: 'Mod-Delete', mac: 'Alt-Delete', run: deleteSeenWord('forward') },
  { key: 'Enter', run: leaveFormatAtEdge, shift: leaveFormatAtEdge },
  { key: 'Enter', run: continueBlock, shift: breakLine },
  { key: 'Home', run: moveToTextStart(false), shift: moveToTextStart(true) },
  { mac: 'Cmd-ArrowLeft', run: moveToTextStart(false), shift: moveToTextStart(true) },
  { key: 'ArrowUp', run: moveToEmptyLine(-1, false), shift: moveToEmptyLine(-1, true) },
  { key: 'ArrowDown', run: moveToEmptyLine(1, false), shift: moveToEmptyLine(1, true) },
  ...arrowKeys('ArrowLeft', Direction.LTR),
  ...arrowKeys('ArrowRight', Direction.RTL),
  { key: 'Alt-ArrowUp', run: moveWholeBlock('up') },
  { key: 'Alt-ArrowDown', run: moveWholeBlock('down') },
  { key: 'Tab', run: indentMarkdownListItem, shift: outdentMarkdownListItem },
  ...[0, 1, 2, 3, 4, 5, 6].map((level) => format(`Mod-${level}`, setMarkdownHeadingLevel(level))),
  format('Mod-Shift-7', toggleMarkdownList('ordered')),
  format('Mod-Shift-8', toggleMarkdownList('bullet')),
  format('Mod-Shift-9', toggleMarkdownList('task')),
  format('Mod-Shift-.', toggleMarkdownQuote),
  ...markdownFormatKeymap,
];
