/** False for the name of a file in an old encoding, such as "caf�.md": nobody could name it to git again. */
export function isReadableName(name: string): boolean {
  return !name.includes('\uFFFD');
}
