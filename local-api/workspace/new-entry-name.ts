/** One name that a user chose for a file or folder, without the blanks around it. */
export function normalizeNewEntryName(value: unknown): string {
  const name = typeof value === 'string' ? value.trim() : '';
  if (!name) throw new Error('Name is required.');
  if (name === '.' || name === '..' || /[/\\]/.test(name)) {
    throw new Error('Name must be a single file or folder name.');
  }
  if (name.includes('\0')) throw new Error('Name contains an invalid character.');
  return name;
}
