import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import { IterMode, type SyntaxNode } from '@lezer/common';
import type { MarkdownElement, MarkdownPlainElementKind, SourceRange } from '../contract/elements.ts';
import { markdownFeatureCompositionFacet } from '../contract/feature.ts';
import { getFrontMatterEnd } from './front-matter.ts';
import { getMarkdownTaskLine } from './task-line.ts';

/*
 * Reads the meaning of a text out of its syntax tree. An element depends on its own node alone, so that any part of a
 * document can be read again by itself and gives what a reading of the whole would give.
 */

type ReadNode = (node: SyntaxNode, state: EditorState) => readonly MarkdownElement[];

const NONE: readonly MarkdownElement[] = [];

const READERS: Readonly<Record<string, ReadNode>> = {
  ...Object.fromEntries([1, 2, 3, 4, 5, 6].map((level) => [`ATXHeading${level}`, readHeading(level)])),
  ListItem: readListItem,
  Blockquote: (node, state) => [{ ...block('blockquote', node, state), markerRanges: [] }],
  QuoteMark: (node, state) => [
    { kind: 'quoteMark', ...withSpace(node, state), markerRanges: [withSpace(node, state)] },
  ],
  CodeBlock: readIndentedCode,
  HorizontalRule: (node, state) => [
    { ...block('rule', node, state), markerRanges: [{ from: node.from, to: node.to }] },
  ],
  StrongEmphasis: readDelimited('strong', 'EmphasisMark'),
  Emphasis: readDelimited('emphasis', 'EmphasisMark'),
  Strikethrough: readDelimited('strike', 'StrikethroughMark'),
  InlineCode: readDelimited('inlineCode', 'CodeMark'),
  WikiLink: readDelimited('wikiLink', 'WikiLinkMark'),
  Autolink: readDelimited('link', 'LinkMark'),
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
      if (!read && !isClaimable && !isContainer) return true;
      const { node } = cursor; // it costs more than all before
      const claimed = isClaimable ? features?.collectNode(node, state) : null;
      if (claimed) {
        if (claimed.to >= from) elements.push(claimed);
        claimedTo = claimed.to;
        return claimed.to < cursor.to; // what the feature leaves is text
      }
      if (read) elements.push(...read(node, state));
      if (features && isContainer) {
        const inline = features.collectInline(node, state);
        elements.push(...inline.filter((element) => element.from <= to && element.to >= from));
      }
      return true;
    },
  });
  return elements;
}

function block(
  kind: MarkdownPlainElementKind,
  { from, to }: SourceRange,
  state: EditorState,
): Pick<MarkdownElement, 'from' | 'to' | 'lineFrom' | 'lineTo'> & {
  readonly kind: MarkdownPlainElementKind;
} {
  const line = state.doc.lineAt(from);
  return { kind, from, to, lineFrom: line.from, lineTo: line.to };
}

function readHeading(level: number): ReadNode {
  return (node, state) => {
    const mark = node.getChild('HeaderMark');
    const marker = mark ? withSpace(mark, state) : { from: node.from, to: node.from };
    return [
      {
        ...block('heading', node, state),
        level,
        markerRanges: [marker],
        contentRange: { from: Math.min(marker.to, node.to), to: node.to },
      },
    ];
  };
}

/** A task is two elements: the item, and the line with its checkbox. */
function readListItem(node: SyntaxNode, state: EditorState): readonly MarkdownElement[] {
  const mark = node.getChild('ListMark');
  if (!mark) return NONE;
  const marker = withSpace(mark, state);
  const item: MarkdownElement = {
    ...block('list', node, state),
    level: countLists(node),
    markerRanges: [marker],
    contentRange: { from: Math.min(marker.to, node.to), to: node.to },
  };
  const line = state.doc.lineAt(mark.from);
  const task = getMarkdownTaskLine(line);
  if (!task || task.checkboxFrom < mark.to) return [item];
  return [
    item,
    {
      kind: 'task',
      from: line.from,
      to: line.to,
      lineFrom: line.from,
      lineTo: line.to,
      markerRanges: [
        { from: line.from, to: task.checkboxFrom },
        { from: task.checkboxFrom, to: task.contentFrom },
      ],
      contentRange: { from: task.contentFrom, to: line.to },
      blockData: { kind: 'task', checked: task.checked },
    },
  ];
}

function countLists(item: SyntaxNode): number {
  let lists = 0;
  for (let node = item.parent; node; node = node.parent) {
    if (node.name === 'BulletList' || node.name === 'OrderedList') lists += 1;
  }
  return lists;
}

/** The parser keeps the node when its indentation is deleted. */
function readIndentedCode(node: SyntaxNode, state: EditorState): readonly MarkdownElement[] {
  const isIndented = /\s/.test(state.doc.sliceString(node.from - 1, node.from));
  return isIndented ? [{ ...block('indentedCode', node, state), markerRanges: [] }] : NONE;
}

function readDelimited(kind: MarkdownPlainElementKind, mark: string): ReadNode {
  return (node) => {
    const marks = node.getChildren(mark).map(({ from, to }) => ({ from, to }));
    const content = { from: marks[0]?.to ?? node.from, to: marks.at(-1)?.from ?? node.to };
    return [
      {
        kind,
        from: node.from,
        to: node.to,
        markerRanges: marks,
        ...(content.from <= content.to && { contentRange: content }),
      },
    ];
  };
}

function readLink(node: SyntaxNode): readonly MarkdownElement[] {
  const marks = node.getChildren('LinkMark').map(({ from, to }) => ({ from, to }));
  const [opening, closing] = marks;
  if (!opening) return NONE;
  const contentRange = { from: opening.to, to: closing?.from ?? opening.to };
  return [{ kind: 'link', from: node.from, to: node.to, markerRanges: marks, contentRange }];
}

function withSpace({ from, to }: SourceRange, { doc }: EditorState): SourceRange {
  return { from, to: doc.sliceString(to, to + 1) === ' ' ? to + 1 : to };
}
