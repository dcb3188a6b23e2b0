import type { DataNode } from '../../../core/data-node.ts';
import type { FolderRelationshipEdge } from '../graph/folder-relationship-projection.ts';
import type { ScenePoint } from './disclosure-tree.ts';

/*
 * What the layouts give to the canvas: the places of all nodes, and how lines go between them. Lengths are pixels at
 * zoom 1.
 */

/** Its own place is the middle of its glyph. */
export interface MapNode extends ScenePoint {
  readonly node: DataNode;
  /** 0 for the map's own folder. */
  readonly depth: number;
  readonly isOpen: boolean;
  /** Of an open folder that lies around its entries. */
  readonly frame?: SceneFrame | undefined;
  /** That of the folder around it. */
  readonly within?: SceneFrame | undefined;
}

export interface SceneFrame extends ScenePoint {
  readonly width: number;
  readonly height: number;
}

/** Between the nodes with these paths. */
export interface MapLine {
  readonly sourceId: string;
  readonly targetId: string;
}

export interface MapScene {
  /** Each folder before its entries. */
  readonly nodes: readonly MapNode[];
  readonly places: ReadonlyMap<string, MapNode>;
  /** From folders to their entries. */
  readonly hierarchy: readonly MapLine[];
  /** One of these lines, as path data. */
  readonly routeBranch: (line: MapLine) => string;
  /** All of them. Most run together, and nothing is drawn twice. */
  readonly branches: string;
  readonly routeLink: (source: ScenePoint, target: ScenePoint) => string;
  /** Stands in the middle of the canvas. Without it, the corners of scene and canvas lie on each other. */
  readonly center: ScenePoint | null;
  /** What a fitted view shows; without it there is none. */
  readonly bounds: SceneBounds | null;
}

export interface SceneBounds {
  readonly center: ScenePoint;
  readonly width: number;
  readonly height: number;
}

export interface RelationshipLine extends MapLine {
  readonly path: string;
  readonly isTwoWay: boolean;
  /** From 1 to 3; more links make a stronger line. */
  readonly strength: number;
}

/** None for an edge of which one end can't be seen. */
export function drawLinks(
  scene: MapScene,
  edges: readonly FolderRelationshipEdge[],
): readonly RelationshipLine[] {
  return edges.flatMap(({ sourceId, targetId, count, bidirectional }) => {
    const source = scene.places.get(sourceId);
    const target = scene.places.get(targetId);
    if (!source || !target) return [];
    const strength = Math.min(3, 1 + Math.log2(count));
    const path = scene.routeLink(source, target);
    return [{ sourceId, targetId, path, isTwoWay: bidirectional, strength }];
  });
}
