/*
 * Chooses the scene for the current layout and builds it again only when something it depends on
 * has changed. The graph is first reduced to a tree, which the radial and the layered scene need
 * alone. The free canvas also waits for the projection of the links and takes the offsets of nodes
 * moved by hand.
 */
import { useMemo } from 'react';
import type { FolderRelationshipGraph } from './graph/folder-relationship-graph.ts';
import type { FolderRelationshipProjection } from './graph/folder-relationship-projection.ts';
import { createFreeScene } from './layout/free-scene.ts';
import type { MapScene } from './layout/map-scene.ts';
import type { NodeOffsets } from './layout/scene-layout.ts';
import { createLayeredScene, createRadialScene } from './layout/tree-scenes.ts';

export type ContextMapLayoutMode = 'radial' | 'canvas' | 'layered';

interface MapSceneOptions {
  readonly layout: ContextMapLayoutMode;
  readonly graph: FolderRelationshipGraph | null;
  readonly projection: FolderRelationshipProjection | null;
  readonly expandedFolderPaths: ReadonlySet<string>;
  readonly manualOffsetsByNode: NodeOffsets;
}

/** Null until enough is known of the folder. */
export function useMapScene(options: MapSceneOptions): MapScene | null {
  const { layout, graph, projection, expandedFolderPaths, manualOffsetsByNode } = options;
  const { folder: root, rootNodes, childrenByFolderPath } = graph ?? {};
  // Keeps its identity while these four parts keep theirs. A new graph object with the same parts
  // therefore does not lay out the tree again.
  const tree = useMemo(
    () =>
      root && rootNodes && childrenByFolderPath
        ? { root, rootNodes, childrenByFolderPath, expandedFolderPaths }
        : null,
    [root, rootNodes, childrenByFolderPath, expandedFolderPaths],
  );
  // Links tell where the nodes of a free map stand. In a tree they move none.
  const links = layout === 'canvas' && graph?.hasLinks ? projection : null;
  return useMemo(() => {
    if (!tree) return null;
    if (layout === 'radial') return createRadialScene(tree);
    if (layout === 'layered') return createLayeredScene(tree);
    // Without links this is null, so a canvas has no scene while the graph has none or the
    // projection is still to come.
    return links && createFreeScene({ ...tree, nodes: tree.rootNodes, ...links, manualOffsetsByNode });
  }, [tree, layout, links, manualOffsetsByNode]);
}
