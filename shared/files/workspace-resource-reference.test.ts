/*
 * Checks that a folder id and relative path survive the trip into a reference and back, and that
 * malformed references are refused. Joining a relative path to a local root is tested separately,
 * as it takes no reference.
 */
import { expect, test } from 'vitest';
import {
  createWorkspaceResourceReference,
  parseWorkspaceResourceReference,
  projectLocalResourcePath,
} from './workspace-resource-reference.ts';

const PREFIX = 'marrovek-local://workspace/';

// Only a whole name of "." or ".." is refused, so "..notes" passes.
test.each([
  ['wsi_1', '.', 'wsi_1'],
  ['wsi_1', 'a b/c#1?.md', 'wsi_1/a%20b/c%231%3F.md'],
  ['wsi_1', '..notes/100%', 'wsi_1/..notes/100%25'],
])('names %j %j as %j, and reads it back', (folderId, relativePath, reference) => {
  expect(createWorkspaceResourceReference(folderId, relativePath)).toBe(PREFIX + reference);
  expect(parseWorkspaceResourceReference(PREFIX + reference)).toEqual({ folderId, relativePath });
});

// Names are checked after decoding: "%2E%2E" becomes ".." and "a%2Fb" gains a slash, so escaping
// hides neither.
test.each(['', 'f/', 'f//a', 'f/%2E%2E', 'f/a%2Fb', 'f/a%5Cb', 'f/a%0Ab', '%2E'])('refuses %j', (rest) => {
  expect(() => parseWorkspaceResourceReference(PREFIX + rest)).toThrow('Invalid workspace resource segment.');
});

test('refuses other texts, and references that are too long', () => {
  // Exactly at the limit, prefix included; one more character fails.
  const longest = `${PREFIX}f/`.padEnd(16_384, 'a');
  expect(parseWorkspaceResourceReference(longest).folderId).toBe('f');
  for (const value of [`${longest}a`, 'MARROVEK-LOCAL://workspace/f', '/etc/passwd', null]) {
    expect(() => parseWorkspaceResourceReference(value)).toThrow(
      'A local workspace resource URI is required.',
    );
  }
});

// The root's own style picks the separator, so "C:/p" keeps slashes. Trailing separators go before
// joining: "/" becomes "", giving "/a/b".
test.each([
  ['/home/u/p/', 'a/b', '/home/u/p/a/b'],
  ['/', 'a/b', '/a/b'],
  ['C:\\p', 'a/b', 'C:\\p\\a\\b'],
  ['C:/p', 'a/b', 'C:/p/a/b'],
  ['\\\\srv\\share', 'a/b', '\\\\srv\\share\\a\\b'],
  ['/home/u/p/', '.', '/home/u/p/'],
])('below %j, %j is %j', (rootPath, relativePath, path) => {
  expect(projectLocalResourcePath(rootPath, relativePath)).toBe(path);
});

test('projects no path out of an absolute root', () => {
  for (const path of ['a/../b', '/a', 'a\\b', 'a//b']) {
    expect(() => projectLocalResourcePath('/p', path)).toThrow('A provider-relative path is required.');
  }
  // "C:p" has no separator after its drive, and "/p\n" holds a control character.
  for (const root of ['p', '', 'C:p', '/p\n']) {
    expect(() => projectLocalResourcePath(root, 'a')).toThrow('An absolute local root is required.');
  }
});
