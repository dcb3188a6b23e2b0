import type { DataNode } from '../../../core/data-node.ts';
import { normalizeNodePath, type FolderRelationshipGraph } from './folder-relationship-graph.ts';

/** All links between two nodes that can be seen; a closed folder stands for everything in it. */
export interface FolderRelationshipEdge {
  /** The linking node; of two that link to each other the one whose path comes first. */
  readonly sourceId: string;
  readonly targetId: string;
  readonly count: number;
  readonly bidirectional: boolean;
}

export interface FolderRelationshipProjection {
  /** The strongest first. */
  readonly edges: readonly FolderRelationshipEdge[];
  /** How many links begin or end at a node; those without any are missing. */
  readonly relationshipCountByNode: ReadonlyMap<string, number>;
}

const byPath = new Intl.Collator('en');

export function buildFolderRelationshipProjection(
  { rootNodes, childrenByFolderPath, backlinks }: FolderRelationshipGraph,
  expandedFolderPaths: ReadonlySet<string>,
): FolderRelationshipProjection {
  const expanded = new Set([...expandedFolderPaths].map(normalizeNodePath));
  const nodeByDocument = new Map<string, string>();
  function visit(nodes: readonly DataNode[], closedFolder: string | null): void {
    for (const { type, path } of nodes) {
      const key = normalizeNodePath(path);
      if (type !== 'folder') nodeByDocument.set(key, closedFolder ?? path);
      else visit(childrenByFolderPath.get(key) ?? [], closedFolder ?? (expanded.has(key) ? null : path));
    }
  }
  visit(rootNodes, null);

  const edges = aggregateFolderRelationshipEdges(backlinks, nodeByDocument);
  const relationshipCountByNode = new Map<string, number>();
  for (const { sourceId, targetId, count } of edges) {
    for (const id of [sourceId, targetId]) {
      relationshipCountByNode.set(id, (relationshipCountByNode.get(id) ?? 0) + count);
    }
  }
  return { edges, relationshipCountByNode };
}

/** `nodeByDocument` tells which node stands for a document, by its normalized path. */
function aggregateFolderRelationshipEdges(
  backlinks: FolderRelationshipGraph['backlinks'],
  nodeByDocument: ReadonlyMap<string, string>,
): readonly FolderRelationshipEdge[] {
  const edges = new Map<string, FolderRelationshipEdge>();
  for (const [targetPath, sources] of backlinks) {
    const target = nodeByDocument.get(normalizeNodePath(targetPath));
    if (target === undefined) continue;
    for (const { sourcePath, count } of sources) {
      const source = nodeByDocument.get(normalizeNodePath(sourcePath));
      if (source === undefined || source === target) continue;
      const [first, second] = source < target ? [source, target] : [target, source];
      const key = `${first}\0${second}`;
      const known = edges.get(key);
      const isOtherWay = known !== undefined && known.sourceId !== source;
      const bidirectional = known?.bidirectional === true || isOtherWay;
      edges.set(key, {
        sourceId: bidirectional ? first : source,
        targetId: bidirectional ? second : target,
        count: (known?.count ?? 0) + count,
        bidirectional,
      });
    }
  }
  return [...edges.values()].toSorted(
    (one, other) => other.count - one.count || byPath.compare(one.sourceId, other.sourceId),
  );
}
