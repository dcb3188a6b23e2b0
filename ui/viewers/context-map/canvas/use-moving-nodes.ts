/*
 * Shifts nodes and redraws their lines directly in the DOM, for a drag, for the glide after a new
 * layout and for the return to rest. All three go through one draw function, which asks a
 * displacement for each node's distance from its place. They share one frame handle, and each
 * cancels what is pending before it draws, so a glide never fights a drag.
 */
import { useEffect, useRef, type RefObject } from 'react';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import type { ScenePoint } from '../layout/disclosure-tree.ts';
import type { MapScene } from '../layout/map-scene.ts';
import { isAtOrIn, type LineBundle } from './line-bundles.ts';

interface MovingNodesOptions {
  readonly world: RefObject<HTMLElement | null>;
  /** Holds an element for each bundle. */
  readonly links: RefObject<SVGGElement | null>;
  readonly scene: MapScene;
  readonly unit: number;
  readonly bundles: readonly LineBundle[];
}

/** How far a node is from its place; null for one that stands there. */
type Displacement = (path: string) => ScenePoint | null;

const GLIDE_MS = 240;
const stay: Displacement = () => null;

/** Draws nodes with their lines elsewhere than at their places, frame by frame and without a render. */
export function useMovingNodes({ world, links, scene, unit, bundles }: MovingNodesOptions) {
  const frame = useRef(0);
  // Remembers which nodes move along, so that the scene is searched once for a drag and not in
  // every frame. Another path or another scene makes it out of date.
  const dragged = useRef<{
    readonly path: string;
    readonly scene: MapScene;
    readonly moved: ReadonlySet<string>;
  }>(null);
  useEffect(() => () => cancelAnimationFrame(frame.current), []);

  // Distances are in scene units and become pixels of the world element through `unit`. A
  // transform is written only when it differs, which spares the nodes that stay.
  const draw = useStableEventCallback((displace: Displacement, moving: readonly LineBundle[]): void => {
    for (const element of world.current!.querySelectorAll<HTMLElement>('[data-node-path]')) {
      const by = displace(element.dataset['nodePath']!);
      const transform = by ? `translate(${by.x * unit}px, ${by.y * unit}px)` : '';
      if (element.style.transform !== transform) element.style.transform = transform;
    }
    function locate(path: string): ScenePoint {
      const place = scene.places.get(path)!;
      const by = displace(path);
      return by ? { x: place.x + by.x, y: place.y + by.y } : place;
    }
    for (const bundle of moving) {
      const paths = bundle.links.map(({ sourceId, targetId }) =>
        scene.routeLink(locate(sourceId), locate(targetId)),
      );
      // The element is found by the bundle's index, so the children of `links` must be in the same
      // order as `bundles`. One path element holds all links of its bundle.
      links.current!.children[bundles.indexOf(bundle)]!.setAttribute('d', paths.join(' '));
    }
  });

  return {
    /** The node, and all in it. */
    drag(path: string, distance: ScenePoint): void {
      cancelAnimationFrame(frame.current);
      if (dragged.current?.path !== path || dragged.current.scene !== scene) {
        const inside = scene.nodes.filter(({ node }) => isAtOrIn(node.path, path));
        dragged.current = { path, scene, moved: new Set(inside.map(({ node }) => node.path)) };
      }
      const { moved } = dragged.current;
      draw(
        (each) => (moved.has(each) ? distance : null),
        bundles.filter(({ isMoving }) => isMoving),
      );
    },
    /** From where they were; what was nowhere stays. `shift` is how far the scene has moved under them. */
    glide(findBefore: (path: string) => ScenePoint | undefined, shift: ScenePoint): void {
      const start = performance.now();
      const step = (): void => {
        const progress = Math.min(1, (performance.now() - start) / GLIDE_MS);
        // Falls from 1 to 0, fast at first: after 120 of 240 ms it is 0.5 ** 3 = 0.125, so a node
        // that came from 80 units away has 10 left.
        const rest = (1 - progress) ** 3;
        draw((path) => {
          const from = findBefore(path);
          const to = scene.places.get(path);
          if (!from || !to || rest === 0) return null;
          return { x: (from.x - to.x - shift.x) * rest, y: (from.y - to.y - shift.y) * rest };
        }, bundles);
        if (progress < 1) frame.current = requestAnimationFrame(step);
      };
      cancelAnimationFrame(frame.current);
      step();
    },
    /** All of them at once. */
    settle(): void {
      cancelAnimationFrame(frame.current);
      // No bundle is redrawn here; only the transforms of the nodes are cleared.
      draw(stay, []);
    },
  };
}
