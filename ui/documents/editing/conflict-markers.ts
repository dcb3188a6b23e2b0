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
const SEPARATOR = '=======';
const CLOSING = '>>>>>>>';

export function hasConflictMarkers(text: string | null | undefined): boolean {
  return parseConflictMarkers(text ?? '').length > 0;
}

export function parseConflictMarkers(text: string): readonly ConflictBlock[] {
  if (!text.includes(OPENING)) return [];
  const lines = text.split('\n');
  const blocks: ConflictBlock[] = [];
  for (let startLine = 0; startLine < lines.length; startLine += 1) {
    if (!lines[startLine]!.startsWith(OPENING)) continue;
    const separator = lines.findIndex((line, at) => at > startLine && line.trimEnd() === SEPARATOR);
    const endLine =
      separator < 0 ? -1 : lines.findIndex((line, at) => at > separator && line.startsWith(CLOSING));
    if (endLine < 0) break; // nor can a later one be complete
    blocks.push({
      startLine,
      endLine,
      ours: lines.slice(startLine + 1, separator).join('\n'),
      theirs: lines.slice(separator + 1, endLine).join('\n'),
      oursLabel: lines[startLine]!.slice(OPENING.length).trim(),
      theirsLabel: lines[endLine]!.slice(CLOSING.length).trim(),
    });
    startLine = endLine;
  }
  return blocks;
}

/** Each block gives way to one of its sides, or to what a function makes of it; null leaves it as it is. */
export function resolveConflictMarkers(
  text: string,
  choice: ConflictChoice | ((block: ConflictBlock) => string | null),
): string {
  const lines = text.split('\n');
  for (const block of parseConflictMarkers(text).toReversed()) {
    const kept = typeof choice === 'function' ? choice(block) : block[choice];
    if (kept === null) continue;
    const { startLine, endLine } = block;
    lines.splice(startLine, endLine - startLine + 1, ...(kept === '' ? [] : kept.split('\n')));
  }
  return lines.join('\n');
}
