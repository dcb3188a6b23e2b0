import type { ScenePoint } from '../layout/disclosure-tree.ts';
import { GLYPH_IN_CARD } from '../layout/free-scene.ts';
import { RELATIONSHIP_NODE_WIDTH } from '../layout/layout-zones.ts';
import type { MapNode, SceneFrame } from '../layout/map-scene.ts';
import { RELATIONSHIP_NODE_HEIGHT } from '../layout/scene-layout.ts';

/** Of a node's offset. */
export interface RelationshipDragLimits {
  readonly minX: number;
  readonly maxX: number;
  readonly minY: number;
  readonly maxY: number;
}

/** Between a node and the edges of the open folder that it lies in. */
const INSET = 12;
/** Below the folder's name. */
const TOP_INSET = 44;

/** Keeps a node in its folder; on the top level it may go anywhere. `origin` is its offset before. */
export function createRelationshipDragLimits(
  { x, y, frame, within }: MapNode,
  origin: ScenePoint,
): RelationshipDragLimits | null {
  if (!within) return null;
  const box: SceneFrame = frame ?? {
    x: x - GLYPH_IN_CARD.x,
    y: y - GLYPH_IN_CARD.y,
    width: RELATIONSHIP_NODE_WIDTH,
    height: RELATIONSHIP_NODE_HEIGHT,
  };
  return {
    minX: origin.x + within.x + INSET - box.x,
    maxX: origin.x + within.x + within.width - INSET - (box.x + box.width),
    minY: origin.y + within.y + TOP_INSET - box.y,
    maxY: origin.y + within.y + within.height - INSET - (box.y + box.height),
  };
}

/** A node that is too large for its folder stays where it is. */
export function getDraggedRelationshipOffset(
  start: ScenePoint,
  movement: ScenePoint,
  limits: RelationshipDragLimits | null,
): ScenePoint {
  const x = start.x + movement.x;
  const y = start.y + movement.y;
  if (!limits) return { x, y };
  const { minX, maxX, minY, maxY } = limits;
  return {
    x: minX > maxX ? start.x : Math.min(maxX, Math.max(minX, x)),
    y: minY > maxY ? start.y : Math.min(maxY, Math.max(minY, y)),
  };
}
