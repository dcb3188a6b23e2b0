import { tags } from '@lezer/highlight';
import type { BlockContext, Line, MarkdownConfig } from '@lezer/markdown';
import { nextFence, readFence, scanMdxComponentTags } from './component-tags.ts';

/** Components as one block each, with all that stands between their tags. */
export const mdxComponentGrammar: MarkdownConfig = {
  defineNodes: [{ name: 'MdxComponentBlock', block: true, style: tags.meta }],
  parseBlock: [
    {
      name: 'MdxComponentBlock',
      before: 'HTMLFlow',
      parse: readComponent,
      endLeaf: (_, line) => beginsComponent(line),
    },
  ],
};

function beginsComponent({ text, pos, indent, baseIndent }: Line): boolean {
  if (text[pos] !== '<' || indent - baseIndent >= 4) return false;
  const [first] = scanMdxComponentTags(text.slice(pos));
  return first?.from === 0 && !first.isClosing;
}

/** To the line with the tag that closes it. Without one it goes on: its parts by themselves would mean something else. */
function readComponent(context: BlockContext, line: Line): boolean {
  if (!beginsComponent(line)) return false;
  const from = context.lineStart + line.pos;
  const { depth } = context;
  const open: string[] = [];
  let fence = '';
  do {
    const text = line.text.slice(line.pos);
    const mark = readFence(text);
    if (mark) fence = nextFence(fence, mark);
    for (const tag of mark || fence ? [] : scanMdxComponentTags(text)) {
      if (tag.isClosing) {
        if (open.at(-1) === tag.name) open.pop();
      } else if (!tag.isSelfClosing) open.push(tag.name);
    }
    // The parser counts in a line how many of the quotes and lists around go on in it.
  } while (
    context.nextLine() &&
    (line as Line & { readonly depth: number }).depth >= depth &&
    (open.length > 0 || fence !== '')
  );
  context.addElement(context.elt('MdxComponentBlock', from, context.prevLineEnd()));
  return true;
}
