import { indentUnit } from '@codemirror/language';
import type { Extension, Text } from '@codemirror/state';

const MOST_LINES = 500;
const DEFAULT_UNIT = '  ';

/** What is typed is indented like what is there already. */
export const indentLikeText: Extension = indentUnit.compute([], ({ doc }) => findIndentUnit(doc));

/** The step by which lines most often lie deeper than the one before. */
export function findIndentUnit(text: Text): string {
  const steps = new Map<string, number>();
  let before = 0;
  for (const line of text.iterLines(1, Math.min(text.lines, MOST_LINES) + 1)) {
    const [indentation] = /^[ \t]*/.exec(line)!;
    if (indentation.length === line.length) continue; // nothing stands there
    const isTab = indentation.startsWith('\t');
    const step = isTab ? 1 : indentation.length - before;
    before = indentation.length;
    if (!isTab && (step < 2 || step > 8)) continue; // text that is lined up, or the rest of a comment
    const unit = isTab ? '\t' : ' '.repeat(step);
    steps.set(unit, (steps.get(unit) ?? 0) + 1);
  }
  const [most = DEFAULT_UNIT] = [...steps].toSorted(([, one], [, other]) => other - one)[0] ?? [];
  return most;
}
