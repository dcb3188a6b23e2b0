import type { AiEditHunk } from './ai-edit-records.ts';

type Hunk = Omit<AiEditHunk, 'id'>;

/** Lines of both texts together. The time to compare them grows with the square; more become a single hunk. */
const MAX_EXACT_DIFF_LINES = 2200;

/** The runs of lines in which two texts differ. Line breaks of another kind make no difference. */
export function buildHunks(before: string, after: string): readonly Hunk[] {
  const [oldText, newText] = [unifyLineBreaks(before), unifyLineBreaks(after)];
  if (oldText === newText) return [];
  const [oldCount, newCount] = [countLines(oldText), countLines(newText)];
  if (oldCount + newCount <= MAX_EXACT_DIFF_LINES)
    return compareLines(splitLines(oldText), splitLines(newText));
  const oldRange = { startLine: 1, lineCount: oldCount };
  return [createHunk({ oldRange, newRange: { startLine: 1, lineCount: newCount }, oldText, newText })];
}

function compareLines(oldLines: readonly string[], newLines: readonly string[]): readonly Hunk[] {
  const start = countEqualStart(oldLines, newLines);
  const end = countEqualEnd(oldLines.slice(start), newLines.slice(start));
  const before = oldLines.slice(start, oldLines.length - end);
  const after = newLines.slice(start, newLines.length - end);
  const common = buildLcsTable(before, after);
  const width = after.length + 1;
  const hunks: Hunk[] = [];
  let [oldLine, newLine] = [0, 0];
  while (oldLine < before.length || newLine < after.length) {
    const [oldStart, newStart] = [oldLine, newLine];
    while (oldLine < before.length || newLine < after.length) {
      const isOldLeft = oldLine < before.length;
      const isNewLeft = newLine < after.length;
      if (isOldLeft && isNewLeft && before[oldLine] === after[newLine]) break;
      const cell = oldLine * width + newLine;
      if (isOldLeft && (!isNewLeft || common[cell + width]! >= common[cell + 1]!)) oldLine += 1;
      else newLine += 1;
    }
    if (oldLine > oldStart || newLine > newStart) {
      hunks.push(
        createHunk({
          oldRange: { startLine: start + oldStart + 1, lineCount: oldLine - oldStart },
          newRange: { startLine: start + newStart + 1, lineCount: newLine - newStart },
          oldText: before.slice(oldStart, oldLine).join('\n'),
          newText: after.slice(newStart, newLine).join('\n'),
        }),
      );
    }
    oldLine += 1; // over the line that both texts have, or past their ends
    newLine += 1;
  }
  return hunks;
}

function countEqualStart(before: readonly string[], after: readonly string[]): number {
  const differing = before.findIndex((line, index) => line !== after[index]);
  return differing < 0 ? before.length : differing;
}

/**
 * The lines at the end that need no comparison. The first of them occurs nowhere before, so that no other line could be
 * taken for it.
 */
function countEqualEnd(before: readonly string[], after: readonly string[]): number {
  let count = 0;
  while (count < before.length && before.at(-1 - count) === after.at(-1 - count)) count += 1;
  const occursBefore = (lines: readonly string[]) => lines.indexOf(lines.at(-count)!) < lines.length - count;
  while (count > 0 && (occursBefore(before) || occursBefore(after))) count -= 1;
  return count;
}

/** For each pair of lines, how many lines both texts have in common from there on. */
function buildLcsTable(before: readonly string[], after: readonly string[]): Uint16Array {
  const numbers = new Map<string, number>(); // compared more than a million times, and faster than texts
  const numberOf = (line: string) => {
    const number = numbers.get(line) ?? numbers.size;
    numbers.set(line, number);
    return number;
  };
  const oldNumbers = before.map(numberOf);
  const newNumbers = after.map(numberOf);
  const width = after.length + 1;
  const common = new Uint16Array((before.length + 1) * width);
  for (let oldLine = before.length - 1; oldLine >= 0; oldLine -= 1) {
    const oldNumber = oldNumbers[oldLine];
    for (let newLine = after.length - 1; newLine >= 0; newLine -= 1) {
      const cell = oldLine * width + newLine;
      common[cell] =
        oldNumber === newNumbers[newLine]
          ? common[cell + width + 1]! + 1
          : Math.max(common[cell + width]!, common[cell + 1]!);
    }
  }
  return common;
}

function createHunk(changed: Omit<Hunk, 'kind' | 'state'>): Hunk {
  const { oldRange, newRange } = changed;
  const changedKind = oldRange.lineCount === 0 ? 'added' : 'modified';
  return { kind: newRange.lineCount === 0 ? 'removed' : changedKind, state: 'pending', ...changed };
}

function unifyLineBreaks(text: string): string {
  return text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text;
}

function splitLines(text: string): readonly string[] {
  return text === '' ? [] : text.split('\n');
}

function countLines(text: string): number {
  let lines = text === '' ? 0 : 1;
  for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', end + 1)) lines += 1;
  return lines;
}
