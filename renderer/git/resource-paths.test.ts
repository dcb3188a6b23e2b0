/*
 * Checks when `addFormerPaths` adds the old path of a renamed file, and when it must not.
 */
import { expect, test } from 'vitest';
import type { GitStatusEntry } from '#shared/git/workspace-git-status.ts';
import { addFormerPaths } from './resource-paths.ts';

test.each<[happened: string, letters: string, alsoStaged: boolean, paths: readonly string[]]>([
  ['was renamed', '.R', false, ['new.md', 'old.md']],
  // Git no longer knows the old name: it would refuse to stage it.
  ['was renamed, staged and changed', 'RM', false, ['new.md']],
  ['was renamed and staged', 'R.', true, ['new.md', 'old.md']],
  ['is a copy', 'C.', true, ['new.md']],
])('a file that %s (%s, staged too: %s) is in the places %j', (_, letters, alsoStaged, paths) => {
  // The first letter is the staged state, the second the unstaged one.
  const [staged, unstaged] = letters;
  const entry = { path: 'new.md', oldPath: 'old.md', staged, unstaged } as GitStatusEntry;
  // The second entry is in the same state but was not asked for; if it were not filtered out,
  // "old.md" would appear twice.
  expect(addFormerPaths(['new.md'], [entry, { ...entry, path: 'other.md' }], alsoStaged)).toEqual(paths);
});
