import type { MarkdownBlockExecution, MarkdownBlockFeatureId } from './render-budget.ts';

/*
 * What all markdown editors of the page have done, for measuring alone.
 */

type MarkdownWork =
  | `${MarkdownBlockFeatureId} ${MarkdownBlockExecution['mode']}`
  | 'edits mapped'
  | 'html tags read'
  | 'lines drawn'
  | 'plans compiled'
  | 'ranges drawn'
  | 'texts drawn';

const counts = new Map<MarkdownWork, number>();

export function countMarkdownWork(work: MarkdownWork, amount = 1): void {
  counts.set(work, (counts.get(work) ?? 0) + amount);
}

/** Since the last reset; what has not been done is not there. */
export function readMarkdownWork(): Readonly<Partial<Record<MarkdownWork, number>>> {
  return Object.fromEntries(counts);
}

export function resetMarkdownWork(): void {
  counts.clear();
}
