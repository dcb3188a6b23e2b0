/*
 * Pins the one spelling in which paths inside a folder are compared, the values that have none,
 * and rebasing, which brings all three of its arguments into that spelling first.
 */
import { expect, test } from 'vitest';
import { canonicalizeResourcePath, rebaseResourcePath } from './resource-path.ts';

// A single leading "./" is dropped, so "././a" keeps its second one.
test.each([
  ['.\\a\\b\\', 'a/b'],
  ['a//b', 'a/b'],
  ['././a', './a'],
  [' a', ' a'], // a blank may begin a name
  ['Ideas:/a', 'Ideas:/a'],
])('compares %j as %j', (path, canonical) => {
  expect(canonicalizeResourcePath(path)).toBe(canonical);
});

test.each([
  ['marrovek-local:/workspace/f', 'Resource URI-like values'], // damaged, and still no path
  ['/a', 'Host filesystem paths'],
  ['\\\\server\\a', 'Host filesystem paths'],
  ['./', 'must not be empty'],
])('refuses %j', (path, message) => {
  expect(() => canonicalizeResourcePath(path)).toThrow(message);
});

test('rebases by whole names', () => {
  expect(rebaseResourcePath('docs/a', 'docs', 'notes')).toBe('notes/a');
  expect(rebaseResourcePath('docs', './docs/', 'notes')).toBe('notes');
  // "docs" has to match a whole name, so "docs2/a" comes back unmoved.
  expect(rebaseResourcePath('docs2/a', 'docs', 'notes')).toBe('docs2/a');
});
