import type { ScenePoint } from '../layout/disclosure-tree.ts';
import type { RelationshipViewportTransform } from './wheel-gesture.ts';

export interface SceneBounds {
  readonly center: ScenePoint;
  readonly width: number;
  readonly height: number;
}

/** Around the canvas, in pixels. */
const FIT_MARGIN = 80;
const MIN_VISIBLE_SIZE = 240;

/** The room that the nodes take up, given that of one node to each side of its place. */
export function getVisibleBounds(
  nodes: readonly ScenePoint[],
  padding: { readonly x: number; readonly y: number },
): SceneBounds {
  let [left, right, top, bottom] = [Infinity, -Infinity, Infinity, -Infinity];
  for (const { x, y } of nodes) {
    left = Math.min(left, x);
    right = Math.max(right, x);
    top = Math.min(top, y);
    bottom = Math.max(bottom, y);
  }
  return {
    center: { x: (left + right) / 2, y: (top + bottom) / 2 },
    width: Math.max(MIN_VISIBLE_SIZE, right - left + 2 * padding.x),
    height: Math.max(MIN_VISIBLE_SIZE, bottom - top + 2 * padding.y),
  };
}

/** Shows all of it, never enlarged. `reference` is the point of the scene that x and y count from. */
export function getFitViewport(
  canvas: { readonly clientWidth: number; readonly clientHeight: number },
  { center, width, height }: SceneBounds,
  reference: ScenePoint,
): RelationshipViewportTransform {
  const scale = Math.min(
    1,
    Math.max(1, canvas.clientWidth - FIT_MARGIN) / width,
    Math.max(1, canvas.clientHeight - FIT_MARGIN) / height,
  );
  return { x: (reference.x - center.x) * scale, y: (reference.y - center.y) * scale, scale };
}

/** From here on names would be too small to read. */
const LEAST_READABLE_SCALE = 0.6;
/** From here on a glyph is only a few pixels large. */
const LEAST_GLYPH_SCALE = 0.12;
/** Larger ones would lie on top of each other. */
const MAX_ENLARGEMENT = 5;
const STEP = 1.25;

/** What can be seen of the nodes: all, glyphs and some names, or only where they are. */
export function getDetail(scale: number): 'all' | 'far' | 'dots' {
  if (scale >= LEAST_READABLE_SCALE) return 'all';
  return scale >= LEAST_GLYPH_SCALE ? 'far' : 'dots';
}

/**
 * How much larger than the scene the nodes are drawn when it is seen from afar, so that one still tells them apart. It
 * grows in steps: every change styles all nodes anew.
 */
export function getNodeEnlargement(scale: number): number {
  if (scale >= LEAST_READABLE_SCALE) return 1;
  const steps = Math.ceil(Math.log(LEAST_READABLE_SCALE / scale) / Math.log(STEP));
  return Math.min(MAX_ENLARGEMENT, 1.4 * STEP ** steps);
}
