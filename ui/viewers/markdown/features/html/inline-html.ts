import type { EditorState, Text } from '@codemirror/state';
import { IterMode, type SyntaxNode, type SyntaxNodeRef, type Tree } from '@lezer/common';
import type { MarkdownInlineHtmlElement, SourceRange } from '../../contract/elements.ts';
import { countMarkdownWork } from '../../contract/work-counters.ts';
import { readHtmlTag, type MarkdownHtmlTagToken } from '../../syntax/html-tags.ts';

/*
 * HTML tags within a paragraph, a heading or a cell. What two of them enclose is markdown, so an element is no node of
 * its own: its tags are found in the text around them.
 */

/** From the beginning of the text around them. */
interface TagPair {
  readonly opening: MarkdownHtmlTagToken;
  readonly closing: SourceRange;
}

/** What was read stays with the parser's node, which survives edits elsewhere. */
const known = new WeakMap<Tree, readonly TagPair[]>();

export function getMarkdownInlineHtml(
  container: SyntaxNodeRef,
  { doc }: EditorState,
): readonly MarkdownInlineHtmlElement[] {
  if (!doc.sliceString(container.from, container.to).includes('<')) return [];
  const tree = container.node.toTree();
  const pairs = known.get(tree) ?? readPairs(tree, container.from, doc);
  known.set(tree, pairs);
  const place = ({ from, to }: SourceRange) => ({ from: container.from + from, to: container.from + to });
  return pairs.map(({ opening, closing }) => ({
    kind: 'inlineHtml',
    ...place({ from: opening.from, to: closing.to }),
    markerRanges: [place(opening), place(closing)],
    contentRange: place({ from: opening.to, to: closing.from }),
    inlineHtml: opening,
  }));
}

/** In one another; far fewer are drawn. */
const MAX_OPEN = 100;

/** A tag without its other half stays source, and concerns no other tag. */
function readPairs(tree: Tree, start: number, doc: Text): readonly TagPair[] {
  const pairs: TagPair[] = [];
  const open: MarkdownHtmlTagToken[] = [];
  tree.iterate({
    mode: IterMode.IgnoreMounts | IterMode.IgnoreOverlays,
    enter({ name, from, to }) {
      const tag = name === 'HTMLTag' ? readHtmlTag(doc.sliceString(start + from, start + to), 0) : null;
      if (tag) countMarkdownWork('html tags read');
      if (!tag || tag.selfClosing) return;
      const token = { ...tag, from, to };
      if (!tag.closing) {
        if (open.length === MAX_OPEN) open.shift();
        open.push(token);
        return;
      }
      const index = open.findLastIndex(({ tagName }) => tagName === tag.tagName);
      if (index === -1) return;
      pairs.push({ opening: open[index]!, closing: token });
      open.length = index;
    },
  });
  return pairs.toSorted((one, other) => one.opening.from - other.opening.from);
}

/** A tag that stands for something by itself. */
export function getMarkdownVoidHtml(
  { from, to, prevSibling: before }: SyntaxNode,
  { doc }: EditorState,
): MarkdownInlineHtmlElement | null {
  const tag = readHtmlTag(doc.sliceString(from, to), 0);
  if (tag?.tagName !== 'br' && tag?.tagName !== 'img') return null;
  const range = { from, to };
  const isLinked = before?.name === 'HTMLTag' && /^<a\s/i.test(doc.sliceString(before.from, before.to));
  const inlineHtml = { ...tag, isLinked };
  const element = { kind: 'inlineHtml', ...range, markerRanges: [range], inlineHtml } as const;
  // The line of the text ends there anyway.
  const endsLine = tag.tagName === 'br' && doc.sliceString(to, doc.lineAt(to).to).trim() === '';
  return endsLine ? { ...element, contentRange: { from: to, to } } : element;
}
