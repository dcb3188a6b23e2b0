import type { Text } from '@codemirror/state';

/** A longer one is a text that happens to begin with a rule. */
const MAX_LENGTH = 16_384;

/**
 * The end of the lines between two `---` at the beginning, which say something about a text and are no part of it;
 * 0 without them. The parser looks ahead one line only, so it takes them for a rule and a paragraph.
 */
export function getFrontMatterEnd(doc: Text): number {
  if (!isEdge(doc.line(1).text)) return 0;
  for (let number = 2; number <= doc.lines; number += 1) {
    const { from, to, text } = doc.line(number);
    if (from > MAX_LENGTH) return 0;
    if (isEdge(text)) return to;
  }
  return 0;
}

function isEdge(line: string): boolean {
  return /^---\s*$/.test(line);
}
