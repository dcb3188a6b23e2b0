/*
 * Checks that two edits of one base come out as one text, or as null where they clash in a word.
 * `joinTexts` is tried on such clashes, where it has to keep what both wrote.
 */
import { expect, test } from 'vitest';
import { joinTexts, mergeTexts } from './merge-texts.ts';

/**
 * The line feed at the end matters: what is added behind it starts a line, so `theirs\n` goes
 * before the unfinished `mi`.
 */
const BASE = 'one\ntwo\nthree\n';

// A clash needs a removal: "on" against "?one" gives null because no space parts the two changes,
// while "one!" and "?one" only add.
test.each([
  ['on other lines', '1\ntwo\nthree\n', 'one\ntwo\n3\n', '1\ntwo\n3\n'],
  ['the other way round', 'one\ntwo\n3\n', '1\ntwo\nthree\n', '1\ntwo\n3\n'],
  ['at the end', '1\ntwo\nthree\n', `${BASE}four\n`, '1\ntwo\nthree\nfour\n'],
  ['by adding to one line', 'one!\ntwo\nthree\n', '?one\ntwo\nthree\n', '?one!\ntwo\nthree\n'],
  ['by taking from a line to which the other adds', 'on\ntwo\nthree\n', '?one\ntwo\nthree\n', null],
  ['around the other', '', 'one\n2\nthree\n', null],
  [
    'by adding at one place',
    'one\nmine\ntwo\nthree\n',
    'one\ntheirs two\nthree\n',
    'one\nmine\ntheirs two\nthree\n',
  ],
  ['by adding a line above another', 'one\nnew\ntwo\nthree\n', 'one\nTWO\nthree\n', 'one\nnew\nTWO\nthree\n'],
  ['by changing a line below another', 'one\n\nthree\n', 'one\nnew\ntwo\nthree\n', 'one\nnew\n\nthree\n'],
  [
    'by putting one word for another to which the other adds',
    ' 1\ntwo\nthree\n',
    'noone\ntwo\nthree\n',
    null,
  ],
  ['by adding at the end', `${BASE}mi`, `${BASE}theirs\n`, `${BASE}theirs\nmi`],
  ['around the other, in separate places', 'one\ntwo!\nthree\n', '1\ntwo\n3\n', '1\ntwo!\n3\n'],
  ['only there', BASE, 'x', 'x'],
])('two people change a text %s', (_, mine, theirs, merged) => {
  expect(mergeTexts(BASE, mine, theirs)).toBe(merged);
});

// In the last row the formatter's line feed replaces the space right before the typed "a", so that
// change is dropped; its tidying of the first line stays.
test.each([
  ['ends the last line', 'let a', 'let ab', 'let a\n', 'let ab\n'],
  ['takes a space away', 'let \nend\n', 'let a\nend\n', 'let\nend\n', 'let a\nend\n'],
  ['tidies other lines too', 'b  c\n\nlet ', 'b  c\n\nlet a', 'b c\n\nlet\n', 'b c\n\nlet a'],
])('a formatter %s while somebody types there', (_, base, mine, theirs, merged) => {
  expect(mergeTexts(base, mine, theirs)).toBe(merged);
});

test('two texts that do not go together both stay, line by line', () => {
  const mine = 'one\n2\nthree\nfour';
  const theirs = 'One\nzwei\nthree\n';
  expect(mergeTexts(BASE, mine, theirs)).toBeNull();
  // Only "two" was changed by both, so "2" and "zwei" follow each other; "One" and "four" have one
  // author each.
  expect(joinTexts(BASE, mine, theirs)).toBe('One\n2\nzwei\nthree\nfour');
  // Taking "t" away writes nothing that could be lost, so the text with "?" wins in either order.
  const [less, more] = ['one\nwo\nthree\n', 'one\n?two\nthree\n'];
  expect([joinTexts(BASE, less, more), joinTexts(BASE, more, less)]).toEqual([more, more]);
});
