import { diffArrays } from 'diff';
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
    return compareLines(splitLines(oldText, newText), splitLines(newText, oldText));
  const oldRange = { startLine: 1, lineCount: oldCount };
  return [createHunk({ oldRange, newRange: { startLine: 1, lineCount: newCount }, oldText, newText })];
}

function compareLines(oldLines: string[], newLines: string[]): readonly Hunk[] {
  const hunks: Hunk[] = [];
  let [oldLine, newLine] = [1, 1];
  const changes =
    oldLines.length < 2 && !oldLines[0] ? addedLines(oldLines, newLines) : diffArrays(oldLines, newLines);
  for (const [index, { value, added, removed }] of changes.entries()) {
    const next = changes[index + 1];
    // What was added stands behind what it replaces.
    const after = added ? value : next?.added ? next.value : [];
    if (removed || (added && !changes[index - 1]?.removed)) {
      const before = removed ? value : [];
      hunks.push(
        createHunk({
          oldRange: { startLine: oldLine, lineCount: before.length },
          newRange: { startLine: newLine, lineCount: after.length },
          oldText: before.join('\n'),
          newText: after.join('\n'),
        }),
      );
    }
    if (!added) oldLine += value.length;
    if (!removed) newLine += value.length;
  }
  return hunks;
}

/** What comparing finds in a new file, many times as fast. */
function addedLines(emptyLines: string[], newLines: string[]) {
  const value = newLines.slice(0, newLines.length - emptyLines.length);
  return [{ value, added: true, removed: false }];
}

function createHunk(changed: Omit<Hunk, 'kind' | 'state'>): Hunk {
  const { oldRange, newRange } = changed;
  const changedKind = oldRange.lineCount === 0 ? 'added' : 'modified';
  return { kind: newRange.lineCount === 0 ? 'removed' : changedKind, state: 'pending', ...changed };
}

function unifyLineBreaks(text: string): string {
  return text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text;
}

/** A line break at the end of a new file ends its last line, and begins no other. */
function splitLines(text: string, other: string): string[] {
  return text === '' && !other.endsWith('\n') ? [] : text.split('\n');
}

function countLines(text: string): number {
  let lines = text === '' ? 0 : 1;
  for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', end + 1)) lines += 1;
  return lines;
}
