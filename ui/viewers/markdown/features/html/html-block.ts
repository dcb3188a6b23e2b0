/*
 * Turns a parser node for HTML into an element that carries its source, the verdict on its
 * structure and the counts of its tags. Reading goes from the document's text through the
 * validator to the counts, and is done once per syntax tree. The height is estimated apart from
 * that, from the source alone.
 */
import type { EditorState, Text } from '@codemirror/state';
import type { SyntaxNode, Tree } from '@lezer/common';
import type { MarkdownElementOf } from '../../contract/elements.ts';
import type { MarkdownHtmlBlockMetrics } from '../../contract/feature-data.ts';
import { validateMarkdownHtmlBlockStructure } from '../../syntax/html-structure.ts';
import type { MarkdownHtmlTagToken } from '../../syntax/html-tags.ts';

type HtmlBlockElement = MarkdownElementOf<'htmlBlock'>;

/** More is never drawn, and not worth reading at every key. */
const MAX_HTML_LENGTH = 256 * 1024;

/** What was read stays with the parser's node, which survives edits elsewhere. */
const known = new WeakMap<Tree, HtmlBlockElement['blockData']>();

export function getMarkdownHtmlBlock(node: SyntaxNode, { doc }: EditorState): HtmlBlockElement {
  const { from, to, tree } = node;
  // The cached data holds no positions; those come from the node at each call, so a block that
  // only moved isn't read again. A node without a tree of its own can't be a key and is read every
  // time.
  const blockData = (tree && known.get(tree)) ?? readBlockData(node, doc);
  if (tree) known.set(tree, blockData);
  return {
    kind: 'htmlBlock',
    from,
    to,
    markerRanges: [{ from, to }],
    blockData,
  };
}

function readBlockData(node: SyntaxNode, doc: Text): HtmlBlockElement['blockData'] {
  // Measured on the node, quote marks included, so the text of a block that is too long is never
  // even copied out.
  const isTooLong = node.to - node.from > MAX_HTML_LENGTH;
  return readHtmlBlock(isTooLong ? '' : readText(node, doc));
}

export function readHtmlBlock(source: string): HtmlBlockElement['blockData'] {
  const { status, diagnostic, tokens } = validateMarkdownHtmlBlockStructure(source);
  return { kind: 'htmlBlock', status, diagnostic, source, metrics: measure(tokens) };
}

/** Without the marks of a quote around it. */
function readText(node: SyntaxNode, doc: Text): string {
  const marks = node.getChildren('QuoteMark');
  const starts = [node.from, ...marks.map(({ to }) => to)];
  // Each slice runs from the end of one mark to the start of the next, the last one to the end of
  // the node. In a quote, "<p>", a new line and "> a</p>" have one mark, so two slices join
  // without the ">".
  return starts.map((from, index) => doc.sliceString(from, marks[index]?.from ?? node.to)).join('');
}

const ASSETS: ReadonlySet<string> = new Set(['img', 'video', 'audio', 'source']);

function measure(tokens: readonly MarkdownHtmlTagToken[]): MarkdownHtmlBlockMetrics {
  let depth = 0;
  let nestingDepth = 0;
  let elements = 0;
  let assetCount = 0;
  // For a p with text inside a div there are four tokens: two elements, a nesting depth of 2 and 2
  // * 2 + 1 = 5 estimated nodes.
  for (const { tagName, closing, selfClosing } of tokens) {
    if (closing) {
      depth -= 1;
      continue;
    }
    elements += 1;
    if (ASSETS.has(tagName)) assetCount += 1;
    if (!selfClosing) depth += 1;
    nestingDepth = Math.max(nestingDepth, depth);
  }
  // Each element counts twice, for the text in it.
  return { logicalItems: tokens.length, estimatedDomNodes: 2 * elements + 1, nestingDepth, assetCount };
}

const LINE_HEIGHT = 24;
const PICTURE_HEIGHT = 320;
const PADDING = 32;

/** In pixels, until the block has been measured. */
export function estimateHtmlBlockLayoutHeight(source: string): number {
  let height = source.split('\n').length * LINE_HEIGHT;
  for (const [picture] of source.matchAll(/<img\b[^<>]*/gi)) {
    const authored = Number(/\bheight\s*=\s*["']?(\d+)/i.exec(picture)?.[1] ?? 0);
    // A missing height or one of 0 falls back to a guess. One line with a picture of height 100
    // gives 24 + 100, and 156 with the padding.
    height += authored || (/badge|shields\.io/i.test(picture) ? LINE_HEIGHT : PICTURE_HEIGHT);
  }
  // The lower bound applies before the padding and the upper one after it, so results lie between
  // 112 and 2400.
  return Math.min(Math.max(height, 80) + PADDING, 2400);
}
