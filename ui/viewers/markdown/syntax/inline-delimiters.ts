/** Whether a backslash takes the character's meaning away; two of them mean each other. */
export function isEscapedInlineToken(source: string, index: number): boolean {
  let start = index;
  while (source[start - 1] === '\\') start -= 1;
  return (index - start) % 2 === 1;
}

interface InlineTokenClosingScan {
  /** -1 when the line ends without the delimiter. */
  readonly closingIndex: number;
  /** Where the search for the next token goes on. */
  readonly nextIndex: number;
}

/** Finds the end of what has begun: a token never goes on in the next line. */
export function scanUnescapedDelimiterOnLine(
  source: string,
  start: number,
  delimiter: string,
): InlineTokenClosingScan {
  for (let index = start; index < source.length; index += 1) {
    if (source[index] === '\n') return { closingIndex: -1, nextIndex: index + 1 };
    if (source[index] === '\\' && source[index + 1] !== '\n') index += 1;
    else if (source.startsWith(delimiter, index)) {
      return { closingIndex: index, nextIndex: index + delimiter.length };
    }
  }
  return { closingIndex: -1, nextIndex: source.length };
}
