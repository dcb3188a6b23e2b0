import type { ExplorerSelectionIntent } from '../tree/explorer-tree-row.tsx';

/** The marked rows. One of them, or none, is active: what the window shows and does. */
export interface WorkspaceSelection {
  /** In the order in which they were marked. */
  readonly paths: ReadonlySet<string>;
  /** Where a range begins. */
  readonly anchor: string | null;
}

const NO_SELECTION: WorkspaceSelection = Object.freeze({ paths: new Set<string>(), anchor: null });

export function selectOnly(path: string | null): WorkspaceSelection {
  return path === null ? NO_SELECTION : { paths: new Set([path]), anchor: path };
}

/** What the user's click on a row makes of the selection. */
export function selectRow(
  { paths, anchor }: WorkspaceSelection,
  path: string,
  { additive = false, range = false }: ExplorerSelectionIntent,
  activePath: string | null,
  getVisiblePaths: () => readonly string[],
): WorkspaceSelection {
  if (range) {
    const visiblePaths = getVisiblePaths();
    const start = [anchor, activePath].find((candidate) => visiblePaths.includes(candidate ?? '')) ?? path;
    const between = pathsBetween(visiblePaths, start, path);
    return { paths: new Set(additive ? [...paths, ...between] : between), anchor: anchor ?? path };
  }
  if (!additive) return selectOnly(path);
  const next = new Set(paths);
  if (!next.delete(path)) next.add(path);
  return { paths: next, anchor: path };
}

/** Both ends belong to it, whichever of them is the upper one. */
function pathsBetween(paths: readonly string[], one: string, other: string): readonly string[] {
  const ends = [paths.indexOf(one), paths.indexOf(other)].toSorted((first, second) => first - second);
  const [start = -1, end = -1] = ends;
  return start === -1 ? [other] : paths.slice(start, end + 1);
}
