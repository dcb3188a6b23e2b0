import type { GitDiffLine } from '#shared/git/workspace-git-history.ts';
import { findWordChanges } from '#shared/files/text-changes.ts';

export interface RedlineSegment {
  readonly kind: 'equal' | 'add' | 'remove';
  readonly text: string;
}

/** Lines that follow each other in the file. Null stands for what lies between two places that have changed. */
export type RedlinePassage = {
  /** Of the file as it is now. */
  readonly line: number | undefined;
  readonly segments: readonly RedlineSegment[];
} | null;

/** Puts removed and added lines together, so that a changed word shows as a word. */
export function buildRedline(lines: readonly GitDiffLine[]): readonly RedlinePassage[] {
  const passages: RedlinePassage[] = [];
  let index = 0;
  /** The next lines of a kind. */
  const take = (kind: GitDiffLine['kind']): readonly GitDiffLine[] => {
    const start = index;
    while (lines[index]?.kind === kind) index += 1;
    return lines.slice(start, index);
  };
  while (index < lines.length) {
    if (take('hunk').length > 0 && passages.length > 0) passages.push(null);
    const context = take('context');
    if (context.length > 0) {
      passages.push({ line: context[0]!.newLine, segments: [{ kind: 'equal', text: join(context) }] });
    }
    const [removed, added] = [take('remove'), take('add')];
    if (removed.length + added.length > 0) {
      passages.push({
        line: added[0]?.newLine ?? removed[0]?.oldLine,
        segments: compareWords(
          removed.length > 0 ? join(removed) : null,
          added.length > 0 ? join(added) : null,
        ),
      });
    }
  }
  return passages;
}

function join(lines: readonly GitDiffLine[]): string {
  return lines.map(({ text }) => text).join('\n');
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
