/*
 * The changed places of a diff, each with what was removed and what was added: what is left of a diff when nothing but
 * the edits counts.
 */

export interface FileChangeBlock {
  /**
   * A missing side means nothing was removed or added there; an empty text means one empty line
   * was.
   */
  readonly removed?: string;
  readonly added?: string;
}

const MAX_BLOCKS = 100;
/**
 * Tested outside hunks only, because within one a removed line "-- x" also reads "--- x".
 */
const HEADER = /^(?:diff --git |Index: |index |--- |\+\+\+ )/;
const FILE_HEADER = /^(?:diff --git |Index: |\*\*\* (?:Update|Add|Delete) File:)/;

/** Null for a text that is no such diff; it can still be shown as it is. */
export function fileChangeBlocks(diff: string): FileChangeBlock[] | null {
  const blocks: FileChangeBlock[] = [];
  let removed: string[] = [];
  let added: string[] = [];
  let isInHunk = false;

  function flush(): void {
    // Several unchanged lines in a row thus make no empty blocks.
    if (removed.length + added.length === 0) return;
    blocks.push({
      ...(removed.length > 0 && { removed: removed.join('\n') }),
      ...(added.length > 0 && { added: added.join('\n') }),
    });
    [removed, added] = [[], []];
  }

  for (const line of diff.split(/\r?\n/)) {
    // The next file ends the hunk, so that its "---" and "+++" lines are taken as headers again.
    if (line.startsWith('@@') || (isInHunk && line.startsWith('diff --git '))) {
      flush();
      isInHunk = line.startsWith('@@');
    } else if ((!isInHunk && HEADER.test(line)) || line === '\\ No newline at end of file') {
      continue;
    } else if (line.startsWith('-')) {
      removed.push(line.slice(1));
    } else if (line.startsWith('+')) {
      added.push(line.slice(1));
    } else if (line === '' || line.startsWith(' ')) {
      // An empty line counts as unchanged, which also covers the one after a final line break.
      flush();
    } else {
      // One strange line rejects the whole text, whatever was collected before it.
      return null;
    }
  }
  flush();
  return blocks;
}

export interface BoundedBlocks {
  readonly blocks: readonly FileChangeBlock[];
  /** In UTF-16 units. */
  readonly used: number;
  readonly truncated: boolean;
}

export function boundFileChangeBlocks(
  blocks: readonly FileChangeBlock[],
  budget: number,
  limit = MAX_BLOCKS,
): BoundedBlocks {
  let used = 0;
  let truncated = blocks.length > limit;

  // Both sides of all blocks draw on one budget, in order. With 5 units, "two" and "three" become
  // "two" and "th", and the result is marked as truncated.
  function cut(text: string | undefined): string | undefined {
    if (text === undefined) return undefined;
    const available = Math.max(0, budget - used);
    truncated ||= text.length > available;
    // An empty text costs nothing and is kept even when the budget is spent.
    if (available === 0 && text !== '') return undefined;
    const kept = text.slice(0, available);
    used += kept.length;
    return kept;
  }

  const bounded = blocks.slice(0, limit).flatMap((block) => {
    const removed = cut(block.removed);
    const added = cut(block.added);
    if (removed === undefined && added === undefined) return [];
    return [{ ...(removed !== undefined && { removed }), ...(added !== undefined && { added }) }];
  });
  return { blocks: bounded, used, truncated };
}

export interface DiffLineCounts {
  readonly additions: number;
  readonly deletions: number;
}

/** Null when there is no line of a diff. */
export function countDiffLines(diff: string): DiffLineCounts | null {
  const counts = { additions: 0, deletions: 0 };
  let isInHunk = false;
  let isDiff = false;
  for (const line of diff.split(/\r?\n/)) {
    if (line.startsWith('@@')) {
      // A hunk header is enough to make it a diff, so one without edits gives zeros and not null.
      isInHunk = isDiff = true;
    } else if (FILE_HEADER.test(line)) {
      // Leaving the hunk keeps the "---" and "+++" lines of the next file out of the counts.
      isInHunk = false;
    } else if (!isInHunk && /^(?:--- |\+\+\+ )/.test(line)) {
      continue;
    } else if (line.startsWith('+') || line.startsWith('-')) {
      counts[line.startsWith('+') ? 'additions' : 'deletions'] += 1;
      isDiff = true;
    }
  }
  return isDiff ? counts : null;
}
