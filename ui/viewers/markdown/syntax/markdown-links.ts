import { isEscapedInlineToken, scanUnescapedDelimiterOnLine } from './inline-tokens.ts';

/** `[label](destination "title")` */
export interface MarkdownLinkToken {
  readonly from: number;
  readonly to: number;
  readonly labelFrom: number;
  readonly labelTo: number;
  /** All between the parentheses. */
  readonly hrefFrom: number;
  readonly hrefTo: number;
  readonly label: string;
  /** The destination alone. */
  readonly href: string;
}

const ANGLE_DESTINATION = /^<([^>\n]+)>(?:\s+(["'])[^"']*["'])?$/;

/** Links that name their destination, not pictures. Each line is read once, whatever stands in it. */
export function findMarkdownLinkTokens(source: string): readonly MarkdownLinkToken[] {
  const tokens: MarkdownLinkToken[] = [];
  let cursor = source.indexOf('[');
  while (cursor !== -1) {
    if (source[cursor - 1] === '!' || isEscapedInlineToken(source, cursor)) {
      cursor = source.indexOf('[', cursor + 1);
      continue;
    }
    const label = scanUnescapedDelimiterOnLine(source, cursor + 1, ']');
    let next = label.nextIndex;
    if (label.closingIndex > cursor + 1 && source[label.closingIndex + 1] === '(') {
      const hrefFrom = label.closingIndex + 2;
      const destination = scanDestination(source, hrefFrom);
      next = destination.nextIndex;
      const hrefTo = destination.closingIndex;
      const text = source.slice(cursor + 1, label.closingIndex);
      const href = hrefTo === -1 ? null : parseLinkDestination(source.slice(hrefFrom, hrefTo));
      if (href !== null && text.trim() !== '') {
        tokens.push({
          from: cursor,
          to: hrefTo + 1,
          labelFrom: cursor + 1,
          labelTo: label.closingIndex,
          hrefFrom,
          hrefTo,
          label: text,
          href,
        });
      }
    }
    cursor = source.indexOf('[', next);
  }
  return tokens;
}

export function isExternalMarkdownHref(href: string): boolean {
  return /^(?:[a-z][a-z\d+.-]*:|\/\/)/i.test(href.trim());
}

/** What stands between the parentheses, without its title. Null when nothing is left. */
export function parseLinkDestination(raw: string): string | null {
  const text = raw.trim();
  const angle = ANGLE_DESTINATION.exec(text);
  if (angle) return angle[1]!.trim() || null;
  const title = findTitle(text);
  return (title === -1 ? text : text.slice(0, title)).trim() || null;
}

/** Where a quoted title at the end begins, or -1. Only a space before it makes it one. */
function findTitle(text: string): number {
  const quote = text.at(-1);
  if (quote !== '"' && quote !== "'") return -1;
  let opening = text.length - 1;
  do opening = text.lastIndexOf(quote, opening - 1);
  while (opening > 0 && isEscapedInlineToken(text, opening));
  return opening > 0 && /\s/.test(text[opening - 1]!) ? opening : -1;
}

/** To the parenthesis that closes the destination; those in it are balanced, and those in quotes don't count. */
function scanDestination(
  source: string,
  start: number,
): { readonly closingIndex: number; readonly nextIndex: number } {
  let depth = 0;
  let quote = '';
  for (let index = start; index < source.length; index += 1) {
    const character = source[index]!;
    if (character === '\n') return { closingIndex: -1, nextIndex: index + 1 };
    if (character === '\\' && source[index + 1] !== '\n') index += 1;
    else if (quote !== '') quote = character === quote ? '' : quote;
    else if (character === '"' || character === "'") quote = character;
    else if (character === '(') depth += 1;
    else if (character === ')') {
      if (depth === 0) return { closingIndex: index, nextIndex: index + 1 };
      depth -= 1;
    }
  }
  return { closingIndex: -1, nextIndex: source.length };
}
