import type { ScenePoint } from '../layout/disclosure-tree.ts';

/** Of a node's offset. */
export interface RelationshipDragLimits {
  readonly minX: number;
  readonly maxX: number;
  readonly minY: number;
  readonly maxY: number;
}

type Edges = Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>;

/** Between a node and the edges of the open folder that it lies in. */
const INSET = 12;
/** Below the folder's name. */
const TOP_INSET = 44;

/** Keeps a node in its folder. Both rectangles are those on the screen. */
export function createRelationshipDragLimits(
  node: Edges,
  folder: Edges,
  origin: ScenePoint,
  scale: number,
): RelationshipDragLimits {
  return {
    minX: origin.x + (folder.left - node.left) / scale + INSET,
    maxX: origin.x + (folder.right - node.right) / scale - INSET,
    minY: origin.y + (folder.top - node.top) / scale + TOP_INSET,
    maxY: origin.y + (folder.bottom - node.bottom) / scale - INSET,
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
