/** Paths of this computer, as agents and terminals name them. */

/** The same place in one spelling: slashes, no "." and no "..". Empty for a path that leads out of its own start. */
export function normalizeHostPath(path: string): string {
  const forward = path.trim().replaceAll('\\', '/');
  const [start = ''] = /^(?:[a-z]:\/|\/\/?)?/i.exec(forward) ?? [];
  const segments: string[] = [];
  for (const segment of forward.slice(start.length).split('/')) {
    if (segment === '..' && segments.pop() === undefined) return '';
    if (segment !== '' && segment !== '.' && segment !== '..') segments.push(segment);
  }
  return (start + segments.join('/')).replace(/(?<=.)\/$/, '');
}

/** The path inside the folder; null for the folder itself and for what lies outside. */
export function relativeHostPath(folder: string, path: string): string | null {
  if (path.includes('://')) return null;
  const root = normalizeHostPath(folder);
  const target = normalizeHostPath(path);
  if (root === '' || target === '') return null;
  if (!/^(?:\/|[a-z]:(?:\/|$))/i.test(target)) return target;
  const ignoresCase = /^(?:\/\/|[a-z]:)/i.test(root); // as Windows does
  const compared = (text: string) => (ignoresCase ? text.toLocaleLowerCase('en-US') : text);
  const start = root.endsWith('/') ? root : `${root}/`;
  return compared(target).startsWith(compared(start)) ? target.slice(start.length) || null : null;
}
