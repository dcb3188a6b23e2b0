/*
 * Checks the limits of a fitted scale and which levels the steps reach.
 */
import { expect, test } from 'vitest';
import { resolveWordPreviewScale, stepWordPreviewScale } from './word-zoom.ts';

test.each([
  [800, 816, 0.98],
  [800, 600, 1],
  [10, 816, 0.25],
  [0, 816, 1],
])('in %i pixels a page of %i is shown at %d', (availableWidth, pageWidth, scale) => {
  expect(resolveWordPreviewScale('fit', { availableWidth, pageWidth })).toBeCloseTo(scale, 2);
});

// 0.668 counts as the level 0.67, so its neighbours are 0.5 and 0.75; 2 has nothing above it and
// stays.
test.each([
  [1, 0.9, 1.1],
  [0.83, 0.8, 0.9],
  [0.668, 0.5, 0.75],
  [2, 1.75, 2],
  [0.3, 0.5, 0.5],
])('from %d the next sizes are %d and %d', (scale, smaller, larger) => {
  expect([stepWordPreviewScale(scale, -1), stepWordPreviewScale(scale, 1)]).toEqual([smaller, larger]);
});
