import { tags } from '@lezer/highlight';
import { Autolink, type Line, type MarkdownConfig } from '@lezer/markdown';
import { readWikiLinkToken } from '../links/link-syntax.ts';
import { isEscapedInlineToken } from './inline-delimiters.ts';
import { mediaGrammar } from './media-syntax.ts';

/*
 * What both dialects add to GFM. Each construct has a node of its own, so that nobody has to look for it in the text,
 * where it may as well stand in code.
 */

const BRACKET = 91; // [

/** `[[target|alias]]`: its marks enclose what is shown. */
const wikiLinks: MarkdownConfig = {
  defineNodes: [
    { name: 'WikiLink', style: { 'WikiLink/...': tags.link } },
    { name: 'WikiLinkMark', style: tags.processingInstruction },
  ],
  parseInline: [
    {
      name: 'WikiLink',
      before: 'Link',
      parse(context, next, position) {
        if (next !== BRACKET || context.char(position + 1) !== BRACKET) return -1;
        const { text, offset } = context;
        const token = isEscapedInlineToken(text, position - offset)
          ? null
          : readWikiLinkToken(text, position - offset);
        if (!token) return -1;
        const labelFrom = (token.aliasFrom ?? token.targetFrom) + offset;
        const labelTo = (token.aliasTo ?? token.targetTo) + offset;
        const to = token.to + offset;
        return context.addElement(
          context.elt('WikiLink', position, to, [
            context.elt('WikiLinkMark', position, labelFrom),
            context.elt('WikiLinkMark', labelTo, to),
          ]),
        );
      },
    },
  ],
};

/** Formats within a paragraph take time that grows with the square of its length, at every key. */
const MAX_PARAGRAPH_LENGTH = 16 * 1024;

/** Longer ones are plain text. */
const longParagraphs: MarkdownConfig = {
  parseInline: [
    {
      name: 'LongParagraph',
      before: 'Escape',
      parse: ({ offset, end }, _, position) =>
        position === offset && end - offset > MAX_PARAGRAPH_LENGTH ? end : -1,
    },
  ],
};

/** What every address in a text has, also that of a person. */
const ADDRESS = /:\/\/|www\.|@/;
const findAddress = Autolink.parseInline![0]!.parse;
let lastRead = '';
let hasAddress = false;

/** Each of them would be looked for at every letter. */
const rareSyntax: MarkdownConfig = {
  remove: ['Subscript', 'Superscript', 'Emoji'], // they are drawn as they were typed
  parseInline: [
    {
      name: 'Autolink',
      parse(context, next, position) {
        if (context.text !== lastRead) {
          lastRead = context.text;
          hasAddress = ADDRESS.test(lastRead);
        }
        return hasAddress ? findAddress(context, next, position) : -1;
      },
    },
  ],
};

export function isConflictMarker({ text, pos }: Pick<Line, 'text' | 'pos'>): boolean {
  return pos === 0 && /^>{7}(?: |$)/.test(text);
}

/** The last line of a part that git could not merge: no quote in six others, which would take in the text below. */
const conflictMarkers: MarkdownConfig = {
  defineNodes: [{ name: 'ConflictMarker', block: true }],
  parseBlock: [
    {
      name: 'ConflictMarker',
      before: 'Blockquote',
      parse(context, line) {
        if (!isConflictMarker(line)) return false;
        const { text } = line;
        const from = context.lineStart;
        context.nextLine();
        context.addElement(context.elt('ConflictMarker', from, from + text.length));
        return true;
      },
    },
  ],
};

export const markdownCoreGrammar: readonly MarkdownConfig[] = Object.freeze([
  wikiLinks,
  mediaGrammar,
  conflictMarkers,
  longParagraphs,
  rareSyntax,
]);
