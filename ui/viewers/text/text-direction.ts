/** A line whose first letter comes later than this has thousands of other characters before it. */
const EXAMINED_LENGTH = 500;
const FIRST_STRONG = /[\p{L}\u200e\u200f]/u;
const RIGHT_TO_LEFT =
  /[\u0590-\u08ff\u200f\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;

export type TextDirection = 'ltr' | 'rtl';

/**
 * The direction of a text's first letter; null for numbers and the like, which run as the text around them. The browser's
 * own search goes through the text again at each change.
 */
export function findTextDirection(text: string): TextDirection | null {
  const [first] = FIRST_STRONG.exec(text.slice(0, EXAMINED_LENGTH)) ?? [];
  if (first === undefined) return null;
  return RIGHT_TO_LEFT.test(first) ? 'rtl' : 'ltr';
}
