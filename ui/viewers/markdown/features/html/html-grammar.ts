import { NodeProp } from '@lezer/common';
import type { BlockContext, Line, MarkdownConfig } from '@lezer/markdown';
import { readHtmlTag, scanMarkdownHtmlTagTokens } from '../../syntax/html-tags.ts';

/*
 * Where a block of HTML begins and ends. For markdown it ends at a blank line, but authors put several into one element.
 * So the lines between belong to it as long as they are HTML, too, and something closes it. What nobody closes stays by
 * itself, and concerns no other block.
 */

/** HTML without a blank line. */
interface Piece {
  readonly from: number;
  readonly to: number;
  readonly marks: Line['markers'];
  /** What it leaves open, and what it closes that stands open before it. */
  readonly opened: readonly string[];
  readonly closed: readonly string[];
  /** Its tags don't fit together. */
  readonly isBroken: boolean;
}

/** An element over more of them stays source. */
const MAX_PIECES = 100;

/** These begin a block wherever a line begins with them; other tags do when they have their line for themselves. */
const BLOCK_TAG =
  /^<\/?(?:article|blockquote|caption|dd|details|div|dl|dt|figcaption|figure|h[1-6]|hr|li|ol|p|section|summary|table|tbody|td|tfoot|th|thead|tr|ul)(?=[\s/>]|$)/i;

/** Where components are known, it begins one. */
const COMPONENT_TAG = /^<[A-Z][\w.-]*[a-z]/;

const MEDIA_TAG = /^(?:a|br|img|source|video)$/;

export const htmlGrammar: MarkdownConfig = {
  // What something further down may still close. The parser keeps no such node when the text behind it changes.
  defineNodes: [{ name: 'HTMLFlow' }],
  props: [NodeProp.group.add({ HTMLFlow: ['LeafBlock'] })],
  parseBlock: [
    {
      name: 'HTMLFlow',
      before: 'HTMLBlock',
      parse: readFlow,
      endLeaf: (_, line) => isMediaLine(getText(line)),
    },
  ],
};

function readFlow(context: BlockContext, line: Line): boolean {
  if (!beginsHtml(line)) return false;
  const pieces: Piece[] = [];
  const open: string[] = [];
  do {
    const piece = readPiece(context, line);
    pieces.push(piece);
    if (piece.isBroken || !piece.closed.every((name) => open.pop() === name)) break;
    open.push(...piece.opened);
  } while (
    open.length > 0 &&
    pieces.length < MAX_PIECES &&
    skipBlankLines(context, line) &&
    beginsHtml(line) &&
    !COMPONENT_TAG.test(getText(line))
  );
  for (let index = 0; index < pieces.length;) {
    const end = findEnd(pieces, index);
    const marks = pieces.slice(index, end + 1).flatMap((piece) => piece.marks);
    const isWhole = end === pieces.length - 1 && index === 0 && open.length === 0;
    const name = isWhole ? 'HTMLBlock' : 'HTMLFlow';
    context.addElement(context.elt(name, pieces[index]!.from, pieces[end]!.to, marks));
    index = end + 1;
  }
  return true;
}

/** The piece that closes all that this one opens; itself without one. */
function findEnd(pieces: readonly Piece[], start: number): number {
  const open: string[] = [];
  for (let index = start; index < pieces.length; index += 1) {
    const { opened, closed, isBroken } = pieces[index]!;
    if (isBroken || !closed.every((name) => open.pop() === name)) return start;
    open.push(...opened);
    if (open.length === 0) return index;
  }
  return start;
}

/** Leaves the parser on the first line behind it. */
function readPiece(context: BlockContext, line: Line): Piece {
  const from = context.lineStart + line.pos;
  const { depth } = context;
  const marks: Line['markers'] = [];
  const lines = [getText(line)];
  // Text below a picture is markdown again.
  const hasOnlyTags = isMediaLine(lines[0]!);
  while (context.nextLine() && getDepth(line) >= depth && !isBlank(line)) {
    if (hasOnlyTags && !isMediaLine(getText(line))) break;
    marks.push(...line.markers);
    lines.push(getText(line));
  }
  const opened: string[] = [];
  const closed: string[] = [];
  let isBroken = false;
  for (const { tagName, closing, selfClosing } of scanMarkdownHtmlTagTokens(lines.join('\n'))) {
    if (!closing && !selfClosing) opened.push(tagName);
    else if (closing && opened.length === 0) closed.push(tagName);
    else if (closing) isBroken ||= opened.pop() !== tagName;
  }
  return { from, to: context.prevLineEnd(), marks, opened, closed, isBroken };
}

/** False at the end of the text, or of the list around. In a quote, blank lines have marks of their own. */
function skipBlankLines(context: BlockContext, line: Line): boolean {
  const { depth } = context;
  while (isBlank(line) && line.markers.length === 0) if (!context.nextLine()) return false;
  return !isBlank(line) && getDepth(line) >= depth;
}

function beginsHtml(line: Line): boolean {
  const text = getText(line);
  if (!text.startsWith('<') || line.indent >= line.baseIndent + 4) return false;
  if (BLOCK_TAG.test(text) || isMediaLine(text)) return true;
  const tag = readHtmlTag(text, 0);
  return (
    tag !== null && !/^(?:pre|script|style|textarea)$/.test(tag.tagName) && text.slice(tag.to).trim() === ''
  );
}

/** Nothing but pictures and films, with the links around them. */
function isMediaLine(text: string): boolean {
  if (!text.startsWith('<') || !/<(?:img|video)\b/i.test(text)) return false;
  let readTo = 0;
  for (const { from, to, tagName } of scanMarkdownHtmlTagTokens(text)) {
    if (!MEDIA_TAG.test(tagName) || text.slice(readTo, from).trim() !== '') return false;
    readTo = to;
  }
  return text.slice(readTo).trim() === '';
}

function getText({ text, pos }: Line): string {
  return text.slice(pos);
}

function isBlank({ text, pos }: Line): boolean {
  return pos === text.length;
}

/** The parser counts here how many of the quotes and lists around go on in the line. */
function getDepth(line: Line): number {
  return (line as Line & { readonly depth: number }).depth;
}
