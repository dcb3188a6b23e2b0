/** A part of a text that git could not merge. The sides are whole lines, joined by line feeds. */
export interface ConflictBlock {
  /** Of the opening and the closing marker, counted from 0. */
  readonly startLine: number;
  readonly endLine: number;
  readonly ours: string;
  readonly theirs: string;
  /** What git has written behind the markers, normally a branch or a commit. */
  readonly oursLabel: string;
  readonly theirsLabel: string;
}

export type ConflictChoice = 'ours' | 'theirs';

const OPENING = '<<<<<<<';
/** Where git is set to "diff3", it also writes what both sides have begun with. That belongs to neither. */
const BEGINNING = '||||||| ';
const SEPARATOR = '=======';
const CLOSING = '>>>>>>>';

export function hasConflictMarkers(text: string | null | undefined): boolean {
  return parseConflictMarkers(text ?? '').length > 0;
}

export function parseConflictMarkers(text: string): readonly ConflictBlock[] {
  if (!text.includes(OPENING)) return [];
  const lines = text.split('\n');
  const blocks: ConflictBlock[] = [];
  let [startLine, oursEnd, separator] = [-1, -1, -1];
  // One pass, however many markers there are: a block takes the first of each that comes.
  for (const [at, line] of lines.entries()) {
    if (startLine < 0) {
      if (line.startsWith(OPENING)) startLine = at;
    } else if (separator < 0) {
      const isSeparator = line.trimEnd() === SEPARATOR;
      if (isSeparator) separator = at;
      if (oursEnd < 0 && (isSeparator || line.startsWith(BEGINNING))) oursEnd = at;
    } else if (line.startsWith(CLOSING)) {
      blocks.push({
        startLine,
        endLine: at,
        ours: lines.slice(startLine + 1, oursEnd).join('\n'),
        theirs: lines.slice(separator + 1, at).join('\n'),
        oursLabel: lines[startLine]!.slice(OPENING.length).trim(),
        theirsLabel: line.slice(CLOSING.length).trim(),
      });
      [startLine, oursEnd, separator] = [-1, -1, -1];
    }
  }
  return blocks;
}

/** Each block gives way to one of its sides, or to what a function makes of it; null leaves it as it is. */
export function resolveConflictMarkers(
  text: string,
  choice: ConflictChoice | ((block: ConflictBlock) => string | null),
): string {
  const lines = text.split('\n');
  const parts: string[][] = [];
  let next = 0;
  for (const block of parseConflictMarkers(text)) {
    const kept = typeof choice === 'function' ? choice(block) : block[choice];
    if (kept === null) continue;
    parts.push(lines.slice(next, block.startLine), kept === '' ? [] : [kept]);
    next = block.endLine + 1;
  }
  return [...parts, lines.slice(next)].flat().join('\n');
}
