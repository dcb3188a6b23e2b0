import type { MarkdownHtmlBlockStatus } from '../contract/feature-data.ts';
import {
  findSpecialConstructEnd,
  scanMarkdownHtmlTagTokens,
  type MarkdownHtmlTagToken,
} from './html-tags.ts';

/*
 * Browsers repair broken HTML in silence: they close elements, and move what stands in the wrong place. What they would
 * have to repair is not what the author has written, so it stays source.
 */

export interface MarkdownHtmlBlockStructure {
  readonly status: MarkdownHtmlBlockStatus;
  readonly tokens: readonly MarkdownHtmlTagToken[];
  /** Null when it is complete. */
  readonly diagnostic: string | null;
}

const HEADINGS = ['h1', 'h2', 'h3', 'h4', 'h5', 'h6'];

const BLOCKS =
  'address article aside blockquote div dl fieldset footer form header hgroup hr main menu nav ol p pre section table ul'.split(
    ' ',
  );

/** Which tags end an open element by themselves. */
const CLOSED_BY: ReadonlyMap<string, readonly string[]> = new Map([
  ['p', [...BLOCKS, ...HEADINGS]],
  ['li', ['li']],
  ['dt', ['dt', 'dd']],
  ['dd', ['dt', 'dd']],
  ['tr', ['tr']],
  ['td', ['td', 'th']],
  ['th', ['td', 'th']],
  ['a', ['a']],
  ...HEADINGS.map((name) => [name, HEADINGS] as const),
]);

/** What may stand directly in a table; everything else is moved out of it, text as well. */
const TABLE_CHILDREN: ReadonlyMap<string, readonly string[]> = new Map([
  ['table', ['caption', 'col', 'colgroup', 'thead', 'tbody', 'tfoot', 'tr']],
  ['thead', ['tr']],
  ['tbody', ['tr']],
  ['tfoot', ['tr']],
  ['tr', ['td', 'th']],
]);

export function validateMarkdownHtmlBlockStructure(source: string): MarkdownHtmlBlockStructure {
  const start = source.search(/\S/);
  const specialEnd = start < 0 ? null : findSpecialConstructEnd(source, start);
  if (specialEnd !== null) {
    const isComplete = specialEnd !== -1;
    return {
      status: isComplete ? 'unsupported' : 'incomplete',
      tokens: [],
      diagnostic: isComplete
        ? 'comments and declarations stay source'
        : 'a comment or declaration is not closed',
    };
  }
  const tokens = scanMarkdownHtmlTagTokens(source);
  if (tokens.every(({ closing }) => closing)) {
    const isTyped = source[start] === '<' && !source.includes('>');
    return isTyped
      ? { status: 'incomplete', tokens, diagnostic: 'HTML opening tag is incomplete' }
      : { status: 'malformed', tokens, diagnostic: 'HTML block has no valid opening element' };
  }

  const open: string[] = [];
  let readTo = 0;
  for (const token of tokens) {
    const diagnostic = findRepair(token, open.at(-1), source.slice(readTo, token.from));
    if (diagnostic !== null) return { status: 'malformed', tokens, diagnostic };
    if (token.closing) open.pop();
    else if (!token.selfClosing) open.push(token.tagName);
    readTo = token.to;
  }
  const unclosed = open.at(-1);
  return unclosed === undefined
    ? { status: 'complete', tokens, diagnostic: null }
    : { status: 'incomplete', tokens, diagnostic: `HTML element <${unclosed}> is not closed` };
}

/** What a browser would do to the tag, or to the text before it. */
function findRepair(
  { tagName, closing, attributes }: MarkdownHtmlTagToken,
  parent: string | undefined,
  textBefore: string,
): string | null {
  const tableChildren = parent === undefined ? undefined : TABLE_CHILDREN.get(parent);
  if (tableChildren && /\S/.test(textBefore.replace(/<!--[^]*?-->/g, ''))) {
    return `text inside <${parent}> would be moved by the HTML parser`;
  }
  if (closing) {
    if (parent === undefined) return `closing tag </${tagName}> has no authored opening tag`;
    return parent === tagName ? null : `closing tag </${tagName}> does not match <${parent}>`;
  }
  if (attributes.length > 1 && new Set(attributes.map(({ name }) => name)).size < attributes.length) {
    return `duplicate attribute on <${tagName}> changes browser interpretation`;
  }
  if (parent === undefined) return null;
  if (CLOSED_BY.get(parent)?.includes(tagName)) return `<${tagName}> would implicitly close <${parent}>`;
  return tableChildren?.includes(tagName) === false
    ? `<${tagName}> would be reparented outside <${parent}>`
    : null;
}
