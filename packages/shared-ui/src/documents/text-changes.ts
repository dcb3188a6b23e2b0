/** The part of an old text, between two positions, that a new text has changed. */
export interface TextChange {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

/** What is left when the common beginning and end are taken away; null for equal texts. */
export function findTextChange(before: string, after: string): TextChange | null {
  if (before === after) return null;
  const shorter = Math.min(before.length, after.length);
  let from = 0;
  while (from < shorter && before.charCodeAt(from) === after.charCodeAt(from)) from += 1;
  let end = 0;
  const isSameEnd = (): boolean =>
    before.charCodeAt(before.length - 1 - end) === after.charCodeAt(after.length - 1 - end);
  while (end < shorter - from && isSameEnd()) end += 1;
  return { from, to: before.length - end, insert: after.slice(from, after.length - end) };
}

/**
 * Two changes of one text together; what both add stays, also at one place. Null when one of them takes something away
 * on a line that the other touches too: only a person can tell what is meant there.
 */
export function mergeTexts(base: string, mine: string, theirs: string): string | null {
  const own = findTextChange(base, mine);
  const other = findTextChange(base, theirs);
  if (!own || !other) return own ? mine : theirs;
  // At one place, whole lines come before a line that is still being typed.
  const isOtherFirst = other.from < own.from || (other.from === own.from && other.insert.endsWith('\n'));
  const [first, second] = isOtherFirst ? [other, own] : [own, other];
  const isAddedOnly = own.from === own.to && other.from === other.to;
  if (!isAddedOnly && !base.slice(first.to, second.from).includes('\n')) return null;
  return (
    base.slice(0, first.from) +
    first.insert +
    base.slice(first.to, second.from) +
    second.insert +
    base.slice(second.to)
  );
}
