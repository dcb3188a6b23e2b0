/*
 * Pairs a typed name and a chosen type with the name before, which `splitFileName` takes apart
 * first, and checks the file name that results.
 */
import { expect, test } from 'vitest';
import { joinFileName, splitFileName } from './file-type-options.ts';

test.each([
  ['a.ts', 'b', '.ts', 'b.ts'],
  ['a.ts', 'b.js', '.ts', 'b.js'], // the whole name
  ['a.ts', 'b.test', '.ts', 'b.test.ts'],
  ['a.ts', 'b.js', '.md', 'b.js.md'], // the type was chosen
  ['a.css.map', 'b.css', '.map', 'b.css.map'],
  ['a .ts', 'a ', '.ts', 'a .ts'], // nothing was typed
])('%s is renamed to %j of type %j', (before, name, extension, expected) => {
  expect(joinFileName({ name, extension }, splitFileName(before))).toBe(expected);
});
