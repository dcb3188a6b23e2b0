/*
 * Checks that words are found in any order, whatever their accents and capitals, and that one
 * missing word fails.
 */
import { expect, test } from 'vitest';
import { holdsWords } from './holds-words.ts';

test.each([
  ['Résumé for May', 'may resume', true],
  ['Re\u0301sume\u0301', 'Résumé', true], // as macOS writes names
  ['Résumé for May', 'resume june', false],
])('%j is found by %j: %j', (text, typed, isFound) => {
  expect(holdsWords(text, typed)).toBe(isFound);
});
