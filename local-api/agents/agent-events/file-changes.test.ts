import { expect, test } from 'vitest';
import { describeFileChanges } from './file-changes.ts';

const diff = '--- a\n+++ b\n@@ -1,3 +1,3 @@\n one\n-two\n+2\n three\n+four\n+--- five';

test.each([
  ['a diff', { diff }, { additions: 3, deletions: 1, removed: 'two', added: '2\nfour\n--- five' }],
  ['one edit', { before: 'x\ny', after: 'x\nz' }, { additions: 1, deletions: 1, removed: 'y', added: 'z' }],
  [
    'an edit that may apply more than once',
    { before: 'x', after: 'y', isRepeated: true },
    { removed: 'x', added: 'y' },
  ],
  ['a text that is no diff', { diff: '*** Update File: a.md\n-x' }, { text: '*** Update File: a.md\n-x' }],
  ['a file that was written', { after: 'Hello' }, { text: 'Hello' }],
])('of %s people see what was taken away and what came', (_, told, shown) => {
  const empty = { path: 'a.md', removed: '', added: '', text: '' };
  expect(describeFileChanges([{ path: 'a.md', ...told }, { path: ' ' }])).toEqual([{ ...empty, ...shown }]);
});

test('what is told of edits stays small and quick, whatever was written', () => {
  const lines = (word: string) => Array.from({ length: 9_000 }, (_, index) => word + index).join('\n');
  const files = Array.from({ length: 120 }, () => ({ path: 'a', before: lines('x'), after: lines('y') }));
  const changes = describeFileChanges([{ path: 'b', after: lines('z') }, ...files]);
  expect(changes).toHaveLength(100);
  expect(changes.every(({ truncated }) => truncated)).toBe(true);
  expect(JSON.stringify(changes).length).toBeLessThan(40_000);
});
