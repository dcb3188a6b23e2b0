import { diffArrays, diffLines } from 'diff';
import type { TextChange } from './text-change.ts';

/** Equal texts are found many times faster by comparing pieces of this length than by comparing letters. */
const PIECE = 4096;

/** What is left when the common beginning and end are taken away; null for equal texts. */
export function findTextChange(before: string, after: string): TextChange | null {
  if (before === after) return null;
  const shorter = Math.min(before.length, after.length);
  const isSame = (length: number, at: number, there = at): boolean =>
    before.slice(at, at + length) === after.slice(there, there + length);
  let from = 0;
  while (from + PIECE <= shorter && isSame(PIECE, from)) from += PIECE;
  while (from < shorter && before.charCodeAt(from) === after.charCodeAt(from)) from += 1;

  let [to, end] = [before.length, after.length];
  const start = from + PIECE;
  while (to >= start && end >= start && isSame(PIECE, to - PIECE, end - PIECE))
    [to, end] = [to - PIECE, end - PIECE];
  while (to > from && end > from && before.charCodeAt(to - 1) === after.charCodeAt(end - 1))
    [to, end] = [to - 1, end - 1];
  return { from, to, insert: after.slice(from, end) };
}

/** Texts that differ in more lines or words than this are compared as a whole. */
const MAX_CHANGES = 400;

/** A place in an old text, with what stood there and what stands there now. */
export interface ChangedPart {
  readonly from: number;
  readonly removed: string;
  readonly added: string;
}

/** What is left when the lines, or words, are taken away that begin and end both texts. */
function findChangedPart(before: string, after: string, border: '\n' | ' '): ChangedPart | null {
  const change = findTextChange(before, after);
  if (!change) return null;
  const from = change.from === 0 ? 0 : before.lastIndexOf(border, change.from - 1) + 1;
  const end = before.indexOf(border, change.to) + 1 || before.length;
  const added = after.slice(from, after.length - (before.length - end));
  return { from, removed: before.slice(from, end), added };
}

interface DiffPart {
  readonly value: string | readonly string[];
  readonly added: boolean;
  readonly removed: boolean;
}

/** What was removed at a place and what was added there belong together. */
function pairParts(parts: readonly DiffPart[], start: number): readonly ChangedPart[] {
  const changes: ChangedPart[] = [];
  const read = (part: DiffPart | undefined): string => (part ? [part.value].flat().join('') : '');
  let from = start;
  for (const [index, part] of parts.entries()) {
    const next = parts[index + 1];
    const text = read(part);
    if (part.removed) changes.push({ from, removed: text, added: next?.added ? read(next) : '' });
    else if (part.added && !parts[index - 1]?.removed) changes.push({ from, removed: '', added: text });
    if (!part.added) from += text.length;
  }
  return changes;
}

/** As many lines as before are the same lines; else they are compared together. */
export function findChangedLines(before: string, after: string): readonly ChangedPart[] {
  const whole = findChangedPart(before, after, '\n');
  if (!whole) return [];
  const parts = diffLines(whole.removed, whole.added, { maxEditLength: MAX_CHANGES });
  if (!parts) return [whole];
  return pairParts(parts, whole.from).flatMap((lines) => {
    const [old, inserted] = [lines.removed, lines.added].map((text) => text.split(/(?<=\n)/));
    if (old!.length !== inserted!.length) return [lines];
    let { from } = lines;
    return old!.map((removed, index) => {
      const line = { from, removed, added: inserted![index]! };
      from += removed.length;
      return line;
    });
  });
}

const WORD_SPACE_OR_SIGN = /[\p{L}\p{M}\p{N}_]+|\s+|./gsu;

/** Compares word by word. A line of which most has changed counts as rewritten. */
function findChangedWords({ from: start, removed: before, added: after }: ChangedPart): {
  readonly words: readonly ChangedPart[];
  readonly isRewritten: boolean;
} {
  const whole = findChangedPart(before, after, ' ');
  if (!whole) return { words: [], isRewritten: false };
  const [old, inserted] = [whole.removed, whole.added].map((text) => text.match(WORD_SPACE_OR_SIGN) ?? []);
  const parts = diffArrays<string>(old!, inserted!, { maxEditLength: MAX_CHANGES });
  const from = start + whole.from;
  const words = parts ? pairParts(parts, from) : [{ ...whole, from }];
  const kept = words.reduce((length, { removed }) => length - removed.length, before.length);
  const isWhole = kept === before.length; // something was only added
  return { words, isRewritten: !isWhole && 2 * kept < Math.max(before.length, after.length) };
}

/** The same in whole words, in their order. */
export function findWordChanges(before: string, after: string): readonly ChangedPart[] {
  return findChangedLines(before, after).flatMap((line) => {
    const { words, isRewritten } = findChangedWords(line);
    return isRewritten ? [line] : words;
  });
}

/** The same in separate parts, in their order: what lies between them has not changed, and whoever reads it stays there. */
export function findTextChanges(before: string, after: string): readonly TextChange[] {
  return findWordChanges(before, after).flatMap(({ from, removed, added }) => {
    const change = findTextChange(removed, added);
    return change ? [{ ...change, from: from + change.from, to: from + change.to }] : [];
  });
}

/**
 * How many words one has to change, add or take away to make the other text. What formatters add, take and exchange
 * doesn't count.
 */
export function countChangedWords(before: string, after: string): number {
  const counts = findChangedLines(before, after).flatMap((line) => {
    const { words, isRewritten } = findChangedWords(line);
    const isSameLine = !isRewritten && countLines(line.removed) === countLines(line.added);
    return words.map(({ removed, added }) => {
      if (differInLayoutOnly(removed, added)) return 0;
      const [old, inserted] = [removed, added].map(
        (text) => text.match(WORD_SPACE_OR_SIGN)?.filter(withoutLayout).length ?? 0,
      );
      return isSameLine ? Math.max(old!, inserted!) : old! + inserted!;
    });
  });
  return counts.reduce((sum, count) => sum + count, 0);
}

const countLines = (text: string): number => text.split('\n').length;

/** Also true for equal texts. */
export function differInLayoutOnly(one: string, other: string): boolean {
  return withoutLayout(one) === withoutLayout(other);
}

/** Formatters add, take and exchange what is left out here. */
function withoutLayout(text: string): string {
  return text.replace(/[\s;,'"`()]/g, '');
}
