/*
 * Checks `findMiddle` against two screens side by side; each case names the window's corner and
 * the place expected for a question of 400 by 200.
 */
import { expect, test } from 'vitest';
import type { Controller } from './controller.ts';
import { findMiddle } from './window-place.ts';

const screens = [
  { isPrimary: true, workArea: { left: 0, top: 0, width: 1600, height: 1000 } },
  { isPrimary: false, workArea: { left: 1600, top: 0, width: 800, height: 600 } },
];

// The fourth window has its middle at (700, 1290), on no screen, so the primary one counts: its
// middle is (800, 516) below the title bar, giving (600, 416).
test.each([
  ['in the middle of its window', { left: 100, top: 100 }, { left: 300, top: 300 }],
  ['in sight as a whole', { left: 1190, top: 690 }, { left: 1200, top: 800 }],
  ['on the screen of its window', { left: 1610, top: 0 }, { left: 1810, top: 200 }],
  ['where the user looks, as its window is out of sight', { left: 300, top: 990 }, { left: 600, top: 416 }],
  ['below its own title bar', { left: 100, top: -210 }, { left: 300, top: 32 }],
])('a question stands %s', async (_, window, place) => {
  const call = async (name: string) =>
    name === 'windows.get' ? { ...window, width: 800, height: 600 } : screens;
  const size = { width: 400, height: 200 };
  expect(await findMiddle({ call } as unknown as Controller, size, 1)).toEqual({ ...place, ...size });
});
