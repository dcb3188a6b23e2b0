import { isAtOrBelow } from '#shared/files/relative-paths.ts';
import type { DataNode } from '../../core/data-node.ts';

/** A listing names a folder's direct children only; what was loaded below them is carried over. */
function reconcileDataNodeLists(
  previous: readonly DataNode[],
  listed: readonly DataNode[],
): readonly DataNode[] {
  const known = new Map(previous.map((node) => [node.path, node]));
  return listed.map((node) => {
    const before = known.get(node.path);
    if (node.type !== 'folder' || before?.type !== 'folder') return node;
    if (node.children)
      return { ...node, children: reconcileDataNodeLists(before.children ?? [], node.children) };
    return before.children ? { ...node, children: before.children } : node;
  });
}

/** Puts a listing into the tree; without a folder path it is the top level's. */
export function reconcileFolderChildren(
  tree: readonly DataNode[],
  folderPath: string | null,
  listed: readonly DataNode[],
): readonly DataNode[] {
  if (!folderPath) return reconcileDataNodeLists(tree, listed);
  return tree.map((node) => {
    if (node.path === folderPath) {
      return { ...node, children: reconcileDataNodeLists(node.children ?? [], listed) };
    }
    return node.children && isAtOrBelow(folderPath, node.path)
      ? { ...node, children: reconcileFolderChildren(node.children, folderPath, listed) }
      : node;
  });
}
