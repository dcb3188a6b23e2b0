/*
 * Finds markdown and wiki links in plain text and takes them apart, without a syntax tree. Both
 * finders jump from one opening to the next, pass over escaped ones, and go on behind what they
 * have read, so tokens don't overlap. A link has to close on its own line. Nothing is kept between
 * calls.
 */
import { isEscapedInlineToken, scanUnescapedDelimiterOnLine } from '../syntax/inline-delimiters.ts';

/** `[label](href "title")`. All places are offsets in the text that was searched. */
export interface MarkdownLinkToken {
  readonly from: number;
  readonly to: number;
  readonly labelFrom: number;
  readonly labelTo: number;
  /** Between the parentheses, with the title. */
  readonly hrefFrom: number;
  readonly hrefTo: number;
  readonly label: string;
  /**
   * Without title, angle brackets and outer white space, so it can be shorter than the range from
   * `hrefFrom` to `hrefTo`.
   */
  readonly href: string;
}

/** `[[target#heading|alias]]` */
export interface MarkdownWikiLinkToken extends MarkdownWikiLinkTargetParts {
  readonly from: number;
  readonly to: number;
  readonly openingFrom: number;
  readonly openingTo: number;
  readonly targetFrom: number;
  readonly targetTo: number;
  /**
   * Null without a bar, and also when only white space follows it.
   */
  readonly aliasFrom: number | null;
  readonly aliasTo: number | null;
  readonly closingFrom: number;
  readonly closingTo: number;
  /** With the heading. */
  readonly target: string;
  /** What is shown of the link. */
  readonly label: string;
}

export interface MarkdownWikiLinkTargetParts {
  readonly targetPath: string;
  readonly heading: string | null;
}

/** The links in a text, from left to right; pictures are none. */
export function findMarkdownLinkTokens(source: string): readonly MarkdownLinkToken[] {
  const tokens: MarkdownLinkToken[] = [];
  let from = source.indexOf('[');
  while (from >= 0) {
    const isPicture = source[from - 1] === '!';
    if (isPicture || isEscapedInlineToken(source, from)) {
      from = source.indexOf('[', from + 1);
      continue;
    }
    const labelFrom = from + 1;
    const { closingIndex: labelTo, nextIndex } = scanUnescapedDelimiterOnLine(source, labelFrom, ']');
    const hrefFrom = labelTo + 2;
    let next = nextIndex;
    // The comparison rules out an empty label as well as a missing bracket, where `labelTo` is
    // negative. In `[a [b] c](x)` the label ends at the first `]`, no parenthesis follows, and
    // there is no link.
    if (labelTo > labelFrom && source[nextIndex] === '(') {
      const { closingIndex: hrefTo, nextIndex: to, href } = readDestination(source, hrefFrom);
      const label = source.slice(labelFrom, labelTo);
      // An unclosed destination has an empty `href`, which keeps its `hrefTo` of -1 out of the
      // tokens.
      if (label.trim() && href) tokens.push({ from, to, labelFrom, labelTo, hrefFrom, hrefTo, label, href });
      next = to;
    }
    from = source.indexOf('[', next);
  }
  return tokens;
}

/** Whether the address leads out of the workspace, or names something by a scheme. */
export function isExternalMarkdownHref(href: string): boolean {
  return /^\s*([a-z][a-z\d+.-]*:|\/\/)/i.test(href);
}

export function findWikiLinkTokens(source: string): readonly MarkdownWikiLinkToken[] {
  const tokens: MarkdownWikiLinkToken[] = [];
  let from = source.indexOf('[[');
  while (from >= 0) {
    if (isEscapedInlineToken(source, from)) {
      // One step only: in `\[[[a]]` the second bracket still opens a link.
      from = source.indexOf('[[', from + 1);
      continue;
    }
    const { closingIndex, nextIndex } = scanUnescapedDelimiterOnLine(source, from + 2, ']]');
    const token = closingIndex < 0 ? null : readWikiLink(source, from, closingIndex);
    if (token) tokens.push(token);
    from = source.indexOf('[[', nextIndex);
  }
  return tokens;
}

/** The link that begins there. */
export function readWikiLinkToken(source: string, from: number): MarkdownWikiLinkToken | null {
  if (!source.includes(']]', from)) return null; // a text may hold thousands of brackets
  const { closingIndex } = scanUnescapedDelimiterOnLine(source, from + 2, ']]');
  return closingIndex < 0 ? null : readWikiLink(source, from, closingIndex);
}

/**
 * Only the first `#` divides: `a#b#c` gives the path `a` and the heading `b#c`. `Note#` has no
 * heading, and `#Part` an empty path.
 */
export function splitWikiLinkTarget(target: string): MarkdownWikiLinkTargetParts {
  const [targetPath = '', ...heading] = target.split('#');
  return { targetPath: targetPath.trim(), heading: heading.join('#').trim() || null };
}

interface Destination {
  /** -1 when the line ends before it. */
  readonly closingIndex: number;
  readonly nextIndex: number;
  readonly href: string;
}

/** Reads up to the parenthesis that closes the one before `start`. Those inside a title don't count. */
function readDestination(source: string, start: number): Destination {
  // Counts parentheses opened within the address. In `f(x).md)` it goes to 1, back to 0, and the
  // last one makes it -1, which ends the link.
  let depth = 0;
  let title = { from: start, to: start };
  for (let index = start; index < source.length; index += 1) {
    const character = source[index]!;
    if (character === '\n') return { closingIndex: -1, nextIndex: index + 1, href: '' };
    // The escaped character is skipped, but never a line break, which must still end the search.
    if (character === '\\' && source[index + 1] !== '\n') index += 1;
    else if (character === '(') depth += 1;
    else if (character === ')') {
      depth -= 1;
      if (depth >= 0) continue;
      // A quoted part is a title only if nothing but white space follows it; otherwise it stays in
      // the address.
      const endsWithTitle = title.to > title.from && source.slice(title.to, index).trim() === '';
      const address = source.slice(start, endsWithTitle ? title.from : index).trim();
      // Angle brackets let an address hold anything.
      const href = /^<([^<>]+)>$/.exec(address)?.[1]?.trim() ?? address;
      return { closingIndex: index, nextIndex: index + 1, href };
    } else if (isQuote(character) && /\s/.test(source[index - 1]!)) {
      const end = scanUnescapedDelimiterOnLine(source, index + 1, character);
      // A quote without a partner is an ordinary character, and parentheses behind it count again.
      if (end.closingIndex < 0) continue;
      title = { from: index, to: end.nextIndex };
      // The loop steps on from the closing quote, so `(best)` inside a title never reaches
      // `depth`.
      index = end.closingIndex;
    }
  }
  return { closingIndex: -1, nextIndex: source.length, href: '' };
}

function isQuote(character: string): boolean {
  return character === '"' || character === "'";
}

function readWikiLink(source: string, from: number, closingFrom: number): MarkdownWikiLinkToken | null {
  const openingTo = from + 2;
  // Cutting the text off at the closing marks hides bars behind the link, and cutting only the end
  // keeps the offsets valid.
  const bar = scanUnescapedDelimiterOnLine(source.slice(0, closingFrom), openingTo, '|');
  const hasAlias = bar.closingIndex >= 0;
  const target = trimRange(source, openingTo, hasAlias ? bar.closingIndex : closingFrom);
  const alias = hasAlias ? trimRange(source, bar.nextIndex, closingFrom) : null;
  if (!target) return null;
  const parts = splitWikiLinkTarget(target.text);
  // The label falls back from the alias to the heading, if there is no path, and then to the whole
  // target: `[[#Part]]` shows `Part`, `[[a#b]]` shows `a#b`.
  return {
    ...parts,
    from,
    to: closingFrom + 2,
    openingFrom: from,
    openingTo,
    targetFrom: target.from,
    targetTo: target.to,
    aliasFrom: alias?.from ?? null,
    aliasTo: alias?.to ?? null,
    closingFrom,
    closingTo: closingFrom + 2,
    target: target.text,
    label: alias?.text ?? (parts.targetPath === '' && parts.heading !== null ? parts.heading : target.text),
  };
}

/** Null when nothing but white space is there. */
function trimRange(source: string, from: number, to: number) {
  const written = source.slice(from, to);
  const text = written.trim();
  // For ` a # b ` cut from 2 to 9, seven characters less the six left after trimming the start
  // give 3, and the five of the text end at 8.
  const start = from + written.length - written.trimStart().length;
  return text === '' ? null : { from: start, to: start + text.length, text };
}
