/*
 * Follows resource URIs from their spelling, through the way into a folder and back out, to
 * comparing and rebasing them. The first tables settle how a text becomes decoded names and is
 * written again in one form. The later tests build on that, since joining, comparing and rebasing
 * all start from the parsed parts.
 */
import { expect, test } from 'vitest';
import { createWorkspaceResourceReference } from '#shared/files/workspace-resource-reference.ts';
import {
  canonicalizeResourceUri,
  createWorkspaceResourceUri,
  createWorkspaceRootUri,
  getWorkspaceResourcePath,
  parseResourceUri,
  resourceIdentity,
  ResourceUriIdentityService,
  type ResourceUri,
} from './resource-uri.ts';

/**
 * A bare cast, so that spellings which are not canonical reach the methods as they stand.
 */
const uri = (text: string): ResourceUri => text as ResourceUri;
const root = createWorkspaceRootUri('f');

test.each([
  ['MARROVEK-LOCAL://workspace/f/a', 'marrovek-local://workspace/f/a'],
  ['x://Host//a///b/', 'x://Host/a/b'],
  ['x://h/%61%20b', 'x://h/a%20b'],
  ['x://h/a b', 'x://h/a%20b'],
  ['x://h/a/../%2E/b', 'x://h/b'],
  ['x://h/a\\b', 'x://h/a/b'],
  ['x://h/a%2520b', 'x://h/a%2520b'], // a name with a percent sign of its own
])('%j is %j', (text, canonical) => {
  expect(canonicalizeResourceUri(text)).toBe(canonical);
  // Canonical text must map to itself. "a%2520b" is decoded once to "a%20b" and encoded back;
  // decoding twice would turn it into "a b".
  expect(canonicalizeResourceUri(canonical)).toBe(canonical);
});

// Names are checked after decoding, so "%2E%2E" climbs like ".." and "%2F" counts as a slash
// inside a name. A line break already fails the overall pattern, whose "." does not match it.
test.each([
  ['', 'must be a non-empty string'],
  ['x:///a', 'Resource URI is invalid'],
  ['x://h/a\nb', 'Resource URI is invalid'],
  ['x://h\\a', 'authority is invalid'],
  ['x://h%2Fa', 'authority is invalid'],
  ['x://h/a%2Fb', 'segment is invalid'],
  ['x://h/a%5Cb', 'segment is invalid'],
  ['x://h/a%00', 'segment is invalid'],
  ['x://h/a%zz', 'invalid percent encoding'],
  ['x://h/%ff', 'invalid percent encoding'],
  ['x://h/../a', 'cannot escape its provider root'],
  ['x://h/%2E%2E/a', 'cannot escape its provider root'],
])('refuses %j', (text, message) => {
  expect(() => parseResourceUri(text)).toThrow(message);
});

test.each([
  ['docs/read me.md', 'marrovek-local://workspace/f/docs/read%20me.md'],
  ['a%20b', 'marrovek-local://workspace/f/a%2520b'],
  ['%2E%2E/说明', 'marrovek-local://workspace/f/%252E%252E/%E8%AF%B4%E6%98%8E'],
  ['.', 'marrovek-local://workspace/f'],
])('%j in a folder is %j', (path, resource) => {
  expect(createWorkspaceResourceUri(root, path)).toBe(resource);
  const inside = getWorkspaceResourcePath(root, uri(resource));
  // The folder itself comes back as an empty path, whichever way it was written.
  expect(inside).toBe(path === '.' ? '' : path);
  expect(createWorkspaceResourceReference('f', inside || '.')).toBe(resource); // as the main process says it
});

test('nothing leads out of a folder', () => {
  expect(() => createWorkspaceResourceUri(root, 'a/../../g')).toThrow('outside the Workspace Folder');
  expect(() => createWorkspaceResourceUri(root, 'C:\\x')).toThrow('Host filesystem paths');
  // The segments are joined and resolved before they are put behind the root, so ".." can take
  // back "a" but not the folder's own name.
  expect(() => resourceIdentity.joinPath(root, 'a', '../..')).toThrow('outside the Workspace Folder');
  expect(() => getWorkspaceResourcePath(root, createWorkspaceRootUri('g'))).toThrow('outside');
  for (const id of ['a/b', '..']) expect(() => createWorkspaceRootUri(id)).toThrow('one URI segment');
  expect(() => createWorkspaceRootUri(' ')).toThrow('Workspace Folder ID is required.');
});

test('compares hosts without letter case, and names as the provider does', () => {
  const ignoringCase = new ResourceUriIdentityService({ isPathCaseSensitive: () => false });
  expect(resourceIdentity.isEqual(uri('x://Host/a'), uri('X://host/%61/'))).toBe(true);
  expect(resourceIdentity.canonicalKey(uri('x://Host/A'))).toBe('x://host/A');
  expect(resourceIdentity.isEqual(uri('x://h/a'), uri('x://h/A'))).toBe(false);
  expect(ignoringCase.isEqual(uri('x://h/a'), uri('x://h/A'))).toBe(true);
  // Lower-casing "İ" yields two code units. The base is therefore cut off by its number of names,
  // here one, and the rest keeps its capital "N".
  expect(ignoringCase.relativePath(uri('x://h/İ'), uri('x://h/i̇/Notes'))).toBe('Notes'); // one is longer than the other
});

test.each([
  ['x://h/docs/a', 'x://h/docs', 'a'],
  ['x://h/docs', 'x://h/docs', ''],
  ['x://h/docs', 'x://H', 'docs'],
  ['x://h/docs2/a', 'x://h/docs', null],
  ['x://h/a%20b', 'x://h/a', null],
  ['x://h/a/b%20c', 'x://h/a', 'b c'],
  ['y://h/docs/a', 'x://h/docs', null],
])('%j below %j is %j', (resource, base, path) => {
  expect(resourceIdentity.relativePath(uri(base), uri(resource))).toBe(path);
  // An empty path still means inside, hence the comparison with null. The two methods take their
  // arguments in opposite order.
  expect(resourceIdentity.isEqualOrParent(uri(resource), uri(base))).toBe(path !== null);
});

test('rebases what lies below, and only within one authority', () => {
  const { rebase } = ResourceUriIdentityService.prototype;
  // Taken off the prototype, the method has lost the `this` through which it reaches relativePath
  // and joinPath.
  const move = rebase.bind(resourceIdentity);
  expect(move(uri('x://h/f/a%20b'), uri('x://h/f'), uri('x://h/g/'))).toBe('x://h/g/a%20b');
  expect(move(uri('x://h/f'), uri('x://h/f'), uri('x://h/g/'))).toBe('x://h/g');
  // A resource outside the previous base is returned in canonical form before the authorities are
  // compared, so the foreign target raises no error.
  expect(move(uri('x://h/f2/a/'), uri('x://h/f'), uri('y://other/g'))).toBe('x://h/f2/a');
  // Unlike isEqual, rebase compares authorities with their letter case.
  expect(() => move(uri('x://H/f/a'), uri('x://H/f'), uri('x://h/g'))).toThrow('same provider authority');
});
