/*
 * Turns pictures and films into nodes while a text is parsed, and later into models with an
 * address, a name and a size. Parser and readers find an embed through the same helper, so they
 * agree on what counts as one. Whatever is not taken here is left to the other inline parsers.
 */
import { tags } from '@lezer/highlight';
import type { SyntaxNode } from '@lezer/common';
import type { MarkdownConfig } from '@lezer/markdown';
import type { MarkdownPictureModel, MarkdownVideoModel } from '../contract/feature-data.ts';
import { readWikiLinkToken, type MarkdownWikiLinkToken } from '../links/link-syntax.ts';
import { classifyMarkdownMediaTarget } from '../safety/asset-policy.ts';
import { isEscapedInlineToken } from './inline-delimiters.ts';

const EXCLAMATION_MARK = 33;
const BRACKET = 91; // [

/**
 * The alt text may hold escaped brackets but no bare ones. Quotes, parentheses and angle brackets
 * in the address prevent a match, so an image with a title is not taken here.
 */
const PLAIN_IMAGE = /!\[((?:[^\\[\]\n]|\\.)*)\]\(([^()<>"'\n]+)\)/y;

/** What GFM lacks: `![[picture.png|200]]`, and pictures whose names hold spaces. */
export const mediaGrammar: MarkdownConfig = {
  defineNodes: [
    { name: 'MediaEmbed', style: tags.link },
    { name: 'MediaEmbedMark', style: tags.processingInstruction },
  ],
  parseInline: [
    {
      name: 'MediaEmbed',
      before: 'Link',
      parse(context, next, position) {
        if (next !== EXCLAMATION_MARK || context.char(position + 1) !== BRACKET) return -1;
        const { text, offset } = context;
        // Positions count from the start of the document, indices in `text` from `offset`: with
        // offset 100, position 104 is index 4.
        const from = position - offset;
        if (isEscapedInlineToken(text, from)) return -1;
        const embed = readEmbed(text, from);
        if (embed) {
          const to = offset + embed.to;
          return context.addElement(
            context.elt('MediaEmbed', position, to, [
              context.elt('MediaEmbedMark', position, position + 3),
              context.elt('MediaEmbedMark', to - 2, to),
            ]),
          );
        }
        // A sticky pattern matches at this index only, and would otherwise start from what its
        // last use left there.
        PLAIN_IMAGE.lastIndex = from;
        const [image, alt, address] = PLAIN_IMAGE.exec(text) ?? [];
        if (image === undefined || !/\S\s+\S/.test(address!)) return -1;
        // `![a](my cat.png)` at 0 is 16 long: the alt text ends at 3, and the address runs from 5
        // to 15.
        const altTo = position + 2 + alt!.length;
        const end = position + image.length;
        return context.addElement(
          context.elt('Image', position, end, [
            context.elt('LinkMark', position, position + 2),
            context.elt('LinkMark', altTo, altTo + 1),
            context.elt('LinkMark', altTo + 1, altTo + 2),
            context.elt('URL', end - 1 - address!.length, end - 1),
            context.elt('LinkMark', end - 1, end),
          ]),
        );
      },
    },
  ],
};

/** A picture in the text; null for one whose address stands elsewhere, and for films. */
export function readMarkdownPicture(
  node: SyntaxNode,
  slice: (from: number, to: number) => string,
): MarkdownPictureModel | null {
  const source = slice(node.from, node.to);
  if (node.name === 'MediaEmbed') {
    const embed = readEmbed(source, 0);
    return embed && classifyMarkdownMediaTarget(embed.target) === 'image' ? readPictureEmbed(embed) : null;
  }
  const [opening, closing] = node.getChildren('LinkMark');
  const address = node.getChild('URL');
  // An image by reference has no URL child and gives null, as does one that runs over a line
  // break.
  if (node.name !== 'Image' || !address || !opening || !closing || source.includes('\n')) return null;
  const title = node.getChild('LinkTitle');
  return {
    alt: slice(opening.to, closing.from),
    href: slice(address.from, address.to)
      .replace(/^<(.*)>$/, '$1')
      .trim(),
    title: title && slice(title.from + 1, title.to - 1),
    referenceKind: 'markdown-path',
    width: null,
    height: null,
  };
}

/** Null for whatever is no film. */
export function readMarkdownVideo(source: string): MarkdownVideoModel | null {
  const embed = readEmbed(source, 0);
  if (!embed || classifyMarkdownMediaTarget(embed.target) !== 'video') return null;
  const { name, width, height } = readAlias(embed);
  return { href: embed.target, title: name, width, height };
}

function readPictureEmbed(embed: MarkdownWikiLinkToken): MarkdownPictureModel {
  const { name, width, height } = readAlias(embed);
  const { target: href } = embed;
  return { alt: name ?? href, href, title: null, referenceKind: 'wiki-target', width, height };
}

/** "200" or "200x100" in the place of a name. */
const SIZE = /^([1-9]\d{0,3})(?:x([1-9]\d{0,3}))?$/i;

/**
 * `|200x100` gives a width and a height but no name, `|200` a width alone. `|0` and `|12000` don't
 * fit the pattern and become names. Without an alias all three are null.
 */
function readAlias({ label, aliasFrom }: MarkdownWikiLinkToken) {
  const [, width, height] = aliasFrom === null ? [] : (SIZE.exec(label) ?? []);
  return {
    name: aliasFrom === null || width ? null : label,
    width: width ? Number(width) : null,
    height: height ? Number(height) : null,
  };
}

/**
 * `from` is the exclamation mark; the link itself begins one character later. A target that is no
 * media gives null.
 */
function readEmbed(source: string, from: number): MarkdownWikiLinkToken | null {
  const token = source.startsWith('![[', from) ? readWikiLinkToken(source, from + 1) : null;
  return token && classifyMarkdownMediaTarget(token.target) !== null ? token : null;
}
