/*
 * Checks that the widths fill the room to the pixel where the limits allow it, and else stop at 96
 * or 560 for each column.
 */
import { expect, test } from 'vitest';
import { fitEditableTableColumnWidths } from './column-widths.ts';

test.each([
  { widths: [100, 100, 100], room: 400, fitted: [134, 133, 133] }, // all of the room, to the pixel
  { widths: [96, 560], room: 700, fitted: [140, 560] },
  { widths: [300, 120, 500], room: 200, fitted: [96, 96, 96] },
  { widths: [300, 120], room: 5000, fitted: [560, 560] },
])('columns of $widths fit into $room pixels', ({ widths, room, fitted }) => {
  expect(fitEditableTableColumnWidths(widths, room)).toEqual(fitted);
});
