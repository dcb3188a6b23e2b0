import { isAtOrBelow, moveAlong } from '#shared/files/relative-paths.ts';
import type { DataNode } from '../../core/data-node.ts';
import {
  getDataResourceName,
  getDataResourceParent,
  isDataResourceUri,
} from '../../core/data-resource-path.ts';
import { inReadingOrder } from '../tree/reading-order.ts';

/* The entries of a workspace as far as they are loaded: folders with their children, which are never changed in place. */

/** Every loaded entry, each folder before what is in it. */
export function listLoadedNodes(nodes: readonly DataNode[], found: DataNode[] = []): readonly DataNode[] {
  for (const node of nodes) {
    found.push(node);
    if (node.children) listLoadedNodes(node.children, found);
  }
  return found;
}

/** Whether the links in a document are written in markdown. */
export function isMarkdownNodeLike({ type, name, path }: Pick<DataNode, 'type' | 'name' | 'path'>): boolean {
  return type === 'markdown' || [name, path].some((text) => /\.(md|markdown)$/i.test(text));
}

export function findDataNode(nodes: readonly DataNode[], path: string): DataNode | null {
  for (const node of nodes) {
    if (node.path === path) return node;
    if (node.children && isAtOrBelow(path, node.path)) return findDataNode(node.children, path);
  }
  return null;
}

/**
 * Shows an entry at its new place, with all that is loaded below it. It disappears where the folder there has not been
 * listed: it would look like the only entry.
 */
export function moveDataNode(
  nodes: readonly DataNode[],
  previousPath: string,
  nextPath: string,
): readonly DataNode[] {
  const node = findDataNode(nodes, previousPath);
  if (!node) return nodes;
  const parent = getDataResourceParent(previousPath);
  const others = getLoadedChildren(nodes, parent)?.filter((child) => child !== node) ?? [];
  const left = withChildren(nodes, parent, others);

  const target = getDataResourceParent(nextPath);
  const there = getLoadedChildren(left, target)?.filter(({ path }) => path !== nextPath);
  if (!there) return left;
  const moved = { ...rebaseDataNode(node, previousPath, nextPath), name: getDataResourceName(nextPath) };
  return withChildren(left, target, inReadingOrder([moved, ...there]));
}

function getLoadedChildren(nodes: readonly DataNode[], folderPath: string | null) {
  return folderPath === null ? nodes : findDataNode(nodes, folderPath)?.children;
}

/** All other folders stay the same records, so that their rows are not drawn again. */
function withChildren(
  nodes: readonly DataNode[],
  folderPath: string | null,
  children: readonly DataNode[],
): readonly DataNode[] {
  if (folderPath === null) return children;
  return nodes.map((node) => {
    if (node.path === folderPath) return { ...node, children };
    return node.children && isAtOrBelow(folderPath, node.path)
      ? { ...node, children: withChildren(node.children, folderPath, children) }
      : node;
  });
}

function rebaseDataNode(node: DataNode, previousPath: string, nextPath: string): DataNode {
  const path = moveAlong(node.path, previousPath, nextPath);
  return {
    ...node,
    path,
    id: node.id === node.path ? path : node.id,
    ...(isDataResourceUri(path) && { resourceUri: path }),
    ...(node.children && {
      children: node.children.map((child) => rebaseDataNode(child, previousPath, nextPath)),
    }),
  };
}
