/*
 * Checks the placement of overlays with plain rectangles, without a DOM. Both tables change one or
 * two inputs of a common case and compare only the fields that matter to the row. The first is
 * about the vertical side and height, the second about the horizontal position and width.
 */
import { expect, test } from 'vitest';
import { computeAnchoredOverlayPosition } from './anchored-overlay-position.ts';

const box = (left: number, top: number, width: number, height: number) => ({
  left,
  top,
  width,
  height,
  right: left + width,
  bottom: top + height,
});
type Input = Parameters<typeof computeAnchoredOverlayPosition>[0];

/**
 * The boundary has no extent and so does not count: the window of 800 by 600 sets the limits
 * unless a row brings its own.
 */
function place(anchor: ReturnType<typeof box>, input: Partial<Input> = {}) {
  return computeAnchoredOverlayPosition({
    anchor,
    boundary: box(0, 0, 0, 0),
    viewportWidth: 800,
    viewportHeight: 600,
    overlayHeight: 300,
    ...input,
  });
}

// In the third row the anchor spans 280 to 304. Above it are 280 - 8 - 12 = 260 pixels, below it
// 588 - 304 - 8 = 276; neither holds 300, so the larger side wins.
test.each<[string, number, Partial<Input>, object]>([
  ['below, where there is no room above', 10, {}, { top: 42, maxHeight: 360, placement: 'below' }],
  ['above, where it fits', 500, {}, { top: 192, placement: 'above' }],
  ['on the roomier side, where it fits on none', 280, {}, { top: 312, maxHeight: 276, placement: 'below' }],
  ['above again when it is lower', 280, { overlayHeight: 200 }, { top: 72, maxHeight: 260 }],
  ['below as asked, though short', 500, { placementPreference: 'below' }, { top: 532, maxHeight: 56 }],
  ['and never without any height', 596, { placementPreference: 'below' }, { maxHeight: 1 }],
])('an overlay goes %s', (_where, top, input, expected) => {
  expect(place(box(100, top, 40, 24), input)).toMatchObject(expected);
});

// In the first row the end alignment gives 40 - 320 = -280, which is moved to the margin at 12.
test.each<[string, Partial<Input>, object]>([
  ['its end at the end of the anchor, but inside the window', { alignment: 'end' }, { left: 12, width: 320 }],
  ['inside its boundary', { boundary: box(200, 0, 300, 600) }, { left: 212, width: 276 }],
  ['as narrow as the window', { viewportWidth: 200 }, { left: 12, width: 176 }],
  ['with a width in a window narrower than its margins', { viewportWidth: 20 }, { width: 1 }],
])('an overlay lies %s', (_where, input, expected) => {
  expect(place(box(0, 10, 40, 24), input)).toMatchObject(expected);
});
