import { syntaxTree } from '@codemirror/language';
import { EditorSelection, type EditorState, type Line } from '@codemirror/state';
import { Direction, type Command, type KeyBinding } from '@codemirror/view';
import { getMarkdownMovableBlockGroup } from '../block-tools/movable-blocks.ts';
import { moveMarkdownBlock, moveSelectedMarkdownBlocks } from '../block-tools/move-block.ts';
import { findDrawnBlock } from '../blocks/block-edges.ts';
import { getHiddenLineStart } from '../live-preview/visible-carets.ts';
import { markdownRevealedSourceEffect } from '../contract/revealed-source.ts';
import { isMarkdownDrawn } from '../live-preview/projection.ts';
import { getMarkdownReveal } from '../live-preview/reveal-state.ts';
import { getCollapsedMarkerDeletionUnit, getMarkdownPlansInRange } from '../plans/plans-in-range.ts';
import { closestNode } from '../syntax/closest-node.ts';
import {
  indentMarkdownListItem,
  outdentMarkdownListItem,
  setMarkdownHeadingLevel,
  toggleMarkdownList,
  toggleMarkdownQuote,
} from './block-commands.ts';
import { toggleMarkdownFormat, wrapMarkdownLink } from './inline-formats.ts';
import { newLineKeys } from './new-lines.ts';
import { toggleMarkdownTaskCheckboxAt } from './task-checkbox.ts';
import { deleteSeenWord, moveBySeenWord } from './seen-words.ts';

/** What is hidden goes as a whole: the marks of a heading, the box of a task, the stars behind bold text. */
function deleteMarker(direction: 'backward' | 'forward'): Command {
  return ({ state, dispatch }) => {
    const { main, ranges } = state.selection;
    const line = state.doc.lineAt(main.head);
    const isTypingMarker = getMarkdownReveal(state).line?.from === line.from;
    if (!isMarkdownDrawn(state) || state.readOnly || ranges.length > 1 || !main.empty || isTypingMarker)
      return false;
    const block = direction === 'backward' ? getBlockMarkerBefore(state, main.head) : null;
    const unit = block ?? getCollapsedMarkerDeletionUnit(state, main.head, direction);
    if (!unit) return false;
    dispatch(
      state.update({
        changes: { from: unit.from, to: unit.to },
        selection: { anchor: unit.from },
        userEvent: 'delete', // as typing it would show the marks that are left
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
    if (!isMarkdownDrawn(state) || ranges.length > 1 || start === line.from || start === main.head)
      return false;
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

/**
 * An item takes along what it holds, and stays in its list. A paragraph goes as a whole, and so does a quote from its edge:
 * by one line it would take in the text beside it. A line goes past a drawn block, and a block at the caret goes as a whole.
 */
const moveWholeBlock =
  (direction: 'up' | 'down'): Command =>
  (view) => {
    const { doc, selection } = view.state;
    const { from, to, head } = selection.main;
    const line = doc.lineAt(head);
    if (from < line.from || to > line.to) return moveSelectedMarkdownBlocks(direction)(view);
    const group = getMarkdownMovableBlockGroup(view.state, head);
    const isItem = group?.areItems === true && group.blocks[group.sourceIndex]!.from === line.from;
    if (isItem && moveMarkdownBlock(direction)(view)) return true;
    if (group && isBoundToBlock(view.state, line, direction)) {
      if (!group.areItems) moveMarkdownBlock(direction)(view);
      return true;
    }
    const neighbour = direction === 'up' ? line.from - 1 : line.to + 1;
    const places = [line.to, Math.max(0, Math.min(neighbour, doc.length))];
    if (!places.some((place) => findDrawnBlock(view.state, place))) return false;
    moveMarkdownBlock(direction)(view);
    return true;
  };

/** In a paragraph, and where the next line lies outside of its list or quote. */
function isBoundToBlock(state: EditorState, { from, to }: Line, direction: 'up' | 'down'): boolean {
  const block = closestNode(
    syntaxTree(state).resolveInner(to, -1),
    ({ parent }) => parent?.name === 'Document',
  );
  if (!block) return false;
  return block.name === 'Paragraph' || (direction === 'up' ? block.from >= from : block.to <= to);
}

/** The task at the caret is done, or isn't any more. */
const tickTask: Command = (view) => toggleMarkdownTaskCheckboxAt(view, view.state.selection.main.head);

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
  { key: 'Mod-Enter', run: tickTask },
  ...newLineKeys,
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
