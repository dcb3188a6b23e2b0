import type { ScenePoint } from '../layout/disclosure-tree.ts';
import type { MapNode } from '../layout/map-scene.ts';
import type { PaneSize } from './fit-viewport.ts';
import type { RelationshipViewportTransform } from './wheel-gesture.ts';

/** The part of the scene that is drawn, and how much one can tell of it. It stays the same while the view moves a little. */
export interface Sight {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  /** All of a node, its glyph with some of the names, or only where it is. */
  readonly detail: 'all' | 'far' | 'dots';
  /**
   * Pixels for a length of 1. From afar the places are drawn closer together, and not everything smaller: so one still
   * tells the nodes apart, and a map of any size is drawn on no more than it takes up on the screen.
   */
  readonly unit: number;
}

/** From here on names would be too small to read. */
const LEAST_READABLE_SCALE = 0.6;
/** From here on a glyph is only a few pixels large. */
const LEAST_GLYPH_SCALE = 0.12;
/** On the screen, or up to twice as much. */
const TILE_SIZE = 256;
/** Nodes are there before one sees the first of them. */
const MARGIN = 100;

/** `corner` is the point of the canvas at which the scene's `reference` lies as long as nobody has moved it. */
export function getSight(
  { x, y, scale }: RelationshipViewportTransform,
  pane: PaneSize,
  corner: ScenePoint,
  reference: ScenePoint,
): Sight {
  const tile = TILE_SIZE / 2 ** Math.floor(Math.log2(scale));
  const snap = (round: (value: number) => number, value: number): number => round(value / tile) * tile;
  const left = reference.x - (corner.x + x + MARGIN) / scale;
  const top = reference.y - (corner.y + y + MARGIN) / scale;
  const isReadable = scale >= LEAST_READABLE_SCALE;
  return {
    left: snap(Math.floor, left),
    top: snap(Math.floor, top),
    right: snap(Math.ceil, left + (pane.width + 2 * MARGIN) / scale),
    bottom: snap(Math.ceil, top + (pane.height + 2 * MARGIN) / scale),
    detail: isReadable ? 'all' : scale >= LEAST_GLYPH_SCALE ? 'far' : 'dots',
    unit: isReadable ? 1 : 2 ** -Math.ceil(Math.log2(LEAST_READABLE_SCALE / scale)), // each step draws all nodes anew
  };
}

export function isSameSight(one: Sight, other: Sight): boolean {
  return Object.entries(one).every(([name, value]) => value === other[name as keyof Sight]);
}

export function isInSight({ x, y, frame }: MapNode, { left, top, right, bottom }: Sight): boolean {
  if (!frame) return x > left && x < right && y > top && y < bottom;
  return frame.x < right && frame.x + frame.width > left && frame.y < bottom && frame.y + frame.height > top;
}
