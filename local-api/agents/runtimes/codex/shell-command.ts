/*
 * Codex hands every command to a shell, and tells it so: `/bin/bash -lc 'npm test'`. People have asked for the command, and
 * read that. Where it is not certain what runs, all stays as it was told: a shell of the project could do anything.
 */

const SHELL = /^\/(?:usr\/|usr\/local\/|opt\/homebrew\/)?bin\/(?:ba|z|da)?sh -l?c (.+)$/su;
/** One piece of a word: in either kind of quotation marks, or without. */
const PIECE = /'([^']*)'|"((?:[^"\\$`]|\\["\\$`])*)"|([\w@%+=:,./-]+)/suy;

export function commandInShell(told: string): string {
  const word = SHELL.exec(told)?.[1];
  if (word === undefined) return told;
  let command = '';
  PIECE.lastIndex = 0;
  while (PIECE.lastIndex < word.length) {
    const piece = PIECE.exec(word);
    if (!piece) return told;
    const [, single, double, plain] = piece;
    command += single ?? plain ?? double!.replaceAll(/\\(.)/gsu, '$1');
  }
  return command;
}
