/*
 * Pins what a file's name alone leads to: its kind, the type it is served under, whether it is
 * previewed, and which extension a copy keeps. The tables run names through the policy functions
 * and the shared registry behind them, so an edit to the registry can fail here too. The last test
 * reads that registry directly.
 */
import { expect, test } from 'vitest';
import registry from '#shared/files/fileFormats.json' with { type: 'json' };
import {
  classifyLocalFile,
  getMimeType,
  isLocalFilePreviewable,
  resolveCopyNameExtension,
} from './file-format-policy.ts';

test.each([
  ['notes.md', 'markdown', 'text/markdown; charset=utf-8', true],
  ['/home/ada/Site/INDEX.HTM', 'html', 'text/html; charset=utf-8', true],
  ['flow.zodiradoz.json', 'workflow', 'application/vnd.marrovek.zodiradoz+json; charset=utf-8', true],
  ['events.jsonl', 'json', 'application/x-ndjson; charset=utf-8', true],
  ['table.csv', 'spreadsheet', 'text/csv; charset=utf-8', true],
  ['budget.xlsb', 'spreadsheet', 'application/vnd.ms-excel.sheet.binary.macroEnabled.12', false],
  ['letter.doc', 'document', 'application/msword', false],
  ['report.pdf', 'pdf', 'application/pdf', false],
  ['drawing.svg', 'image', 'image/svg+xml', false],
  ['backup.tar.gz', 'archive', 'application/gzip', false],
  ['Makefile', 'code', 'text/x-source; charset=utf-8', true],
  ['server/dockerfile.dev', 'code', 'text/x-source; charset=utf-8', true], // only a pattern claims it
  ['composer.lock', 'json', 'application/json; charset=utf-8', true],
  ['Report', 'binary', null, false],
  ['', 'binary', null, false],
])('%j is %s, served as %s', (name, kind, mimeType, previewable) => {
  expect(classifyLocalFile(name)).toBe(kind);
  expect(getMimeType(name)).toBe(mimeType);
  expect(isLocalFilePreviewable(name)).toBe(previewable);
});

// The ending is cut from the name as written, so `.TAR.GZ` keeps its capitals. For `.env` the
// registered extension is as long as the whole name, and its last dot is at 0, so nothing is kept.
test.each([
  ['notes.txt', '.txt'],
  ['Backup.TAR.GZ', '.TAR.GZ'],
  ['v1.2 notes.custom', '.custom'],
  ['Report', ''],
  ['.gitignore', ''],
  ['.env', ''], // also a registered extension
])('a copy of %j keeps %j', (name, extension) => {
  expect(resolveCopyNameExtension(name)).toBe(extension);
});

test('no two formats claim the same name, extension or media type', () => {
  // The prefix keeps an id from clashing with an equal extension or file name.
  const claims = registry.formats.flatMap((format) => [
    `id ${format.id}`,
    ...[format.filenames, format.extensions, format.mimeTypes].flatMap((list) => list ?? []),
  ]);
  // Keeps second and later occurrences, so a failure names the duplicates.
  expect(claims.filter((claim, index) => claims.indexOf(claim) !== index)).toEqual([]);
});
