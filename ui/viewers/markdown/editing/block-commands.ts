import type { ChangeSpec, EditorState, Line } from '@codemirror/state';
import type { Command } from '@codemirror/view';
import { findDrawnBlock } from '../blocks/block-edges.ts';
import { isOrdered, readListPrefix, type ListPrefix } from './line-shapes.ts';
import { withOrderedNumbers } from './renumber-lists.ts';

type ListKind = 'bullet' | 'ordered' | 'task';

const HEADING_PREFIX = /^#{1,6}(?:\s|$)/;

/** 0 makes it a paragraph. */
export function setMarkdownHeadingLevel(level: number): Command {
  const marker = level === 0 ? '' : `${'#'.repeat(level)} `;
  return changeLines((line) => replacePrefix(line, HEADING_PREFIX.exec(line.text)?.[0] ?? '', marker));
}

/** Takes the markers away when all selected lines have them. */
export function toggleMarkdownList(kind: ListKind): Command {
  return (view) => {
    const lines = getSelectedLines(view.state);
    const isOn = lines.every(({ text }) => getListKind(readListPrefix(text)) === kind);
    const change = changeLines((line, index) => {
      const prefix = readListPrefix(line.text);
      const indentation = prefix?.indentation ?? /^\s*/.exec(line.text)![0];
      const marker = { bullet: '- ', ordered: `${index + 1}. `, task: '- [ ] ' }[kind];
      return replacePrefix(line, prefix?.text ?? indentation, indentation + (isOn ? '' : marker));
    });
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

/** Makes a line a part of the item above it; the first one there begins to count anew. */
export const indentMarkdownListItem: Command = moveItem((item, above) => {
  const nearest = above.next().value;
  const isFirst = nearest !== undefined && nearest.indentation.length <= item.indentation.length;
  const parent = isFirst
    ? nearest
    : above.find(({ indentation }) => indentation.length <= item.indentation.length);
  const indentation = parent
    ? parent.indentation + ' '.repeat(parent.marker.length + 1)
    : `  ${item.indentation}`;
  return indentation + (isFirst && isOrdered(item.marker) ? `1${item.marker.at(-1)}` : item.marker);
});

/** Puts a line beside the item that it was a part of. */
export const outdentMarkdownListItem: Command = moveItem((item, above) => {
  const parent = above.find(({ indentation }) => indentation.length < item.indentation.length);
  return (parent?.indentation ?? '') + item.marker;
});

/** `place` gives the new indentation and marker. Other lines stay where they are. */
function moveItem(place: (item: ListPrefix, above: Generator<ListPrefix>) => string): Command {
  return (view) => {
    const change = changeLines((line) => {
      const item = readListPrefix(line.text);
      if (!item) return null;
      return replacePrefix(line, item.indentation + item.marker, place(item, itemsAbove(view.state, line)));
    }, true);
    return change(view);
  };
}

/** From the nearest one up. */
function* itemsAbove({ doc }: EditorState, { number }: Line): Generator<ListPrefix> {
  for (let above = number - 1; above > 0; above -= 1) {
    const item = readListPrefix(doc.line(above).text);
    if (item) yield item;
  }
}

function getListKind(prefix: ListPrefix | null): ListKind | null {
  if (!prefix) return null;
  if (prefix.checkbox !== '') return 'task';
  return isOrdered(prefix.marker) ? 'ordered' : 'bullet';
}

/**
 * One step for all selected lines.
 *
 * @param mustChange Leaves the key to others when there is nothing to change.
 */
function changeLines(change: (line: Line, index: number) => ChangeSpec | null, mustChange = false): Command {
  return ({ state, dispatch }) => {
    if (state.readOnly) return false;
    const changes = getSelectedLines(state).flatMap((line, index) => change(line, index) ?? []);
    if (changes.length === 0) return !mustChange;
    const selection = state.selection.map(state.changes(changes), 1);
    dispatch(state.update(withOrderedNumbers(state, { changes, selection, userEvent: 'input' })));
    return true;
  };
}

function replacePrefix(line: Line, prefix: string, next: string): ChangeSpec | null {
  return prefix === next ? null : { from: line.from, to: line.from + prefix.length, insert: next };
}

/** Those of drawn blocks are no text. */
function getSelectedLines(state: EditorState): readonly Line[] {
  const { doc, selection } = state;
  const numbers = new Set<number>();
  for (const { from, to } of selection.ranges) {
    const last = doc.lineAt(to).number;
    for (let number = doc.lineAt(from).number; number <= last; number += 1) numbers.add(number);
  }
  return [...numbers]
    .toSorted((one, other) => one - other)
    .map((number) => doc.line(number))
    .filter(({ to }) => !findDrawnBlock(state, to));
}
