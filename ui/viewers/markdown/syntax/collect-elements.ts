import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import { IterMode, type SyntaxNodeRef } from '@lezer/common';
import type { MarkdownElement, MarkdownPlainElementKind, SourceRange } from '../contract/elements.ts';
import { markdownFeatureCompositionFacet } from '../contract/feature.ts';
import { getFrontMatterEnd } from './front-matter.ts';
import { getMarkdownTaskLine } from './task-line.ts';

/*
 * Reads the meaning of a text out of its syntax tree. An element depends on its own node alone, so that any part of a
 * document can be read again by itself and gives what a reading of the whole would give.
 */

/** Most say all by their range; to ask for the node or its children costs more than the rest. */
type ReadNode = (node: SyntaxNodeRef, state: EditorState) => readonly MarkdownElement[];

const NONE: readonly MarkdownElement[] = [];

const READERS: Readonly<Record<string, ReadNode>> = {
  ...Object.fromEntries([1, 2, 3, 4, 5, 6].map((level) => [`ATXHeading${level}`, readHeading(level)])),
  ListItem: readListItem,
  Blockquote: ({ from, to }) => [{ kind: 'blockquote', from, to, markerRanges: [] }],
  QuoteMark: (node, state) => [
    { kind: 'quoteMark', ...withSpace(node, state), markerRanges: [withSpace(node, state)] },
  ],
  CodeBlock: ({ from, to }) => [{ kind: 'indentedCode', from, to, markerRanges: [] }],
  HorizontalRule: ({ from, to }) => [{ kind: 'rule', from, to, markerRanges: [{ from, to }] }],
  StrongEmphasis: readDelimited('strong', 2),
  Emphasis: readDelimited('emphasis', 1),
  Strikethrough: readDelimited('strike', 2),
  InlineCode: readDelimited('inlineCode'),
  WikiLink: readDelimited('wikiLink'),
  Autolink: readDelimited('link', 1),
  Link: readLink,
  Escape: ({ from, to }) => [
    {
      kind: 'escape',
      from,
      to,
      markerRanges: [{ from, to: from + 1 }],
      contentRange: { from: from + 1, to },
    },
  ],
};

/** What features read as a whole: the text of a paragraph, a heading, a task, a cell. */
const INLINE_CONTAINERS = new Set([
  'Paragraph',
  'Task',
  'TableCell',
  'SetextHeading1',
  'SetextHeading2',
  ...[1, 2, 3, 4, 5, 6].map((level) => `ATXHeading${level}`),
]);

export function isInlineContainer({ name }: { readonly name: string }): boolean {
  return INLINE_CONTAINERS.has(name);
}

/** In the order of the source; an element comes before those in it. They may reach out of the range. */
export function getMarkdownElementsInRange(
  state: EditorState,
  from: number,
  to: number,
): readonly MarkdownElement[] {
  const elements: MarkdownElement[] = [];
  const features = state.facet(markdownFeatureCompositionFacet);
  const textFrom = getFrontMatterEnd(state.doc);
  /** Where the last claimed element ends; a claim may cover later nodes, too. */
  let claimedTo = -1;

  syntaxTree(state).iterate({
    from,
    to,
    mode: IterMode.IgnoreMounts | IterMode.IgnoreOverlays,
    enter(cursor) {
      const { name } = cursor;
      if (cursor.to <= textFrom && textFrom > 0 && name !== 'Document') return false;
      if (cursor.from < claimedTo) return cursor.to > claimedTo;
      const isClaimable = features?.syntaxNodes.has(name) ?? false;
      const isContainer = INLINE_CONTAINERS.has(name);
      const read = READERS[name];
      const claimed = isClaimable ? features?.collectNode(cursor.node, state) : null;
      if (claimed) {
        if (claimed.to >= from) elements.push(claimed);
        claimedTo = claimed.to;
        return claimed.to < cursor.to; // what the feature leaves is text
      }
      if (read) elements.push(...read(cursor, state));
      if (features && isContainer) {
        const inline = features.collectInline(cursor, state);
        elements.push(...inline.filter((element) => element.from <= to && element.to >= from));
      }
      return true;
    },
  });
  return elements;
}

function readHeading(level: number): ReadNode {
  return (node, state) => {
    const marker = withSpace({ from: node.from, to: node.from + level }, state);
    return [
      {
        kind: 'heading',
        from: node.from,
        to: node.to,
        level,
        markerRanges: [marker],
        contentRange: { from: Math.min(marker.to, node.to), to: node.to },
      },
    ];
  };
}

/** What indents it further than it has to be, its mark and one space, and what begins a box. */
const ITEM_START = /^(\s*)([-*+]|\d+[.)])( ?)\s*(\[?)/;

/** A task is two elements: the item, and the line with its checkbox. */
function readListItem({ from, to }: SyntaxNodeRef, { doc }: EditorState): readonly MarkdownElement[] {
  const [, indentation = '', mark = '', space = '', box] =
    ITEM_START.exec(doc.sliceString(from, from + 20)) ?? [];
  const markFrom = from + indentation.length;
  const textFrom = markFrom + mark.length + space.length;
  const item: MarkdownElement = {
    kind: 'list',
    from,
    to,
    markerRanges: [{ from: markFrom, to: textFrom }],
    contentRange: { from: Math.min(textFrom, to), to },
  };
  if (!box) return [item];
  const line = doc.lineAt(from);
  const task = getMarkdownTaskLine(line);
  if (!task || task.checkboxFrom < from) return [item];
  return [
    item,
    {
      kind: 'task',
      from: line.from,
      to: line.to,
      markerRanges: [
        { from: line.from, to: task.checkboxFrom },
        { from: task.checkboxFrom, to: task.contentFrom },
      ],
      contentRange: { from: task.contentFrom, to: line.to },
      blockData: { kind: 'task', checked: task.checked },
    },
  ];
}

/** What two marks enclose. Without a length the tree is asked for them. */
function readDelimited(kind: MarkdownPlainElementKind, length?: number): ReadNode {
  return (ref) => {
    const { from, to } = ref;
    const node = length === undefined ? ref.node : null;
    const contentRange = {
      from: node?.firstChild!.to ?? from + length!,
      to: node?.lastChild!.from ?? to - length!,
    };
    const markerRanges = [
      { from, to: contentRange.from },
      { from: contentRange.to, to },
    ];
    return [{ kind, from, to, markerRanges, contentRange }];
  };
}

function readLink({ from, to, node }: SyntaxNodeRef): readonly MarkdownElement[] {
  const { firstChild: opening, lastChild } = node;
  let closing = opening?.nextSibling;
  while (closing && closing.name !== 'LinkMark') closing = closing.nextSibling;
  if (!opening || !closing) return NONE;
  const markerRanges = [opening, closing, lastChild!].map((mark) => ({ from: mark.from, to: mark.to }));
  const contentRange = { from: opening.to, to: closing.from };
  return [{ kind: 'link', from, to, markerRanges, contentRange }];
}

function withSpace({ from, to }: SourceRange, { doc }: EditorState): SourceRange {
  return { from, to: doc.sliceString(to, to + 1) === ' ' ? to + 1 : to };
}
