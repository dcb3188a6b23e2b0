import { NodeProp } from '@lezer/common';
import { tags } from '@lezer/highlight';
import type { BlockContext, InlineContext, Line, MarkdownConfig } from '@lezer/markdown';
import { scanUnescapedDelimiterOnLine } from '../../syntax/inline-delimiters.ts';

/*
 * TeX in markdown: `$x$` within a line, and lines between two lines of `$$`. The parser reads it, so that dollars in code
 * and addresses stay what they are, and nothing in a formula is markdown.
 */

const DOLLAR = 36;
const BLOCK_MARK = /^\$\$\s*$/;

/** No formula has such a line. It ends one that nobody has closed, so that the rest of the text stays as it is. */
const FOREIGN_LINE = /^(?:#{1,6}\s|`{3}|~{3})/;

/** What stands around a dollar in these is no formula. */
const TAG = /<(?:\/?[a-z][\w-]*(?:\s[^<>]*)?\/?|[a-z][\w+.-]+:[^\s<>]*)>/i;
const ADDRESS = /\b(?:https?:\/\/|www\.)/i;

/** Up to where dollars have been found to be prices. */
const passed = new WeakMap<InlineContext, number>();

export const mathGrammar: MarkdownConfig = {
  defineNodes: [
    { name: 'MathBlock' },
    { name: 'MathInline' },
    { name: 'MathMark', style: tags.processingInstruction },
    { name: 'MathText', style: tags.monospace },
  ],
  // Not among the blocks that the parser keeps when the text behind them changes: that may belong to them then.
  props: [NodeProp.group.add({ MathBlock: ['LeafBlock'] })],
  parseBlock: [
    {
      name: 'MathBlock',
      before: 'FencedCode',
      parse: readBlock,
      endLeaf: (_, line) => isBlockMark(line),
    },
  ],
  parseInline: [
    {
      name: 'MathInline',
      after: 'Escape',
      parse(context, next, position) {
        if (next !== DOLLAR || position < (passed.get(context) ?? 0)) return -1;
        const { text, offset } = context;
        const found = readInline(text, position - offset);
        if (!found.isMath) {
          passed.set(context, found.next + offset);
          return -1;
        }
        const to = found.next + offset;
        return context.addElement(
          context.elt('MathInline', position, to, [
            context.elt('MathMark', position, position + 1),
            context.elt('MathText', position + 1, to - 1),
            context.elt('MathMark', to - 1, to),
          ]),
        );
      },
    },
  ],
};

function isBlockMark({ text, pos, indent, baseIndent }: Line): boolean {
  return indent - baseIndent < 4 && BLOCK_MARK.test(text.slice(pos));
}

function readBlock(context: BlockContext, line: Line): boolean {
  if (!isBlockMark(line)) return false;
  const from = context.lineStart + line.pos;
  const parts = [context.elt('MathMark', from, from + 2)];
  const { depth } = context;
  // The parser counts here how many of the quotes and lists around go on in the line.
  while (context.nextLine() && (line as Line & { readonly depth: number }).depth >= depth) {
    const { lineStart } = context;
    if (isBlockMark(line)) {
      parts.push(context.elt('MathMark', lineStart + line.pos, lineStart + line.pos + 2));
      context.nextLine();
      break;
    }
    if (FOREIGN_LINE.test(line.text.slice(line.pos))) break;
    const start = lineStart + line.basePos;
    const end = lineStart + line.text.length;
    if (start < end) parts.push(context.elt('MathText', start, end));
  }
  context.addElement(context.elt('MathBlock', from, context.prevLineEnd(), parts));
  return true;
}

interface InlineReading {
  readonly isMath: boolean;
  /** Behind the formula, or where the next one may begin. */
  readonly next: number;
}

function readInline(text: string, start: number): InlineReading {
  const none = (next: number): InlineReading => ({ isMath: false, next });
  if (/^(?:[\s$]|$)/.test(text.slice(start + 1, start + 2))) return none(start + 1);
  const { closingIndex: end } = scanUnescapedDelimiterOnLine(text, start + 1, '$');
  if (end === -1) return none(start + 1);
  if (text[end + 1] === '$') return none(end + 2);
  if (/\s/.test(text[end - 1]!)) return none(end);
  // From $5 to $10
  if (/\d/.test(text[end + 1] ?? '')) return none(end + 1);
  const source = text.slice(start + 1, end);
  const isOther = TAG.test(source) || ADDRESS.test(source) || beginsCode(text, start + 1, end);
  return isOther ? none(start + 1) : { isMath: true, next: end + 1 };
}

/** Code that begins in the formula, wherever it ends. */
function beginsCode(text: string, from: number, to: number): boolean {
  return Array.from(text.slice(from, to).matchAll(/`+/g)).some(({ 0: ticks, index }) =>
    new RegExp(`(?<!\`)${ticks}(?!\`)`).test(text.slice(from + index + ticks.length)),
  );
}
