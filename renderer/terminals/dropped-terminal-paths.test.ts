/*
 * Checks the exact text that each kind of shell gets for a path, and what is refused.
 */
import { expect, test } from 'vitest';
import { quoteTerminalPaths } from './dropped-terminal-paths.ts';

// Each path is passed twice, which also tests the single space between words.
test.each([
  ['/bin/bash', '/tmp/notes.txt', '/tmp/notes.txt'],
  ['/bin/zsh', "/tmp/it's $HOME", String.raw`'/tmp/it'\''s $HOME'`],
  ['/usr/bin/fish', String.raw`/tmp/it's \ here`, String.raw`'/tmp/it\'s \\ here'`],
  [String.raw`C:\Program Files\PWSH.EXE`, 'C:\\it’s', "'C:\\it’’s'"],
  ['cmd.exe', 'C:\\My Notes', '"C:\\My Notes"'],
])('%s reads a dropped path as one word', (shell, path, text) => {
  expect(quoteTerminalPaths([path, path], shell)).toBe(`${text} ${text}`);
});

// In turn: an unknown shell, no shell name, a line break, and a variable that cmd would expand.
test.each([
  ['nu', '/tmp/a'],
  ['', '/tmp/a'],
  ['bash', '/tmp/a\nrm -rf'],
  ['cmd', 'C:\\%PATH%'],
])('%s gets nothing that it could not take literally', (shell, path) => {
  expect(() => quoteTerminalPaths([path], shell)).toThrow();
});
