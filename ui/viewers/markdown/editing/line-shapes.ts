/*
 * How lines begin: `  - [x] `, `12. `, `> `. The parser decides whether a line is an item at all; these say what stands
 * in front of its text.
 */

export interface ListPrefix {
  readonly indentation: string;
  /** "-", "*", "+", "12." or "3)" */
  readonly marker: string;
  /** "[ ]", "[x]" or empty. */
  readonly checkbox: string;
  /** All of it, with the space behind. */
  readonly text: string;
}

export function readListPrefix(line: string): ListPrefix | null {
  const match = /^(\s*)([-*+]|\d+[.)])(?:\s+(\[[ xX]\])(?=\s|$)\s?|\s+)/.exec(`${line} `);
  if (!match) return null;
  const [text, indentation = '', marker = '', checkbox = ''] = match;
  return { indentation, marker, checkbox, text: text.slice(0, line.length) };
}

/** Quote signs with the space behind each. */
export function readQuotePrefix(line: string): string {
  return /^(?:\s{0,3}>\s?)*/.exec(line)![0];
}

export function isOrdered(marker: string): boolean {
  return /^\d/.test(marker);
}

/** "9)" goes on with "10)", "-" with "-". */
export function getNextMarker(marker: string): string {
  return isOrdered(marker) ? `${Number.parseInt(marker) + 1}${marker.at(-1)}` : marker;
}
