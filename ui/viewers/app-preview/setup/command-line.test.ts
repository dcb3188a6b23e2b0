/*
 * Checks how a typed command is split into arguments and that the written form is read back the
 * same.
 */
import { expect, test } from 'vitest';
import { formatCommand, parseCommandLine } from './command-line.ts';

test.each([
  ['npm  run   dev', ['npm', 'run', 'dev']],
  ['node "my server.js" --port=${port}', ['node', 'my server.js', '--port=${port}']],
  [String.raw`say 'a\b' "c\"d" e\ f`, ['say', String.raw`a\b`, 'c"d', 'e f']],
])('%j is read as its arguments, and written so that it is read again', (text, command) => {
  expect(parseCommandLine(text)).toEqual(command);
  expect(parseCommandLine(formatCommand(command))).toEqual(command);
});

// Blank, an empty argument, a line break, two open quotes, a lone backslash: both error texts
// contain "start command".
test.each([' ', 'a ""', 'a\nb', 'a "b', "a 'b", 'a\\'])('%j is no command', (text) => {
  expect(() => parseCommandLine(text)).toThrow(/start command/);
});
