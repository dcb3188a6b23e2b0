/*
 * Checks `parseSingleByteRange` against ten bytes and against none: which headers become an
 * inclusive start and end, and which are refused as unsatisfiable.
 */
import { expect, test } from 'vitest';
import { parseSingleByteRange } from './byte-range.ts';

// A suffix counts back from the end: `-3` starts at 10 - 3 = 7, while `-30` stops at 0.
test.each([
  ['bytes=0-', 0, 9],
  ['bytes=0-0', 0, 0],
  ['bytes=9-9', 9, 9],
  ['bytes=5-100', 5, 9],
  ['bytes=-3', 7, 9],
  ['bytes=-30', 0, 9],
  [' BYTES=0-1 ', 0, 1],
])('%j of ten bytes is %i to %i', (header, start, end) => {
  expect(parseSingleByteRange(header, 10)).toEqual({ size: 10, start, end, partial: true });
});

// The twenty-digit numbers match the pattern, but are no safe integers.
test.each([
  'bytes=10-',
  'bytes=10-20',
  'bytes=5-4',
  'bytes=-0',
  'bytes=-',
  'bytes=0-1,4-5',
  'bytes= 0-1',
  'items=0-1',
  'bytes=0-99999999999999999999',
  'bytes=-99999999999999999999',
])('%j of ten bytes cannot be satisfied', (header) => {
  expect(parseSingleByteRange(header, 10)).toEqual({ size: 10, unsatisfiable: true });
});

test('an empty file has no ranges, but can be asked for as a whole', () => {
  const unsatisfiable = { size: 0, unsatisfiable: true };
  expect(parseSingleByteRange('bytes=0-', 0)).toEqual(unsatisfiable);
  expect(parseSingleByteRange('bytes=-1', 0)).toEqual(unsatisfiable);
  // The end is size - 1, so -1 here, and end - start + 1 still gives zero bytes.
  expect(parseSingleByteRange(null, 0)).toEqual({ size: 0, start: 0, end: -1, partial: false });
});
