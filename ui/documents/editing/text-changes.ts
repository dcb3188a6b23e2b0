import { diffLines } from 'diff';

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

/** Texts that differ in more lines than this are compared as a whole. */
const MAX_CHANGED_LINES = 400;

/** The same in separate parts, in their order: what lies between them has not changed, and whoever reads it stays there. */
export function findTextChanges(before: string, after: string): readonly TextChange[] {
  const whole = findTextChange(before, after);
  if (!whole) return [];
  const lines = diffLines(before, after, { maxEditLength: MAX_CHANGED_LINES });
  if (!lines) return [whole];

  const changes: TextChange[] = [];
  let position = 0;
  for (const [index, { value, added, removed }] of lines.entries()) {
    const next = lines[index + 1];
    if (removed) {
      let start = position;
      for (const [old, inserted] of pairLines(value, next?.added ? next.value : '')) {
        for (const change of findChangesInLine(old, inserted)) {
          changes.push({ ...change, from: start + change.from, to: start + change.to });
        }
        start += old.length;
      }
    } else if (added && !lines[index - 1]?.removed) {
      changes.push({ from: position, to: position, insert: value });
    }
    if (!added) position += value.length;
  }
  return changes;
}

/** What formatters add, take and exchange, up to the next letter. */
const LAYOUT = /[\s;,'"`()]*/y;

/** Where a line is only laid out anew, its words stay untouched, and with them whoever has typed them can undo that. */
function findChangesInLine(before: string, after: string): readonly TextChange[] {
  const whole = findTextChange(before, after);
  if (!whole) return [];
  const changes: TextChange[] = [];
  let [at, there] = [0, 0];
  for (;;) {
    const [old, inserted] = [readLayout(before, at), readLayout(after, there)];
    const change = findTextChange(old, inserted);
    if (change) changes.push({ ...change, from: at + change.from, to: at + change.to });
    at += old.length;
    there += inserted.length;
    if (before[at] !== after[there]) return [whole];
    if (at === before.length) return changes;
    at += 1;
    there += 1;
  }
}

function readLayout(text: string, position: number): string {
  LAYOUT.lastIndex = position;
  return LAYOUT.exec(text)![0];
}

/** As many lines as before are the same lines. */
function pairLines(before: string, after: string): readonly (readonly [string, string])[] {
  const [old, inserted] = [before, after].map((text) => text.split(/(?<=\n)/));
  return old!.length === inserted!.length
    ? old!.map((line, index) => [line, inserted![index]!] as const)
    : [[before, after]];
}

/**
 * The changes that two people have made to one text, together; what both add stays, also at one place. Null when one of
 * them takes something away on a line that the other touches too: only a person can tell what is meant there. Where the
 * others have only laid out a line anew, as formatters do after every save, the line stays as it is being typed.
 */
export function mergeTexts(base: string, mine: string, theirs: string): string | null {
  const own = findTextChanges(base, mine);
  const isFree = (other: TextChange): boolean => !own.some((one) => isInTheWay(base, one, other));
  const others = findTextChanges(base, theirs).filter(
    (other) => isFree(other) || !differInSpaceOnly(base.slice(other.from, other.to), other.insert),
  );
  if (!others.every(isFree)) return null;

  let merged = '';
  let position = 0;
  const [ownLeft, othersLeft] = [[...own], [...others]];
  for (;;) {
    const [one, other] = [ownLeft[0], othersLeft[0]];
    const change = other && (!one || comesFirst(base, other, one)) ? othersLeft.shift() : ownLeft.shift();
    if (!change) return merged + base.slice(position);
    merged += base.slice(position, change.from) + change.insert;
    position = change.to;
  }
}

/** At one place, whole lines come before a line that is still being typed. */
function comesFirst(base: string, other: TextChange, own: TextChange): boolean {
  if (other.from !== own.from) return other.from < own.from;
  const isLineStart = other.from === 0 || base[other.from - 1] === '\n';
  return isLineStart && other.insert.endsWith('\n');
}

/** Also true for equal texts. Long ones are mostly told apart without reading them to the end. */
export function differInSpaceOnly(one: string, other: string): boolean {
  for (let [at, there] = [0, 0]; ; at += 1, there += 1) {
    while (isSpace(one, at)) at += 1;
    while (isSpace(other, there)) there += 1;
    if (at >= one.length || there >= other.length) return at >= one.length && there >= other.length;
    if (one[at] !== other[there]) return false;
  }
}

function isSpace(text: string, position: number): boolean {
  const code = text.charCodeAt(position);
  return code === 32 || (code >= 9 && code <= 13);
}

function isInTheWay(base: string, one: TextChange, other: TextChange): boolean {
  if (one.from === one.to && other.from === other.to) return false;
  const [first, second] = one.from < other.from ? [one, other] : [other, one];
  return !base.slice(first.to, second.from).includes('\n');
}
