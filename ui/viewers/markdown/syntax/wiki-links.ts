/*
 * Finds double-bracket links in Markdown text and describes them by offsets into the source and by
 * cut-out strings. Both the search over a whole text and the reading at a known place look for the
 * closing brackets with the same scanner, then hand the two offsets to one reader. That reader
 * splits alias from target and path from heading, and returns null for an empty target, so callers
 * get no token for it.
 */
import { isEscapedInlineToken, scanUnescapedDelimiterOnLine } from './inline-tokens.ts';

/** `[[target#heading|alias]]` */
export interface MarkdownWikiLinkToken {
  readonly from: number;
  readonly to: number;
  readonly openingFrom: number;
  readonly openingTo: number;
  readonly targetFrom: number;
  readonly targetTo: number;
  readonly aliasFrom: number | null;
  readonly aliasTo: number | null;
  readonly closingFrom: number;
  readonly closingTo: number;
  /** As it was written, with the heading. */
  readonly target: string;
  readonly targetPath: string;
  readonly heading: string | null;
  /** What is shown. */
  readonly label: string;
}

interface MarkdownWikiLinkTargetParts {
  readonly targetPath: string;
  readonly heading: string | null;
}

const OPENING = '[[';
const CLOSING = ']]';

/** Those of embeds, `![[picture.png]]`, are among them. */
export function findWikiLinkTokens(source: string): readonly MarkdownWikiLinkToken[] {
  const tokens: MarkdownWikiLinkToken[] = [];
  let cursor = source.indexOf(OPENING);
  while (cursor !== -1) {
    // An escaped opening moves the search by one character and not by two, since brackets may
    // overlap: in three brackets in a row the second and third can still open a link.
    if (isEscapedInlineToken(source, cursor)) {
      cursor = source.indexOf(OPENING, cursor + 1);
      continue;
    }
    const { closingIndex, nextIndex } = scanUnescapedDelimiterOnLine(source, cursor + 2, CLOSING);
    const token = closingIndex === -1 ? null : readToken(source, cursor, closingIndex);
    if (token) tokens.push(token);
    // The scanner also gives the place to go on from, whether or not a closing was found or the
    // token was dropped.
    cursor = source.indexOf(OPENING, nextIndex);
  }
  return tokens;
}

export function splitWikiLinkTarget(target: string): MarkdownWikiLinkTargetParts {
  const hash = target.indexOf('#');
  if (hash === -1) return { targetPath: target.trim(), heading: null };
  // The first hash divides: "a#b#c" gives the path "a" and the heading "b#c", while "a#" gives the
  // heading null.
  return { targetPath: target.slice(0, hash).trim(), heading: target.slice(hash + 1).trim() || null };
}

/** The link that begins there. */
export function readWikiLinkToken(source: string, from: number): MarkdownWikiLinkToken | null {
  // The caller must pass the offset of an opening; neither the brackets nor an escape before them
  // is checked here.
  const { closingIndex } = scanUnescapedDelimiterOnLine(source, from + OPENING.length, CLOSING);
  return closingIndex === -1 ? null : readToken(source, from, closingIndex);
}

/** Null for one that names nothing. */
function readToken(source: string, from: number, closingFrom: number): MarkdownWikiLinkToken | null {
  const openingTo = from + OPENING.length;
  const closingTo = closingFrom + CLOSING.length;
  const content = source.slice(openingTo, closingFrom);
  const { closingIndex: pipe } = scanUnescapedDelimiterOnLine(content, 0, '|');
  // The pipe was found within the content, so openingTo is added to make it an offset into the
  // source.
  const target = trimmedRange(source, openingTo, pipe === -1 ? closingFrom : openingTo + pipe);
  if (target.from === target.to) return null;
  const alias = pipe === -1 ? null : trimmedRange(source, openingTo + pipe + 1, closingFrom);
  // A blank alias counts as none, so "[[a| ]]" is labelled "a".
  const hasAlias = alias !== null && alias.from < alias.to;

  const text = source.slice(target.from, target.to);
  const { targetPath, heading } = splitWikiLinkTarget(text);
  const name = targetPath === '' && heading !== null ? heading : text;
  return {
    from,
    to: closingTo,
    openingFrom: from,
    openingTo,
    targetFrom: target.from,
    targetTo: target.to,
    aliasFrom: hasAlias ? alias.from : null,
    aliasTo: hasAlias ? alias.to : null,
    closingFrom,
    closingTo,
    target: text,
    targetPath,
    heading,
    label: hasAlias ? source.slice(alias.from, alias.to) : name,
  };
}

function trimmedRange(
  source: string,
  from: number,
  to: number,
): { readonly from: number; readonly to: number } {
  const text = source.slice(from, to);
  // With from 2 and the text "  a ", start is 2 + 4 - 2 = 4 and the end is 5. Blank text gives an
  // empty range, which the callers test for.
  const start = from + text.length - text.trimStart().length;
  return { from: start, to: start + text.trim().length };
}
