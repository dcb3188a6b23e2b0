/**
 * Single quotes keep a POSIX shell from expanding anything; each quote inside closes them, adds a
 * double-quoted quote and reopens them, so an empty word still yields one argument.
 */
export function quotePosixShellArgument(word: string): string {
  return `'${word.replaceAll("'", `'"'"'`)}'`;
}
