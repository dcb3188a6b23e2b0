/*
 * Runs describeFileChanges on diffs, edits and whole texts and compares complete results, so that
 * counts given where none are expected fail too, then checks its limits with far too much input.
 */
import { expect, test } from 'vitest';
import { describeFileChanges } from './file-changes.ts';

/**
 * Header lines are skipped only outside a hunk, so "+--- five" is an added line: with "+2" and the
 * bare "+" that makes 3 additions.
 */
const diff = '--- a\n+++ b\n@@ -1,3 +1,3 @@\n one\n-two\n+2\n three\n+\n+--- five\n@@ -9 +9 @@\n-nine';

test.each([
  [
    'a diff',
    { diff },
    {
      additions: 3,
      deletions: 2,
      blocks: [{ removed: 'two', added: '2' }, { added: '\n--- five' }, { removed: 'nine' }],
    },
  ],
  [
    'an edit in two places',
    { before: 'x\ny\nz', after: 'X\ny\n\nz' },
    { additions: 2, deletions: 1, blocks: [{ removed: 'x', added: 'X' }, { added: '' }] },
  ],
  [
    'an edit that may apply more than once',
    { before: 'x', after: 'y', isRepeated: true },
    { blocks: [{ removed: 'x', added: 'y' }] },
  ],
  ['a text that is no diff', { diff: '*** Update File: a.md\n-x' }, { text: '*** Update File: a.md\n-x' }],
  ['a file that was written', { after: 'Hello' }, { text: 'Hello' }],
])('of %s people see what went and what came at each place', (_, told, shown) => {
  const empty = { path: 'a.md', blocks: [], text: '' };
  // The blank path yields no entry, so one change comes back for two files.
  expect(describeFileChanges([{ path: 'a.md', ...told }, { path: ' ' }])).toEqual([{ ...empty, ...shown }]);
});

test('what is told of edits stays small and quick, whatever was written', () => {
  const lines = (word: string) => Array.from({ length: 9_000 }, (_, index) => word + index).join('\n');
  const files = Array.from({ length: 120 }, () => ({ path: 'a', before: lines('x'), after: lines('y') }));
  // The text of "b" alone uses up the 24,576 units that all files share; the 18,000 changed lines
  // of each other file exceed the edit limit of 4,000.
  const changes = describeFileChanges([{ path: 'b', after: lines('z') }, ...files]);
  expect(changes).toHaveLength(100);
  expect(changes.every(({ truncated }) => truncated)).toBe(true);
  expect(JSON.stringify(changes).length).toBeLessThan(40_000);
});
