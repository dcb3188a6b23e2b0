import type { ScenePoint } from '../layout/disclosure-tree.ts';
import type { SceneBounds } from '../layout/map-scene.ts';
import type { RelationshipViewportTransform } from './wheel-gesture.ts';

export interface PaneSize {
  readonly width: number;
  readonly height: number;
}

/** Around the canvas, in pixels. */
const FIT_MARGIN = 80;

/** Shows all of it, never enlarged. `reference` is the point of the scene that x and y count from. */
export function getFitViewport(
  pane: PaneSize,
  { center, width, height }: SceneBounds,
  reference: ScenePoint,
): RelationshipViewportTransform {
  const scale = Math.min(
    1,
    Math.max(1, pane.width - FIT_MARGIN) / width,
    Math.max(1, pane.height - FIT_MARGIN) / height,
  );
  return { x: (reference.x - center.x) * scale, y: (reference.y - center.y) * scale, scale };
}
