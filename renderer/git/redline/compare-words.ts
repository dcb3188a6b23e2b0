/*
 * Turns two texts into a single run of equal, removed and added segments. Word changes are walked
 * in order and collected in two buffers until unchanged text ends the run; finish then writes them
 * out, removal first.
 */
import { findWordChanges } from '#shared/files/text-changes.ts';

export interface RedlineSegment {
  readonly kind: 'equal' | 'add' | 'remove';
  readonly text: string;
}

/** Null stands for a text that is not there. */
export function compareWords(before: string | null, after: string | null): readonly RedlineSegment[] {
  if (before === null) return [{ kind: 'add', text: after ?? '' }];
  if (after === null) return [{ kind: 'remove', text: before }];
  const segments: RedlineSegment[] = [];
  let [position, removed, added] = [0, '', ''];
  const push = (kind: RedlineSegment['kind'], text: string): void => {
    if (text) segments.push({ kind, text });
  };
  // Whitespace that ends both sides is taken out of the change: "old " and "new " become remove
  // "old", add "new" and equal " ".
  const finish = (): void => {
    const [space = ''] = /\s*$/.exec(removed) ?? [];
    const end = added.endsWith(space) ? space.length : 0; // it has not changed
    push('remove', removed.slice(0, removed.length - end));
    push('add', added.slice(0, added.length - end));
    push('equal', space.slice(0, end));
    [removed, added] = ['', ''];
  };
  for (const change of findWordChanges(before, after)) {
    const between = before.slice(position, change.from);
    // Only blanks within a line join changes. From "a b" to "x y", the result is one removal and
    // one addition; a line break between them keeps them apart.
    if ((removed || added) && /^[^\S\n]*$/.test(between)) {
      removed += between; // several words in a row read as one change
      added += between;
    } else {
      finish();
      push('equal', between);
    }
    removed += change.removed;
    added += change.added;
    position = change.from + change.removed.length;
  }
  finish();
  push('equal', before.slice(position));
  return segments;
}
