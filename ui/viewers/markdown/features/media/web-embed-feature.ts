/*
 * Recognises an HTML block that is nothing but one iframe with a single `src`, and plans a block
 * for it. `readWebEmbed` tells three outcomes apart: an address that can be embedded, an https
 * page that is shown as blocked, and null, which leaves the source alone. The flag it sets then
 * chooses the height in `compile` and the text in the widget.
 */
import { parseWebEmbedAddress } from '#shared/previews/web-embed-address.ts';
import type { MarkdownElementOf } from '../../contract/elements.ts';
import { defineMarkdownFeature } from '../../contract/feature.ts';
import { BLOCK_EMBED_CAPABILITIES, rangeOf } from '../../contract/plans.ts';
import {
  createMarkdownBlockComplexity,
  MARKDOWN_RICH_BLOCK_EXECUTION,
} from '../../contract/render-budget.ts';
import { scanMarkdownHtmlTagTokens } from '../../syntax/html-tags.ts';
import { createWebEmbedWidget } from './web-embed-widget.ts';

const ESTIMATED_HEIGHT = 437;
const BLOCKED_HEIGHT = 104;
const MAX_LENGTH = 4096;

/** `<iframe src="https://…"></iframe>` alone, as a page that is loaded by a click. With anything else it stays source. */
export const webEmbedFeature = defineMarkdownFeature({
  id: 'web-embed',
  semanticKinds: ['webEmbed'],
  inlineWidgetKinds: [],
  blockWidgetKinds: ['webEmbed'],
  syntaxNodes: ['HTMLBlock', 'HTMLFlow'],

  collectNode(node, { doc }) {
    // Measured before the text is cut out, so a huge HTML block costs no scan.
    const isShort = node.to - node.from <= MAX_LENGTH;
    const embed = isShort ? readWebEmbed(doc.sliceString(node.from, node.to)) : null;
    if (embed === null) return null;
    const range = rangeOf(node);
    return { kind: 'webEmbed', ...range, markerRanges: [range], blockData: { kind: 'webEmbed', ...embed } };
  },

  compile: (element) => ({
    presentation: 'blockAtom',
    sourceRange: rangeOf(element),
    diagnostics: [],
    embed: element.blockData,
    complexity: createMarkdownBlockComplexity(element.blockData.href, {
      logicalItems: 1,
      estimatedDomNodes: 3,
      nestingDepth: 2,
      assetCount: 1,
    }),
    execution: MARKDOWN_RICH_BLOCK_EXECUTION,
    layout: { estimatedHeight: element.blockData.isBlocked ? BLOCKED_HEIGHT : ESTIMATED_HEIGHT },
    capabilities: BLOCK_EMBED_CAPABILITIES,
  }),

  createBlockWidget: createWebEmbedWidget,
});

function readWebEmbed(
  source: string,
): Pick<MarkdownElementOf<'webEmbed'>['blockData'], 'href' | 'isBlocked'> | null {
  // The one place where the name of the opening tag is checked; the tokens below are tested for
  // the closing name alone.
  if (!/^\s*<iframe\s/i.test(source)) return null;
  const [opening, closing, ...others] = scanMarkdownHtmlTagTokens(source);
  const [attribute, ...more] = opening?.attributes ?? [];
  // With a second tag, that one must close the iframe; without it, the first must close itself.
  const isClosed = closing ? closing.closing && closing.tagName === 'iframe' : opening?.selfClosing;
  const isBare = source.replace(/<[^<>]*>/g, '').trim() === '';
  // `<iframe src="…"></iframe>` gives two tags, one attribute and no text, and passes. A `width`
  // beside `src` lands in `more`, a third tag in `others`, and words between the tags make it not
  // bare: each gives null.
  if (!isClosed || !isBare || others.length > 0 || more.length > 0 || attribute?.name !== 'src') return null;
  const href = parseWebEmbedAddress(attribute.value);
  if (href !== null) return { href, isBlocked: false };
  const url = URL.parse(attribute.value ?? '');
  // An address that the parser above refuses is still named to the reader if it is https without a
  // user name or password.
  const isPage = url?.protocol === 'https:' && url.username === '' && url.password === '';
  return isPage ? { href: url.href, isBlocked: true } : null;
}
