/*
 * Checks that control codes vanish and that each line keeps only what was drawn over it last.
 */
import { expect, test } from 'vitest';
import { boundOutput } from './bound-output.ts';

test('output reads as it stood in a terminal in the end', () => {
  const output = '\u001B[2J\u001B]0;build\u0007build\r\n 1%\r 50%\r100%\r\n\u001B[32mdone\u001B[0m';
  expect(boundOutput(output).head).toBe('build\n100%\ndone');
});
