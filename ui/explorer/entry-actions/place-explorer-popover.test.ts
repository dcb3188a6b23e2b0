/*
 * Checks on which side of its anchor a menu opens and how it is pushed back inside the window. The
 * sizes are the fallback that the code uses where no `window` exists.
 */
import { expect, test } from 'vitest';
import { placeExplorerPopover, type ExplorerPopoverAnchor } from './place-explorer-popover.ts';

type Placement = ExplorerPopoverAnchor['placement'];

// The window is 1024 pixels wide and 768 high, the anchor 24, the menu 200 by 300.
test.each<[string, Placement, number, number, { left: number; top: number }]>([
  ['below', undefined, 100, 100, { left: 100, top: 130 }],
  ['above, where there is no room below', undefined, 100, 700, { left: 100, top: 394 }],
  ['above as asked', 'above-end', 400, 400, { left: 224, top: 94 }],
  ['below, where there is no room above', 'above-start', 100, 100, { left: 100, top: 130 }],
  ['inside the window at its side', 'below-start', 1000, 100, { left: 816, top: 130 }],
  ['inside the window at its other side', 'auto-end', 20, 100, { left: 8, top: 130 }],
])('a menu opens %s', (_where, placement, left, top, expected) => {
  const anchor = {
    left,
    top,
    right: left + 24,
    bottom: top + 24,
    width: 24,
    ...(placement && { placement }),
  };
  // For "above-end" at 400, 400 the left is 424 - 200 = 224 and the top 400 - 300 - 6 = 94.
  expect(placeExplorerPopover(anchor, 200, 300)).toEqual(expected);
});

test('a menu too high for both sides stays inside the window', () => {
  const anchor = { left: 100, top: 400, right: 124, bottom: 424, width: 24 };
  // Neither 430 below nor -106 above fits, so the place below is limited to 768 - 500 - 8 = 260.
  expect(placeExplorerPopover(anchor, 200, 500).top).toBe(260);
});
