import type { GitStatusEntry } from '#shared/git/workspace-git-status.ts';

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

/**
 * Adds where files were that have been renamed: the two places only make sense together. A rename that is staged concerns
 * only those who also change what is staged.
 */
export function addFormerPaths(
  paths: readonly string[],
  entries: readonly GitStatusEntry[],
  alsoStaged: boolean,
): readonly string[] {
  const renamed = entries.filter(
    ({ path, staged, unstaged }) =>
      paths.includes(path) && (unstaged === 'R' || (alsoStaged && staged === 'R')),
  );
  return [...paths, ...renamed.flatMap(({ oldPath }) => oldPath ?? [])];
}
