/*
 * Pins down the spelling of normalized paths and what counts as inside a folder.
 */
import { expect, test } from 'vitest';
import { normalizeHostPath, relativeHostPath } from './host-path.ts';

// In 'a/../../b' the second '..' finds nothing left to remove, so the whole path becomes empty.
test.each([
  [' C:\\Work\\proj\\ ', 'C:/Work/proj'],
  ['C:/', 'C:'],
  ['/', '/'],
  ['//server/share/x/', '//server/share/x'],
  ['/a/./b//../c', '/a/c'],
  ['a/../../b', ''],
  ['  ', ''],
])('%j is the place %j', (path, normalized) => {
  expect(normalizeHostPath(path)).toBe(normalized);
});

// '/home/ab/c' begins with '/home/a' but not with '/home/a/', hence null.
test.each([
  ['/home/a', '/home/a/docs/x.md', 'docs/x.md'],
  ['/home/a', '/home/ab/c', null],
  ['/home/a', 'docs/x.md', 'docs/x.md'],
  ['/home/a', '/home/a/../b', null],
  ['/', '/etc', 'etc'],
  ['C:\\Work\\Proj', 'c:/work/proj/Notes.md', 'Notes.md'],
  ['C:/Work/Proj', 'c:/work/proj', null],
  ['/home/a', 'file:///home/a/x.md', null],
])('in %j, the path %j is %j', (folder, path, relative) => {
  expect(relativeHostPath(folder, path)).toBe(relative);
});
