/*
 * Plays whole drags through the gesture functions without a DOM. `drag` resolves a config, begins
 * at x 500, feeds the places one by one to the move function and finishes on the last state. It
 * returns what the user would see together with what the parent would store, and the tables check
 * both. The vertical position stays the same, so the horizontal path alone decides.
 */
import { expect, test } from 'vitest';
import {
  beginCollapsiblePaneGesture,
  finishCollapsiblePaneGesture,
  moveCollapsiblePaneGesture,
  resolveCollapsiblePaneGestureConfig,
  type CollapsiblePaneGestureOptions,
} from './collapsible-pane-gesture.ts';

/** Drags the edge of a pane of 200 to 400 pixels from x 500 over the given places, and lets go. */
function drag(
  places: readonly number[],
  options: Partial<CollapsiblePaneGestureOptions> & { from?: 'collapsed' } = {},
) {
  // No hysteresis is given, so it resolves to min(24, 80 / 4) = 20: an open pane collapses at 120
  // and comes back above 140.
  const config = resolveCollapsiblePaneGestureConfig({
    minWidth: 200,
    maxWidth: 400,
    collapsedWidth: 0,
    collapseThreshold: 80,
    collapsible: true,
    direction: 'ltr',
    side: 'inline-start',
    ...options,
  });
  const start = { clientX: 500, clientY: 100 };
  let state = beginCollapsiblePaneGesture(config, start, options.from === 'collapsed', 300);
  for (const clientX of places) state = moveCollapsiblePaneGesture(state, config, { clientX, clientY: 100 });
  return {
    shown: `${state.phase} ${state.previewCollapsed ? 'collapsed' : 'at'} ${state.previewWidth}`,
    commit: finishCollapsiblePaneGesture(state, config),
  };
}

// The pane begins at 300, so x 320 means 120 and collapses, x 335 means 135 and is still held, x
// 341 means 141 and is free.
test.each<[string, number[], string, object | null]>([
  ['follows the pointer', [440], 'resizing at 240', { type: 'resize', width: 240 }],
  ['stops at its smallest width', [380], 'resizing at 200', { type: 'resize', width: 200 }],
  ['collapses beyond that', [320], 'collapse-preview collapsed 0', { type: 'collapse', restoreWidth: 200 }],
  [
    'stays collapsed while the hand trembles',
    [320, 335],
    'collapse-preview collapsed 0',
    { type: 'collapse', restoreWidth: 200 },
  ],
  ['comes back', [320, 341], 'expand-preview at 200', { type: 'resize', width: 200 }],
  ['follows again after that', [320, 341, 342], 'resizing at 200', { type: 'resize', width: 200 }],
  ['is as before where it began', [320, 500], 'expand-preview at 300', null],
])('an open pane %s', (_what, places, shown, commit) => {
  expect(drag(places)).toEqual({ shown, commit });
});

// Pulls of 30 and 90 lie on either side of the threshold of 80; 250 is past the minimum and sets
// the width itself.
test.each<[string, number[], string, object | null]>([
  ['shows itself to a short pull, but stays', [530], 'expand-preview at 200', null],
  ['opens to a long one', [590], 'expand-preview at 200', { type: 'expand', width: 200 }],
  ['opens as wide as it is pulled', [750], 'resizing at 250', { type: 'expand', width: 250 }],
  ['ignores a click', [503], 'expand-preview at 200', null],
])('a collapsed pane %s', (_what, places, shown, commit) => {
  expect(drag(places, { from: 'collapsed' })).toEqual({ shown, commit });
});

// A pull to the wrong side counts as 0, and at least 1 is needed even without a threshold.
test('a collapsed pane that opens at once still has to be pulled out', () => {
  const options = { from: 'collapsed', collapseThreshold: 0 } as const;
  expect(drag([480], options).commit).toBeNull();
  expect(drag([510], options).commit).toEqual({ type: 'expand', width: 200 });
});

// x 440 is 60 to the left: 360 where that widens the pane, else 240. Turning both side and
// direction cancels out.
test.each<[Partial<CollapsiblePaneGestureOptions>, number]>([
  [{ direction: 'rtl' }, 360],
  [{ side: 'inline-end' }, 360],
  [{ direction: 'rtl', side: 'inline-end' }, 240],
  [{ collapsible: false }, 240],
])('the side and the direction decide which way is wider (%j)', (options, width) => {
  expect(drag([440], options).commit).toEqual({ type: 'resize', width });
});
