import type { DataNode, DataNodeStatus } from '../../core/data-node.ts';
import { collectDataResourceAncestors } from '../../core/data-resource-path.ts';
import { createFilesVisibilityTest, type FilesVisibilitySettings } from '../../core/files-visibility.ts';
import type { WorkspaceTree } from './workspace-tree.ts';

/** The rows of the explorer. The only folder of a window has none of its own: its entries are the top level. */
export function getShownNodes(
  nodes: readonly DataNode[],
  visibility: FilesVisibilitySettings | undefined,
): readonly DataNode[] {
  const [only, ...others] = nodes;
  const topLevel = only?.workspaceFolderRoot && others.length === 0 ? (only.children ?? []) : nodes;
  return visibility ? filterNodes(topLevel, createFilesVisibilityTest(visibility)) : topLevel;
}

function filterNodes(
  nodes: readonly DataNode[],
  isVisible: (node: DataNode) => boolean,
): readonly DataNode[] {
  return nodes
    .filter((node) => node.workspaceFolderRoot || isVisible(node))
    .map((node) => (node.children ? { ...node, children: filterNodes(node.children, isVisible) } : node));
}

/** Entries without a mark stay the same objects, so that their rows are not drawn anew. */
export function markStatuses(
  nodes: readonly DataNode[],
  statuses: ReadonlyMap<string, DataNodeStatus> | undefined,
): readonly DataNode[] {
  if (!statuses || statuses.size === 0) return nodes;
  return nodes.map((node) => {
    const status = statuses.get(node.path);
    const isWay = status !== undefined || node.workspaceFolderRoot;
    const children = isWay && node.children ? markStatuses(node.children, statuses) : node.children;
    if (status === undefined)
      return children === node.children ? node : { ...node, children: children ?? null };
    return { ...node, status, ...(children && { children }) };
  });
}

/** False while the content of a folder is not known yet. */
export function isEmptyWorkspace(folders: readonly DataNode[], visibility: FilesVisibilitySettings): boolean {
  const isVisible = createFilesVisibilityTest(visibility);
  return folders.length > 0 && folders.every(({ children }) => children && !children.some(isVisible));
}

/** The names on the way to an entry, beginning with the workspace's or its folder's. */
export function getBreadcrumb(
  tree: WorkspaceTree,
  workspaceName: string,
  path: string | null,
): readonly string[] {
  const places = path === null ? [] : [...collectDataResourceAncestors(path), path];
  const nodes = places.flatMap((place) => tree.find(place) ?? []);
  const names = nodes.map(({ name }) => name);
  return nodes[0]?.workspaceFolderRoot ? names : [workspaceName, ...names];
}
