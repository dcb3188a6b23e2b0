/*
 * Pins down which of a name, a media type and a host's type decides the kind of a file, and what
 * extension it is given. The cases run against the registry itself, so an edit to its data can
 * fail them. The last test compares the registry with the list of kinds.
 */
import { expect, test } from 'vitest';
import {
  FILE_FORMATS,
  FILE_SEMANTIC_KINDS,
  getFileSemanticKind,
  getMatchedExtension,
  getResolvedFileExtension,
  getSemanticKindForFormat,
  resolveFileFormat,
} from './file-formats.ts';

test.each([
  ['README.MD', null, null, 'markdown'],
  ['docs/data.json', null, null, 'json'],
  ['flow.zodiradoz', null, null, 'workflow'],
  ['flow.marroflow', null, null, 'workflow'],
  ['budget.XLSM', null, null, 'excel'],
  ['table.csv', null, null, 'spreadsheet'],
  ['notes.md', 'folder', 'image/png', 'markdown'], // the name decides
  ['photo', null, 'image/x-new', 'image'],
  ['log', null, 'Text/X-Log; charset=utf-8', 'text'],
  ['page', null, 'text/html; charset=utf-8', 'html'],
  ['src', 'folder', null, 'folder'],
  ['thing', 'code', null, 'code'],
  ['thing', 'constructor', null, 'file'],
])('%j, called %j and %j, is %j', (name, type, mimeType, kind) => {
  expect(getFileSemanticKind(name, type, mimeType)).toBe(kind);
});

// Only the registry can yield "tar.gz", since the fallback pattern takes just what follows the
// last dot. That pattern gives an empty string for "a." and null where a slash comes after the
// dot.
test.each([
  ['Makefile', null],
  ['a.', ''],
  ['x.TAR.GZ', 'tar.gz'],
  ['x.min.js', 'js'],
  ['v1.2/notes', null],
  ['.custom', 'custom'],
])('the extension of %j is %j', (name, extension) => {
  expect(getMatchedExtension(name)).toBe(extension);
});

test('tells the members of a family apart', () => {
  expect(getResolvedFileExtension({ name: 'Old.DOC' })).toBe('doc');
  expect(getResolvedFileExtension({ name: 'letter', mimeType: 'Application/MSWord; x=1' })).toBe('doc');
  expect(getResolvedFileExtension({ name: 'letter' })).toBeNull();
});

// A kind added to the list fails here until some format yields it.
test('the registry names every kind and viewer that can come from nowhere else', () => {
  const kinds = new Set(FILE_FORMATS.map(getSemanticKindForFormat));
  expect(FILE_SEMANTIC_KINDS.filter((kind) => !kinds.has(kind))).toEqual(['folder', 'file']);
  expect(resolveFileFormat({ name: 'a.contextmap' }).id).toBe('context-map');
});
