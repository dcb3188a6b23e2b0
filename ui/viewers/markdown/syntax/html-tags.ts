import type { MarkdownHtmlAttribute } from '../contract/feature-data.ts';

/** A tag as it was written. */
export interface MarkdownHtmlTagToken {
  readonly from: number;
  readonly to: number;
  /** In lower case. */
  readonly tagName: string;
  readonly closing: boolean;
  /** Nothing closes it. */
  readonly selfClosing: boolean;
  readonly attributes: readonly MarkdownHtmlAttribute[];
}

const VOID_TAGS: ReadonlySet<string> = new Set(
  'area base br col embed hr img input link meta source track wbr'.split(' '),
);

const NAME = /<(\/?)([a-z][a-z\d-]*)(?=[\t\n\f\r />])/iy;
const ATTRIBUTE =
  /[\t\n\f\r ]*([^\t\n\f\r "'<>/=]+)(?:[\t\n\f\r ]*=[\t\n\f\r ]*(?:"([^"]*)"|'([^']*)'|([^\t\n\f\r "'<=`>]+)))?/y;
const END = /[\t\n\f\r ]*(?:(\/)[\t\n\f\r ]*)?>/y;

/** The tag that begins there; null for anything that a reader would not take for one. */
export function readHtmlTag(source: string, from: number): MarkdownHtmlTagToken | null {
  const name = matchAt(NAME, source, from);
  if (!name) return null;
  const closing = name[1] === '/';
  const tagName = name[2]!.toLowerCase();
  const attributes: MarkdownHtmlAttribute[] = [];
  let position = NAME.lastIndex;
  for (let end = matchAt(END, source, position); ; end = matchAt(END, source, position)) {
    if (end) {
      if (closing && end[1] === '/') return null;
      const selfClosing = !closing && (end[1] === '/' || VOID_TAGS.has(tagName));
      return { from, to: END.lastIndex, tagName, closing, selfClosing, attributes };
    }
    const attribute = closing ? null : matchAt(ATTRIBUTE, source, position);
    if (!attribute) return null;
    const value = attribute[2] ?? attribute[3] ?? attribute[4] ?? null;
    position = ATTRIBUTE.lastIndex;
    attributes.push({ name: attribute[1]!.toLowerCase(), value });
  }
}

/** All tags outside comments and the like. A `<` that begins none is text, and costs no second look at what follows. */
export function scanMarkdownHtmlTagTokens(source: string): readonly MarkdownHtmlTagToken[] {
  const tokens: MarkdownHtmlTagToken[] = [];
  for (let from = source.indexOf('<'); from >= 0;) {
    const specialEnd = findSpecialConstructEnd(source, from);
    if (specialEnd === -1) break;
    const token = specialEnd === null ? readHtmlTag(source, from) : null;
    if (token) tokens.push(token);
    from = source.indexOf('<', specialEnd ?? token?.to ?? from + 1);
  }
  return tokens;
}

const SPECIAL_CONSTRUCTS = [
  ['<!--', '-->'],
  ['<![CDATA[', ']]>'],
  ['<?', '?>'],
  ['<!', '>'],
] as const;

/** Behind a comment, a declaration or the like; -1 when it does not end, null when none begins there. */
export function findSpecialConstructEnd(source: string, from: number): number | null {
  if (source[from + 1] !== '!' && source[from + 1] !== '?') return null;
  const [opening, closing] = SPECIAL_CONSTRUCTS.find(([start]) => source.startsWith(start, from))!;
  const end = source.indexOf(closing, from + opening.length);
  return end < 0 ? -1 : end + closing.length;
}

function matchAt(pattern: RegExp, source: string, position: number): RegExpExecArray | null {
  pattern.lastIndex = position;
  return pattern.exec(source);
}
