/*
 * Checks that `findTextChanges` reports narrow parts with their positions in the old text.
 */
import { expect, test } from 'vitest';
import { findTextChanges } from './text-changes.ts';

test('a line with much behind it stays untouched', () => {
  expect(findTextChanges('One', 'One\nand two and three')).toEqual([
    { from: 3, to: 3, insert: '\nand two and three' },
  ]);
});

test('the words of a line that is laid out anew stay untouched', () => {
  // Of the two spaces the first is common to both texts, so only 4 to 5 is removed.
  expect(findTextChanges("let  a = 'b' ", 'let a = "b";\n')).toEqual([
    { from: 4, to: 5, insert: '' },
    { from: 9, to: 10, insert: '"' },
    { from: 11, to: 13, insert: '";\n' },
  ]);
});
