import type { ChangeSpec, EditorState, Line } from '@codemirror/state';
import type { Command } from '@codemirror/view';
import type { SyntaxNode } from '@lezer/common';
import { findDrawnBlock } from '../blocks/block-edges.ts';
import { closestNode, isInSourceBlock, readTreeAround } from '../syntax/closest-node.ts';
import { getFrontMatterEnd } from '../syntax/front-matter.ts';
import { isOrdered, readListPrefix, readQuotePrefix, type ListPrefix } from './line-shapes.ts';
import { withOrderedNumbers } from './renumber-lists.ts';

type ListKind = 'bullet' | 'ordered' | 'task';

const HEADING_PREFIX = /^#{1,6}(?:\s|$)/;

/** 0 makes it a paragraph. In an item or a quote, the text in it becomes a heading. */
export function setMarkdownHeadingLevel(level: number): Command {
  const marker = level === 0 ? '' : `${'#'.repeat(level)} `;
  return changeLines(
    (line) => {
      const quote = readQuotePrefix(line.text);
      const item = readListPrefix(line.text.slice(quote.length));
      const offset = quote.length + (item?.text.length ?? 0);
      const heading = HEADING_PREFIX.exec(line.text.slice(offset))?.[0] ?? '';
      const isTask = item !== null && item.checkbox !== ''; // that is no place for a heading
      return isTask ? null : replacePrefix(line, heading, marker, offset);
    },
    { onlyText: true },
  );
}

/** Takes the markers away when all selected lines have them. */
export function toggleMarkdownList(kind: ListKind): Command {
  return (view) => {
    const lines = getSelectedLines(view.state, true);
    const isOn = lines.every((line) => getListKind(readItem(line)) === kind);
    const change = changeLines(
      (line, index) => {
        const quote = readQuotePrefix(line.text);
        const prefix = readItem(line);
        const indentation = prefix?.indentation ?? /^\s*/.exec(line.text.slice(quote.length))![0];
        const marker = { bullet: '- ', ordered: `${index + 1}. `, task: '- [ ] ' }[kind];
        const next = indentation + (isOn ? '' : marker);
        return replacePrefix(line, prefix?.text ?? indentation, next, quote.length);
      },
      { onlyText: true },
    );
    return change(view);
  };
}

export const toggleMarkdownQuote: Command = (view) => {
  const isOn = getSelectedLines(view.state).every(({ text }) => /^\s*>/.test(text));
  const change = changeLines((line) => {
    const [indentation = ''] = /^\s*/.exec(line.text)!;
    const quoted = /^\s*>\s?/.exec(line.text)?.[0] ?? indentation;
    return isOn
      ? replacePrefix(line, quoted, indentation)
      : replacePrefix(line, indentation, `${indentation}> `);
  });
  return change(view);
};

/** Makes an item a part of the one before it; the first one there begins to count anew. */
export const indentMarkdownListItem: Command = moveItems((item, { doc }, line, node) => {
  const before = node && findItemBefore(node, line);
  const parent = before && readItem(doc.lineAt(before.from));
  if (!parent) return { indentation: item.indentation || '  ', marker: item.marker }; // further in, it would be code
  const isFirst = isOrdered(item.marker) && !before.getChild('OrderedList');
  return {
    indentation: parent.indentation + ' '.repeat(parent.marker.length + 1),
    marker: isFirst ? `1${item.marker.at(-1)}` : item.marker,
  };
});

/** Puts an item beside the one that it was a part of. */
export const outdentMarkdownListItem: Command = moveItems((item, state, line) => {
  if (item.indentation === '') return item; // a long list would be read up to its top for each
  const parent = itemsAbove(state, line).find(
    ({ indentation }) => indentation.length < item.indentation.length,
  );
  return { indentation: parent?.indentation ?? '', marker: item.marker };
});

type ItemPlace = Pick<ListPrefix, 'indentation' | 'marker'>;

/** `place` gives the new one. All that an item holds goes with it. The key does nothing else to an item that stays. */
function moveItems(
  place: (item: ListPrefix, state: EditorState, line: Line, node: SyntaxNode | null) => ItemPlace,
): Command {
  return (view) => {
    const { state } = view;
    let hasItem = false;
    let movedTo = -1;
    const change = changeLines(
      (line) => {
        const quote = readQuotePrefix(line.text);
        const item = readListPrefix(line.text.slice(quote.length));
        if (!item || line.from < movedTo) return null;
        const from = line.from + quote.length;
        const to = from + item.indentation.length + item.marker.length;
        if (to < getFrontMatterEnd(state.doc) || isInSourceBlock(state, to)) return null; // no list, but somebody's code
        hasItem = true;
        const node = closestNode(
          readTreeAround(state, to).resolveInner(to, -1),
          ({ name }) => name === 'ListItem',
        );
        const { indentation, marker } = place(item, state, line, node);
        if (state.doc.sliceString(from, to) === indentation + marker) return null;
        movedTo = node?.to ?? line.to;
        const shift = indentation.length - item.indentation.length;
        return [
          { from, to, insert: indentation + marker },
          ...shiftLines(state, line, movedTo, quote, shift),
          ...(shift < 0 && node ? countBelowAnew(state, node) : []),
        ];
      },
      { mustChange: true, userEvent: 'input.items' },
    );
    return change(view) || hasItem;
  };
}

/** It may be in a list with other markers, as long as nothing else stands between. */
function findItemBefore(item: SyntaxNode, { from }: Line): SyntaxNode | null {
  if (item.from < from) return item; // the parser takes the line for its text
  let before = item.prevSibling ?? item.parent!.prevSibling;
  while (before?.name === 'QuoteMark') before = before.prevSibling;
  if (before?.name.endsWith('List')) return before.lastChild;
  return before?.name === 'ListItem' ? before : null;
}

/** What follows an item that moves out becomes a list in it. */
function countBelowAnew({ selection }: EditorState, item: SyntaxNode): readonly ChangeSpec[] {
  let next = item.nextSibling;
  while (next && next.name !== 'ListItem') next = next.nextSibling; // the sign of a quote may stand between
  const mark = next?.getChild('ListMark');
  const isLeft = mark && item.parent?.name === 'OrderedList' && mark.from > selection.main.to;
  return isLeft ? [{ from: mark.from, to: mark.to - 1, insert: '1' }] : [];
}

/** The ones below the first, within the same quotes. */
function shiftLines(
  { doc }: EditorState,
  first: Line,
  to: number,
  quote: string,
  shift: number,
): readonly ChangeSpec[] {
  const quotes = new RegExp(`^(?:\\s{0,3}>\\s?){${quote.split('>').length - 1}}`);
  const changes: ChangeSpec[] = [];
  for (let number = first.number + 1; number <= doc.lineAt(to).number; number += 1) {
    const { from, text } = doc.line(number);
    const start = quotes.exec(text)?.[0].length;
    if (start === undefined || text.slice(start).trim() === '') continue;
    const space = /^\s*/.exec(text.slice(start))![0].length;
    const position = from + start;
    if (shift > 0) changes.push({ from: position, insert: ' '.repeat(shift) });
    else changes.push({ from: position, to: position + Math.min(space, -shift) });
  }
  return changes;
}

/** From the nearest one up. */
function* itemsAbove({ doc }: EditorState, { number }: Line): Generator<ListPrefix> {
  for (let above = number - 1; above > 0; above -= 1) {
    const item = readItem(doc.line(above));
    if (item) yield item;
  }
}

function readItem({ text }: Line): ListPrefix | null {
  return readListPrefix(text.slice(readQuotePrefix(text).length));
}

function getListKind(prefix: ListPrefix | null): ListKind | null {
  if (!prefix) return null;
  if (prefix.checkbox !== '') return 'task';
  return isOrdered(prefix.marker) ? 'ordered' : 'bullet';
}

interface ChangeOptions {
  /** Leaves the key to others when there is nothing to change. */
  readonly mustChange?: boolean;
  /** Not the blank lines between them. */
  readonly onlyText?: boolean;
  readonly userEvent?: string;
}

/** One step for all selected lines. */
function changeLines(
  change: (line: Line, index: number) => ChangeSpec | null,
  { mustChange = false, onlyText = false, userEvent = 'input' }: ChangeOptions = {},
): Command {
  return ({ state, dispatch }) => {
    if (state.readOnly) return false;
    const changes = getSelectedLines(state, onlyText).flatMap((line, index) => change(line, index) ?? []);
    if (changes.length === 0) return !mustChange;
    const selection = state.selection.map(state.changes(changes), 1);
    dispatch(state.update(withOrderedNumbers(state, { changes, selection, userEvent })));
    return true;
  };
}

function replacePrefix(line: Line, prefix: string, next: string, offset = 0): ChangeSpec | null {
  const from = line.from + offset;
  return prefix === next ? null : { from, to: from + prefix.length, insert: next };
}

/** Those of drawn blocks are no text. */
function getSelectedLines(state: EditorState, onlyText = false): readonly Line[] {
  const { doc, selection } = state;
  const numbers = new Set<number>();
  for (const { from, to } of selection.ranges) {
    const last = doc.lineAt(to).number;
    for (let number = doc.lineAt(from).number; number <= last; number += 1) numbers.add(number);
  }
  const lines = [...numbers]
    .toSorted((one, other) => one - other)
    .map((number) => doc.line(number))
    .filter(({ to }) => !findDrawnBlock(state, to));
  const texts = onlyText ? lines.filter(({ text }) => text.trim() !== '') : lines;
  return texts.length > 0 ? texts : lines;
}
