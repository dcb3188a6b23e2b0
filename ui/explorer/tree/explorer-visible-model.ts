import type { DataNode } from '../../core/data-node.ts';
import { countDisplayNames } from './explorer-display-name.ts';

export interface ExplorerVisibleNodeRow {
  readonly kind: 'node';
  /** The path: what makes it the same row in the next model. */
  readonly key: string;
  readonly node: DataNode;
  readonly path: string;
  readonly parentPath: string | null;
  readonly depth: number;
  readonly index: number;
  readonly positionInSet: number;
  readonly setSize: number;
  /** Reads all siblings, so ask only for a row that is drawn. */
  readonly siblingDisplayNameCounts: () => ReadonlyMap<string, number>;
}

/** Stands under an expanded folder that is still being listed, or behind the entries of one that is too large. */
interface ExplorerVisibleMetaRow {
  readonly kind: 'meta';
  readonly key: string;
  readonly depth: number;
  readonly index: number;
  readonly label: string;
  readonly loading: boolean;
  /** The last entry that is listed, where more can be. */
  readonly lastPath?: string;
}

export type ExplorerVisibleRow = ExplorerVisibleNodeRow | ExplorerVisibleMetaRow;

/** The expanded part of a tree as a flat list. Selection and other states of rows are no part of it. */
export interface ExplorerVisibleModel {
  readonly rows: readonly ExplorerVisibleRow[];
  readonly pathToIndex: ReadonlyMap<string, number>;
}

export interface BuildExplorerVisibleModelOptions {
  readonly expandedPaths: ReadonlySet<string>;
  readonly loadingPaths?: ReadonlySet<string>;
  readonly loadingLabel: string;
  readonly moreLabel?: string;
}

const NONE: ReadonlySet<string> = new Set();

export function buildExplorerVisibleModel(
  nodes: readonly DataNode[],
  { expandedPaths, loadingPaths = NONE, loadingLabel, moreLabel = '' }: BuildExplorerVisibleModelOptions,
): ExplorerVisibleModel {
  const rows: ExplorerVisibleRow[] = [];
  const pathToIndex = new Map<string, number>();

  const add = (siblings: readonly DataNode[], depth: number, parentPath: string | null): void => {
    let counts: ReadonlyMap<string, number> | undefined;
    const siblingDisplayNameCounts = () => (counts ??= countDisplayNames(siblings));
    const setSize = siblings.length;
    for (const [position, node] of siblings.entries()) {
      const { path, children } = node;
      const index = rows.length;
      pathToIndex.set(path, index);
      rows.push({
        kind: 'node',
        key: path,
        node,
        path,
        parentPath,
        depth,
        index,
        positionInSet: position + 1,
        setSize,
        siblingDisplayNameCounts,
      });
      const isExpanded = node.type === 'folder' && expandedPaths.has(path);
      if (isExpanded && children && children.length > 0) add(children, depth + 1, path);
      else if (isExpanded && loadingPaths.has(path)) {
        const meta = { kind: 'meta', label: loadingLabel, loading: true } as const;
        rows.push({ ...meta, key: `${path}:loading`, depth: depth + 1, index: rows.length });
      }
      if (node.moreFollow) {
        const meta = { kind: 'meta', label: moreLabel, loading: false, lastPath: path } as const;
        rows.push({ ...meta, key: `${path}:more`, depth, index: rows.length });
      }
    }
  };
  add(nodes, 0, null);
  return { rows, pathToIndex };
}

/** Every loaded entry, also those inside collapsed folders. */
export function buildExplorerNodeIndex(nodes: readonly DataNode[]): ReadonlyMap<string, DataNode> {
  const index = new Map<string, DataNode>();
  const waiting = [nodes];
  for (let list = waiting.pop(); list; list = waiting.pop()) {
    for (const node of list) {
      index.set(node.path, node);
      if (node.children) waiting.push(node.children);
    }
  }
  return index;
}
