interface ChangedPath {
  readonly path: string;
  readonly oldPath: string | null;
}

/** "docs/plan.md" is "plan.md" in "docs". */
export function splitPath(path: string): { readonly name: string; readonly folder: string } {
  const start = path.lastIndexOf('/') + 1;
  return { name: path.slice(start), folder: path.slice(0, Math.max(0, start - 1)) };
}

/** A renamed file is shown with both names. */
export function describeResourcePath({ path, oldPath }: ChangedPath): string {
  return oldPath === null || oldPath === path ? path : `${oldPath} → ${path}`;
}

/** A renamed file is in two places, which only make sense together. */
export function getOperationPaths({ path, oldPath }: ChangedPath): readonly string[] {
  return oldPath === null || oldPath === path ? [path] : [oldPath, path];
}
