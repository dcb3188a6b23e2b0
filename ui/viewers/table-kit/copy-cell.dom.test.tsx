/*
 * Marks from a to the 34 of 34.5 and expects both rows whole, with the third left out.
 */
import type { ClipboardEvent } from 'react';
import { expect, test } from 'vitest';
import { copyCell } from './copy-cell.ts';

test('of several rows no half numbers and no half rows are copied', () => {
  document.body.innerHTML =
    '<table><tr><td>12.5</td><td>a</td></tr><tr><td>34.5</td><td>b</td></tr><tr><td>56</td></tr></table>';
  const [, a, number] = document.querySelectorAll('td');
  const selection = getSelection()!;
  selection.setBaseAndExtent(a!.firstChild!, 0, number!.firstChild!, 2);
  // An empty event is enough, since with marked text nothing is written to it.
  copyCell({} as ClipboardEvent, '');
  expect(String(selection)).toBe('12.5a34.5b');
});
