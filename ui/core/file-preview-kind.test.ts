/*
 * Checks preview kind, text likeness and preferred media type together for one name and host type.
 */
import { expect, test } from 'vitest';
import { getFilePreviewKind, getPreferredMimeType, isTextLikeFile } from './file-preview-kind.ts';

// The type "spreadsheet" makes a bare "a" text but leaves its media type null, as that is looked
// up by name alone.
test.each([
  ['a.md', null, 'markdown', true, 'text/markdown'],
  ['a.jsonl', null, 'json', true, 'application/x-ndjson'],
  ['a.csv', null, 'text', true, 'text/csv'],
  ['a.zip', 'text', 'placeholder', false, 'application/zip'], // the name counts for more
  ['a', 'spreadsheet', 'text', true, null],
  ['a', null, 'placeholder', false, null],
])('%s of the type %s', (name, type, kind, isText, mimeType) => {
  expect(getFilePreviewKind(name, type)).toBe(kind);
  expect(isTextLikeFile(name, type)).toBe(isText);
  expect(getPreferredMimeType(name)).toBe(mimeType);
});
