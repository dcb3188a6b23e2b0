/*
 * Checks that a command told as a shell call comes back bare when its quoting can be resolved;
 * null marks input that must stay unchanged.
 */
import { expect, test } from 'vitest';
import { commandInShell } from './shell-command.ts';

test.each([
  ['/bin/bash -lc ls', 'ls'],
  [String.raw`/usr/bin/zsh -lc "echo \"it's "'$HOME" && echo '"'a'"`, `echo "it's $HOME" && echo 'a'`],
  // What runs then is not certain.
  [String.raw`/bin/bash -lc "echo $HOME"`, null],
  ['/bin/bash -lc ls other', null],
  ["/project/bin/bash -lc 'ls'", null],
])('%s', (told, command) => {
  expect(commandInShell(told)).toBe(command ?? told);
});
