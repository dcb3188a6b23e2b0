import { expect, test } from 'vitest';
import {
  FILE_FORMATS,
  FILE_SEMANTIC_KINDS,
  getFilePreviewKind,
  getFileSemanticKind,
  getMatchedExtension,
  getPreferredMimeType,
  getResolvedFileExtension,
  getSemanticKindForFormat,
  isTextLikeFile,
  resolveFileFormat,
} from './file-formats.ts';

test.each([
  ['README.MD', null, null, 'markdown', 'markdown', true],
  ['docs/data.json', null, null, 'json', 'json', true],
  ['flow.zodiradoz', null, null, 'workflow', 'text', true],
  ['budget.XLSM', null, null, 'excel', 'placeholder', false],
  ['table.csv', null, null, 'spreadsheet', 'text', true],
  ['notes.md', 'folder', 'image/png', 'markdown', 'markdown', true], // the name decides
  ['photo', null, 'image/x-new', 'image', 'image', false],
  ['log', null, 'Text/X-Log; charset=utf-8', 'text', 'text', true],
  ['page', null, 'text/html; charset=utf-8', 'html', 'html', true],
  ['src', 'folder', null, 'folder', 'placeholder', false],
  ['thing', 'code', null, 'code', 'text', true],
  ['thing', 'constructor', null, 'file', 'placeholder', false],
])('%j, called %j and %j, is %j', (name, type, mimeType, kind, preview, isText) => {
  expect(getFileSemanticKind(name, type, mimeType)).toBe(kind);
  expect(getFilePreviewKind(name, type, mimeType)).toBe(preview);
  expect(isTextLikeFile(name, type, mimeType)).toBe(isText);
});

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
  expect(getPreferredMimeType('old.DOC')).toBe('application/msword');
  expect(getPreferredMimeType('unheard.of')).toBeNull();
  expect(getResolvedFileExtension({ name: 'Old.DOC' })).toBe('doc');
  expect(getResolvedFileExtension({ name: 'letter', mimeType: 'Application/MSWord; x=1' })).toBe('doc');
  expect(getResolvedFileExtension({ name: 'letter' })).toBeNull();
});

test('the registry names every kind and viewer that can come from nowhere else', () => {
  const kinds = new Set(FILE_FORMATS.map(getSemanticKindForFormat));
  expect(FILE_SEMANTIC_KINDS.filter((kind) => !kinds.has(kind))).toEqual(['folder', 'file']);
  expect(resolveFileFormat({ name: 'a.contextmap' }).id).toBe('context-map');
});
