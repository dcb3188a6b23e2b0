import { posix } from 'node:path';
import { isTemporaryName } from '../../files/temporary-path.ts';
import type { GitStatusEntry } from '#shared/git/workspace-git-status.ts';

interface PorcelainStatus {
  /** Such as "branch.head". */
  readonly headers: ReadonlyMap<string, string>;
  readonly entries: readonly GitStatusEntry[];
}

/** How many fields come before the path, by the kind of a record. */
const FIELDS_BEFORE_PATH: Readonly<Record<string, number>> = { '1': 8, '2': 9, u: 10 };

/**
 * Reads `git status --porcelain=v2 --branch -z`:
 *
 *     # branch.head main
 *     1 .M N... 100644 100644 100644 <id> <id> notes.md
 *     2 R. N... 100644 100644 100644 <id> <id> R100 new name.md     (the next record is the old name)
 *     u UU N... 100644 100644 100644 100644 <id> <id> <id> both.md
 *     ? draft.md
 */
export function parseGitPorcelainV2Status(output: string): PorcelainStatus {
  const headers = new Map<string, string>();
  const entries: GitStatusEntry[] = [];
  const records = output.split('\0').values();
  for (const record of records) {
    const kind = record.charAt(0);
    if (kind === '#') {
      const [, key, value] = /^# (\S+) (.*)$/s.exec(record) ?? [];
      if (key && value !== undefined) headers.set(key, value);
    } else if (kind === '?') {
      const path = record.slice(2);
      // A "/" at its end marks a repository of its own, whose files are its own affair. What is half-written is no change.
      if (path && !path.endsWith('/') && !isTemporaryName(posix.basename(path)))
        entries.push({ path, oldPath: null, staged: '?', unstaged: '?', status: 'untracked' });
    } else {
      const fields = record.split(' ');
      const path = fields.slice(FIELDS_BEFORE_PATH[kind] ?? Infinity).join(' ');
      const oldPath = (kind === '2' && records.next().value) || null;
      if (path)
        entries.push(
          createChange(path, oldPath, fields[1] ?? '', {
            isUnmerged: kind === 'u',
            isSubmodule: fields[2]?.charAt(0) === 'S',
          }),
        );
    }
  }
  return { headers, entries };
}

function createChange(
  path: string,
  oldPath: string | null,
  letters: string,
  { isUnmerged, isSubmodule }: { readonly isUnmerged: boolean; readonly isSubmodule: boolean },
): GitStatusEntry {
  const [staged = null, unstaged = null] = Array.from(letters, (letter) => (letter === '.' ? null : letter));
  const sides = { path, oldPath, staged, unstaged, ...(isSubmodule && { submodule: true as const }) };
  return isUnmerged
    ? { ...sides, status: 'conflict', conflict: true }
    : { ...sides, status: summarizeLetters(letters) };
}

function summarizeLetters(letters: string): GitStatusEntry['status'] {
  if (letters.includes('A')) return 'added';
  if (letters.includes('D')) return 'deleted';
  if (letters.includes('R')) return 'renamed';
  return letters.includes('M') ? 'modified' : 'changed';
}
