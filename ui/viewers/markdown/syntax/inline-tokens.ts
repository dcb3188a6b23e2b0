export interface InlineTokenClosingScan {
  /** Where the delimiter begins, or -1. */
  readonly closingIndex: number;
  /** Where to go on, so that a line full of openings is read once. */
  readonly nextIndex: number;
}

/** Looks for a delimiter on the same line; a backslash takes the meaning from the character behind it. */
export function scanUnescapedDelimiterOnLine(
  source: string,
  start: number,
  delimiter: string,
): InlineTokenClosingScan {
  let index = Math.max(0, start);
  while (index < source.length) {
    const character = source[index];
    if (character === '\n') return { closingIndex: -1, nextIndex: index + 1 };
    if (character === '\\' && source[index + 1] !== '\n') index += 2;
    else if (source.startsWith(delimiter, index)) {
      return { closingIndex: index, nextIndex: index + delimiter.length };
    } else index += 1;
  }
  return { closingIndex: -1, nextIndex: source.length };
}

/** An odd number of backslashes stands before it. */
export function isEscapedInlineToken(source: string, index: number): boolean {
  let backslashes = 0;
  while (source[index - 1 - backslashes] === '\\') backslashes += 1;
  return backslashes % 2 === 1;
}
