/* Paths whose names are joined by "/", in one form: two texts are equal when they mean the same entry. */

/** By whole names: "docs2/a" is not below "docs". Everything is below the empty path. */
export function isAtOrBelow(path: string, ancestor: string): boolean {
  const { length } = ancestor;
  return path.startsWith(ancestor) && (path.length === length || length === 0 || path[length] === '/');
}

/** Where the path lies after `previous`, which may hold it, has become `next`. */
export function moveAlong(path: string, previous: string, next: string): string {
  return isAtOrBelow(path, previous) ? next + path.slice(previous.length) : path;
}
