import type { TextChange } from './text-change.ts';
import { differInLayoutOnly, findChangedLines, findTextChanges, type ChangedPart } from './text-changes.ts';

export interface MergeOptions {
  /** False when `base` is a guess. What they add where I add something too may then be meant in place of mine. */
  readonly isBaseSure?: boolean;
}

/**
 * The changes that two people have made to one text, together; what both add stays, also at one place. Null when one of
 * them takes something away from a word that the other touches too: only a person can tell what is meant there. Where the
 * others have only laid out a line anew, as formatters do after every save, it stays as it is being typed.
 */
export function mergeTexts(
  base: string,
  mine: string,
  theirs: string,
  { isBaseSure = true }: MergeOptions = {},
): string | null {
  if (mine === theirs) return mine;
  const own = findTextChanges(base, mine);
  const isFree = (other: TextChange): boolean =>
    !own.some(
      (one) =>
        isInTheWay(base, one, other) ||
        (!isBaseSure && one.from === other.from && !/^\n|\n$/.test(other.insert)),
    );
  const others = findTextChanges(base, theirs).filter(
    (other) => isFree(other) || !differInLayoutOnly(base.slice(other.from, other.to), other.insert),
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

const isAddition = ({ from, to }: TextChange): boolean => from === to;

/** At one place, what is added comes before what is changed, and whole lines before a line that is still being typed. */
function comesFirst(base: string, other: TextChange, own: TextChange): boolean {
  if (other.from !== own.from) return other.from < own.from;
  if (isAddition(other) !== isAddition(own)) return isAddition(other);
  const isLineStart = other.from === 0 || base[other.from - 1] === '\n';
  return isLineStart && other.insert.endsWith('\n');
}

function isInTheWay(base: string, one: TextChange, other: TextChange): boolean {
  if (isAddition(one) && isAddition(other)) return false;
  const [first, second] = comesFirst(base, one, other) ? [one, other] : [other, one];
  if (second.from < first.to) return true;
  const added = [first, second].map((change) => (isAddition(change) ? change.insert : ''));
  return !/\s/.test(added[0]!.slice(-1) + base.slice(first.to, second.from) + added[1]!.slice(0, 1));
}

/**
 * The same where they don't go together, for a person to choose: the other's lines then follow mine, so that nothing of
 * either is missing.
 */
export function joinTexts(base: string, mine: string, theirs: string): string {
  const [own, others] = [mine, theirs].map((text) => [...findChangedLines(base, text)]);
  let joined = '';
  let position = 0;
  while (own!.length + others!.length > 0) {
    const from = Math.min(...[own, others].map((changes) => changes![0]?.from ?? Infinity));
    const [mineHere, theirsHere]: [ChangedPart[], ChangedPart[]] = [[], []];
    let to = from;
    const isHere = (change: ChangedPart | undefined): boolean =>
      change !== undefined && (change.from === from || change.from < to);
    while (isHere(own![0]) || isHere(others![0])) {
      const [here, changes] = isHere(own![0]) ? [mineHere, own!] : [theirsHere, others!];
      const change = changes.shift()!;
      here.push(change);
      to = Math.max(to, change.from + change.removed.length);
    }
    const lines = base.slice(from, to);
    const [ownLines, otherLines] = [mineHere, theirsHere].map((changes) =>
      applyLineChanges(lines, from, changes),
    );
    joined += base.slice(position, from) + joinLines(lines, ownLines!, otherLines!);
    position = to;
  }
  return joined + base.slice(position);
}

/** What is left of two texts without the lines in which they differ. */
export function findCommonLines(one: string, other: string): string {
  const changes = findChangedLines(one, other).map((change) => ({ ...change, added: '' }));
  return applyLineChanges(one, 0, changes);
}

function applyLineChanges(lines: string, start: number, changes: readonly ChangedPart[]): string {
  return changes.reduceRight(
    (text, { from, removed, added }) =>
      text.slice(0, from - start) + added + text.slice(from - start + removed.length),
    lines,
  );
}

function joinLines(base: string, mine: string, theirs: string): string {
  const merged = mergeTexts(base, mine, theirs);
  if (merged !== null) return merged;
  if (hasOnlyLess(base, theirs)) return mine;
  return hasOnlyLess(base, mine) ? theirs : addLines(mine, theirs);
}

/** Who has only taken something away has written nothing that could be missing. */
const hasOnlyLess = (before: string, after: string): boolean =>
  findTextChanges(before, after).every(({ insert }) => insert === '');

function addLines(lines: string, others: string): string {
  const known = new Set(lines.split('\n'));
  const added = others.split('\n').filter((line) => !known.has(line));
  const end = lines.endsWith('\n') ? '\n' : '';
  return [lines.slice(0, lines.length - end.length), ...added].join('\n') + end;
}
