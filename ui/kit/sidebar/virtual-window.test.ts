/*
 * Checks the range of mounted rows at the start, in the middle and at the end, for rows of one
 * size and of their own sizes.
 */
import { expect, test } from 'vitest';
import {
  computeRowOffsets,
  findRowsOfOneSize,
  findRowsOfOwnSizes,
  type VirtualRows,
} from './virtual-window.ts';

const LIMITS = { maxMountedRows: 120, overscan: 10 };
const rows = ({ startIndex, endIndex }: VirtualRows) => [startIndex, endIndex];

// 640 / 28 rounds up to 23 rows in view, and 10 more on each side make 43. At 2800 the first
// visible row is 100, hence 90 to 133.
test.each([
  ['at the start', 1000, 0, [0, 43]],
  ['in the middle', 1000, 2800, [90, 133]],
  ['at the end, as many rows as ever', 1000, 27_360, [957, 1000]],
  ['of a short list, all', 5, 0, [0, 5]],
  ['of an empty list, none', 0, 0, [0, 0]],
])('mounts the rows %s', (_where, rowCount, scrollTop, expected) => {
  const viewport = { height: 640, scrollTop };
  expect(rows(findRowsOfOneSize(viewport, rowCount, 28, LIMITS))).toEqual(expected);
});

// With 110 in view, 10 of the 120 are spare, so 5 go before row 400.
test.each([
  ['110 in view share the rest', 110, 400, [395, 515]],
  ['150 in view are cut', 150, 400, [400, 520]],
  ['at the end, the rest goes before', 110, 890, [880, 1000]],
])('of rows with own sizes, %s', (_what, visible, first, expected) => {
  const offsets = computeRowOffsets(1000, 4, [2]); // the first one is lower than the others
  const viewport = { height: visible * 4, scrollTop: offsets[first]! };
  expect(rows(findRowsOfOwnSizes(viewport, offsets, LIMITS))).toEqual(expected);
});
