interface ChangedPath {
  readonly path: string;
  readonly oldPath: string | null;
}

/** "docs/plan.md" is "plan.md" in "docs". A folder with a repository of its own ends with a slash. */
export function splitPath(path: string): { readonly name: string; readonly folder: string } {
  const end = path.endsWith('/') ? path.length - 1 : path.length;
  const start = path.lastIndexOf('/', end - 1) + 1;
  return { name: path.slice(start, end), folder: path.slice(0, Math.max(0, start - 1)) };
}

/** A renamed file is shown with both names. */
export function describeResourcePath({ path, oldPath }: ChangedPath): string {
  return oldPath === null || oldPath === path ? path : `${oldPath} → ${path}`;
}

/** A renamed file is in two places, which only make sense together. */
export function getOperationPaths({ path, oldPath }: ChangedPath): readonly string[] {
  return oldPath === null || oldPath === path ? [path] : [oldPath, path];
}
