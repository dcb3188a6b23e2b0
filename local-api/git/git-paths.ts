/** Paths as a status lists them, so that each names exactly that file, whatever its name looks like. */
export function normalizeGitPathList(paths: unknown): readonly string[] {
  if (!Array.isArray(paths) || paths.length === 0) throw new Error('At least one file path is required.');
  return [...new Set(paths.map(normalizeGitPath))];
}

export function normalizeGitPath(value: unknown): string {
  if (typeof value !== 'string' || value === '') throw new Error('File path is required.');
  const segments = value.replace(/\/$/, '').split(process.platform === 'win32' ? /[\\/]/ : '/');
  if (value.includes('\0') || segments.some((segment) => ['', '.', '..'].includes(segment))) {
    throw new Error('File path is outside the selected workspace.');
  }
  return segments.join('/');
}
