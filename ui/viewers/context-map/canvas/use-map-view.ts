import { useLayoutEffect, useRef, useState } from 'react';
import { useDocumentModelOwner } from '../../../documents/open-document-context.tsx';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import type { ScenePoint } from '../layout/disclosure-tree.ts';
import type { MapScene } from '../layout/map-scene.ts';
import { getFitViewport, type PaneSize } from './fit-viewport.ts';
import { getSight, isSameSight, type Sight } from './sight.ts';
import { useContextMapWheelNavigation } from './use-context-map-wheel-navigation.ts';
import { getZoomedRelationshipViewport, type RelationshipViewportTransform } from './wheel-gesture.ts';

export interface MapView extends RelationshipViewportTransform {
  /** Nobody has moved it since it was fitted. */
  readonly isFitted?: boolean;
}

interface MapViewOptions {
  /** Under this name the view is found again. */
  readonly role: string;
  readonly scene: MapScene;
  readonly minScale: number;
}

const START: MapView = { x: 0, y: 0, scale: 1 };
const CORNER: ScenePoint = { x: 0, y: 0 };
const GRID_SIZE = 22;
/** Text becomes sharp so long after a gesture. */
const REST_MS = 150;

/**
 * Where somebody looks at the scene. A gesture moves two elements and nothing else; the map renders only when other parts
 * of it come into sight.
 */
export function useMapView({ role, scene, minScale }: MapViewOptions) {
  const canvas = useRef<HTMLDivElement>(null);
  const grid = useRef<HTMLDivElement>(null);
  const world = useRef<HTMLDivElement>(null);
  const owner = useDocumentModelOwner();
  const [stored] = useState(() => owner?.readViewState(role) as MapView | undefined);
  const view = useRef(stored ?? START);
  const pane = useRef<PaneSize>({ width: 0, height: 0 });
  const [sight, setSight] = useState<Sight | null>(null);
  const lastSight = useRef<Sight>(null);
  const [restLater] = useState(createRestTimer);
  const reference = scene.center ?? CORNER;

  const fit = useStableEventCallback((): MapView =>
    scene.bounds
      ? { ...getFitViewport(pane.current, scene.bounds, reference), isFitted: true }
      : getStart(scene, pane.current),
  );

  /** Where the reference lies as long as nobody has moved the view. */
  const getCorner = (): ScenePoint =>
    scene.center ? { x: pane.current.width / 2, y: pane.current.height / 2 } : CORNER;

  const unit = sight?.unit ?? 1;
  const drawWorld = useStableEventCallback((): void => {
    const { x, y, scale } = view.current;
    const corner = getCorner();
    const toReference = `translate(${-reference.x * unit}px, ${-reference.y * unit}px)`;
    world.current!.style.transform = `translate(${corner.x + x}px, ${corner.y + y}px) scale(${scale / unit}) ${toReference}`;
  });
  useLayoutEffect(drawWorld, [drawWorld, unit]);

  const show = useStableEventCallback((next: MapView): void => {
    view.current = next;
    owner?.writeViewState(role, next);
    const corner = getCorner();
    drawWorld();
    drawGrid(grid.current!, next, corner);
    const seen = getSight(next, pane.current, corner, reference);
    if (lastSight.current && isSameSight(lastSight.current, seen)) return;
    lastSight.current = seen;
    setSight(seen);
  });

  /** For what somebody does with the wheel or the pointer. */
  const move = useStableEventCallback((change: (last: MapView) => MapView): void => {
    const { dataset } = world.current!;
    dataset['moving'] = 'true';
    restLater(() => delete dataset['moving']);
    show(change(view.current));
  });

  useLayoutEffect(() => {
    const element = canvas.current!;
    const measure = (): void =>
      void (pane.current = { width: element.clientWidth, height: element.clientHeight });
    measure();
    show(stored ?? fit());
    const observer = new ResizeObserver(() => {
      measure();
      show(view.current.isFitted ? fit() : view.current);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [canvas, stored, show, fit]);

  useContextMapWheelNavigation(canvas, (gesture, pointer, { width, height }) => {
    const focalPoint = scene.center ? { x: pointer.x - width / 2, y: pointer.y - height / 2 } : pointer;
    move((last) => {
      if (gesture.kind === 'pan') return { x: last.x + gesture.x, y: last.y + gesture.y, scale: last.scale };
      const least = scene.bounds ? Math.min(minScale, fit().scale) : minScale;
      return getZoomedRelationshipViewport(last, focalPoint, last.scale * gesture.factor, least);
    });
  });

  /** The point of the scene under the pointer. */
  function locate({ clientX, clientY }: { readonly clientX: number; readonly clientY: number }): ScenePoint {
    const { left, top } = canvas.current!.getBoundingClientRect();
    const { x, y, scale } = view.current;
    const corner = getCorner();
    return {
      x: reference.x + (clientX - left - corner.x - x) / scale,
      y: reference.y + (clientY - top - corner.y - y) / scale,
    };
  }

  /** Nodes pass below a pointer that rests then. */
  const isMoving = (): boolean => world.current!.dataset['moving'] !== undefined;

  return { canvas, grid, world, view, sight, fit, show, move, isMoving, locate };
}

/** Among large open folders the corner of the scene may well be empty. */
function getStart({ nodes: [first, ...others] }: MapScene, { width, height }: PaneSize): MapView {
  const isSeen = ({ x, y }: ScenePoint): boolean => x < width && y < height;
  if (!first || [first, ...others].some(isSeen)) return START;
  return { x: width / 2 - first.x, y: height / 4 - first.y, scale: 1 };
}

/** Calls the latest `rest` after a pause. Slow frames are none: there the layer would be lost with every one of them. */
function createRestTimer(): (rest: () => void) => void {
  let frame = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  return (rest) => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
    frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => {
        timer = setTimeout(rest, REST_MS);
      });
    });
  };
}

/** The squares are painted once, and moved and scaled after that. */
function drawGrid(
  { style }: HTMLElement,
  { x, y, scale }: RelationshipViewportTransform,
  corner: ScenePoint,
): void {
  let size = GRID_SIZE * scale;
  while (size < GRID_SIZE / 2) size *= 2; // from afar it would be a grey area
  const place = (offset: number): string => `${((offset + 4) % size) - size}px`;
  style.transform = `translate(${place(corner.x + x)}, ${place(corner.y + y)}) scale(${size / GRID_SIZE})`;
}
