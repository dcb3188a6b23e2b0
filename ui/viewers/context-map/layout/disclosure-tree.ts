/*
 * Turns a map of folders and their entries into a tree of what is disclosed, and that tree into
 * flat lists for drawing. Both tree layouts build the tree first, flatten it to place its nodes,
 * and then read the lines to parents from the placed nodes. For that last step each node carries
 * its parent's path, so the tree itself is no longer needed.
 */
import type { DataNode } from '../../../core/data-node.ts';
import { normalizeNodePath } from '../graph/folder-relationship-graph.ts';

/** What both tree layouts draw: a folder, its entries, and those of every open folder below it. */
export interface DisclosureTreeInput {
  readonly root: DataNode;
  readonly rootNodes: readonly DataNode[];
  readonly childrenByFolderPath: ReadonlyMap<string, readonly DataNode[]>;
  readonly expandedFolderPaths: ReadonlySet<string>;
}

export interface DisclosureTreeNode {
  readonly node: DataNode;
  /** 0 for the root. */
  readonly depth: number;
  /** Null for the root. */
  readonly parentPath: string | null;
  readonly children: readonly DisclosureTreeNode[];
}

export interface RadialRelationshipHierarchyEdge {
  readonly sourceId: string;
  readonly targetId: string;
}

export interface ScenePoint {
  readonly x: number;
  readonly y: number;
}

/** The root's entries are always shown. */
export function createDisclosureTree({
  root,
  rootNodes,
  childrenByFolderPath,
  expandedFolderPaths,
}: DisclosureTreeInput): DisclosureTreeNode {
  // Both sides of the lookup are normalized here, but the keys of `childrenByFolderPath` have to
  // be normalized already.
  const expanded = new Set([...expandedFolderPaths].map(normalizeNodePath));
  function describe(node: DataNode, depth: number, parentPath: string): DisclosureTreeNode {
    const key = normalizeNodePath(node.path);
    const isOpen = node.type === 'folder' && expanded.has(key);
    // A closed folder and an open one without listed entries both become leaves.
    const entries = (isOpen && childrenByFolderPath.get(key)) || [];
    const children = entries.map((entry) => describe(entry, depth + 1, node.path));
    return { node, depth, parentPath, children };
  }
  const children = rootNodes.map((node) => describe(node, 1, root.path));
  return { node: root, depth: 0, parentPath: null, children };
}

/** A node before its children. */
export function flattenTree<Node extends { readonly children: readonly Node[] }>(
  root: Node,
): readonly Node[] {
  const nodes: Node[] = [];
  function add(node: Node): void {
    nodes.push(node);
    for (const child of node.children) add(child);
  }
  add(root);
  return nodes;
}

/**
 * Paths stay as the nodes have them, since the layouts key their positions by the same ones. A
 * root "a" with "a/b" and "a/b/c" below gives a to a/b and a/b to a/b/c: one line fewer than
 * nodes.
 */
export function listHierarchyEdges(
  nodes: readonly Pick<DisclosureTreeNode, 'node' | 'parentPath'>[],
): readonly RadialRelationshipHierarchyEdge[] {
  return nodes.flatMap(({ node, parentPath }) =>
    parentPath === null ? [] : [{ sourceId: parentPath, targetId: node.path }],
  );
}
