/*
 * Pins the text format of a map and the translation between full and relative paths. Reading is
 * strict and reports one error per text, while writing normalizes and leaves out whatever reading
 * would refuse. The cases go back and forth between the two, so that a map which was written can
 * be read again and comes out the same.
 */
import { expect, test } from 'vitest';
import { createWorkspaceRootUri, createWorkspaceResourceUri } from '../../../core/resource-uri.ts';
import {
  createDefaultContextMapDocument,
  createDefaultContextMapDocumentContent,
  isContextMapFilename,
  parseContextMapDocument,
  serializeContextMapDocument,
  type ContextMapDocument,
} from './context-map-document.ts';
import { fromContextMapRelativePath, getContextMapScopePath, toContextMapRelativePath } from './map-paths.ts';

/**
 * The extra fields come last and can therefore replace the valid version and scope.
 */
const write = (layout: unknown, rest = {}) => JSON.stringify({ version: 1, scope: '.', layout, ...rest });
const OFFSETS_INVALID = 'Context Map node offsets are invalid.';
const PATHS_INVALID = 'Context Map expanded paths are invalid.';

// A version of '1' as a string is refused, although the message looks as if it were the number.
// JSON leaves out undefined offsets, so that case stands for a missing field. 1_000_000.004 would
// round to the limit but is refused, so the limit applies before rounding.
test.each([
  ['[]', 'Context Map must contain a JSON object.'],
  ['{}', 'Unsupported Context Map version: undefined.'],
  [write({}, { version: '1' }), 'Unsupported Context Map version: 1.'],
  [write({}, { version: [1, 2] }), 'Unsupported Context Map version: 1,2.'],
  [write({}, { scope: './' }), 'Context Map scope must be relative to its containing folder.'],
  [write([]), 'Context Map layout is missing.'],
  ...['', '/docs', 'C:/docs', 'a/../b', 7].map((path) => [write({ expanded: [path] }), PATHS_INVALID]),
  ...[
    undefined,
    { a: { x: 1_000_000.004, y: 0 } },
    { '.': { x: 0, y: 0 } },
    { '../x': { x: 0, y: 0 } },
    { a: { x: '1', y: 0 } },
  ].map((offsets) => [write({ expanded: [], offsets }), OFFSETS_INVALID]),
])('%s can’t be read: %s', (text, error) => {
  // A failed read still hands out a usable default map next to the error.
  const document = createDefaultContextMapDocument();
  expect(parseContextMapDocument(text)).toEqual({ ok: false, error, document });
});

test('a map is written in one form, which reads as the same map', () => {
  // The length covers the two-space indentation and the final line break.
  expect(createDefaultContextMapDocumentContent()).toHaveLength(92);
  const offsets = { 'b\\c/': { x: 10.005, y: -0.001 }, a: { x: -3.333, y: -1_000_000 } };
  // Covers several rules at once: 'docs//' and 'docs' become one entry, '.' disappears, and
  // capitals sort before small letters. Among the offsets, backslashes turn into slashes and
  // numbers are rounded to two places, so -0.001 becomes 0.
  const { document } = parseContextMapDocument(
    write({ expanded: ['b', 'docs//', '.', 'docs', 'B', 'a'], offsets }),
  );
  const text = serializeContextMapDocument(document);
  expect(JSON.parse(text).layout).toEqual({
    expanded: ['B', 'a', 'b', 'docs'],
    offsets: { a: { x: -3.33, y: -1_000_000 }, 'b/c': { x: 10.01, y: 0 } },
  });
  // Writing once more must change nothing, or merely opening and saving a map would alter its
  // file.
  expect(serializeContextMapDocument(parseContextMapDocument(text).document)).toBe(text);
});

test('fields of newer versions and odd names stay through an edit', () => {
  // JSON.parse makes __proto__ an ordinary own field, but assigning it on a plain object would set
  // the prototype and lose the offset.
  const text =
    '{"title":"Garden","version":1,"scope":".","layout":{"zoom":2,"expanded":[],"offsets":{"__proto__":{"z":3,"x":1,"y":1}}}}';
  const { document } = parseContextMapDocument(text);
  const edited: ContextMapDocument = { ...document, layout: { ...document.layout, expanded: ['Plans'] } };
  // Known fields come first at each level and unknown ones follow: z after x and y, zoom after the
  // offsets, title at the end.
  expect(JSON.stringify(JSON.parse(serializeContextMapDocument(edited)))).toBe(
    '{"version":1,"scope":".","layout":{"expanded":["Plans"],"offsets":{"__proto__":{"x":1,"y":1,"z":3}},"zoom":2},"title":"Garden"}',
  );
});

test('nothing is written that makes the map unreadable', () => {
  // NaN has no form in JSON and would be written as null, 2_000_000 is beyond the limit, and c:/d
  // is no relative path.
  const offsets = new Map([
    ['a', { x: Number.NaN, y: 0 }],
    ['b', { x: 2_000_000, y: 0 }],
    ['c:/d', { x: 0, y: 0 }],
  ]);
  const document = { ...createDefaultContextMapDocument(), layout: { expanded: ['c:/d', 'e'], offsets } };
  const read = parseContextMapDocument(serializeContextMapDocument(document));
  expect(read).toMatchObject({ ok: true, document: { layout: { expanded: ['e'], offsets: new Map() } } });
});

const root = createWorkspaceRootUri('garden');
const uri = (path: string) => createWorkspaceResourceUri(root, path);

test.each([
  ['notes', 'notes/a.md', 'a.md'],
  ['notes', 'notes', '.'],
  [null, 'docs/a.md', 'docs/a.md'],
  [uri('my notes'), uri('my notes/a b.md'), 'a b.md'],
  [root, uri('a.md'), 'a.md'],
])('below %s, %s is %s', (scope, path, relative) => {
  // Both directions are checked with the same row, so neither can change without the other. Paths
  // in URIs are encoded, while the relative form holds the plain 'a b.md'.
  expect(toContextMapRelativePath(scope, path)).toBe(relative);
  expect(fromContextMapRelativePath(scope, relative)).toBe(path);
});

test('what lies outside a map’s folder has no path in it', () => {
  // notes2 begins with the same letters but is another folder, and a URI doesn't lie below a plain
  // path even if the names agree.
  for (const path of ['notes2/a.md', 'other/a.md', uri('notes/a.md')]) {
    expect(toContextMapRelativePath('notes', path)).toBeNull();
  }
  expect(fromContextMapRelativePath('notes', '../a.md')).toBeNull();
  // With plain paths the top of the workspace has no path of its own, so '.' leads nowhere there;
  // with URIs it is the root.
  expect(fromContextMapRelativePath(null, '.')).toBeNull();
  expect(getContextMapScopePath('a.contextmap')).toBeNull();
  expect(getContextMapScopePath(uri('a.contextmap'))).toBe(root);
  // The ending counts in any case of letters, but only at the very end of the name.
  expect(['Map.CONTEXTMAP', 'map.contextmap.bak'].map(isContextMapFilename)).toEqual([true, false]);
});
