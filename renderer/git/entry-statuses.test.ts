/*
 * Checks that paths the list of files cannot name are left out without disturbing the marks of
 * other files and their folders.
 */
import { expect, test } from 'vitest';
import { createWorkspaceRootUri } from '#ui/core/resource-uri.ts';
import { listEntryStatuses } from './entry-statuses.ts';

test('names that only Linux allows leave the others their signs', () => {
  // The four names with a backslash or a drive get no entry. "http:" is an ordinary folder, and
  // its colon is encoded in the URI.
  const names = ['docs/plan.md', '\\x.md', '..\\x.md', 'C:/x.md', 'a\\b.md', 'http:/x.md'];
  const change = { oldPath: null, staged: '?', unstaged: '?', status: 'untracked' } as const;
  const entries = names.map((path) => ({ ...change, path }));
  const root = createWorkspaceRootUri('garden');
  expect(Object.fromEntries(listEntryStatuses(root, entries))).toEqual({
    [`${root}/docs`]: 'modified',
    [`${root}/docs/plan.md`]: 'created',
    [`${root}/http%3A`]: 'modified',
    [`${root}/http%3A/x.md`]: 'created',
  });
});
