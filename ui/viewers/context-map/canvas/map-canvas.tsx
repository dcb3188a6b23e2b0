import {
  useLayoutEffect,
  useRef,
  useState,
  type CSSProperties,
  type FocusEvent,
  type MouseEvent,
  type PointerEvent,
  type ReactNode,
} from 'react';
import { joinClassNames } from '../../../kit/controls/class-names.ts';
import { useRetainedEditorViewState } from '../../../documents/editing/use-retained-editor-view-state.ts';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import type { ScenePoint } from '../layout/disclosure-tree.ts';
import { getDetail, getFitViewport, getNodeEnlargement, type SceneBounds } from './fit-viewport.ts';
import { useContextMapWheelNavigation } from './use-context-map-wheel-navigation.ts';
import { useNodeHighlight } from './use-node-highlight.ts';
import { getZoomedRelationshipViewport, type RelationshipViewportTransform } from './wheel-gesture.ts';

interface MapCanvasProps {
  /** Under this name the view is found again. */
  readonly viewRole: string;
  readonly className?: string;
  readonly worldClassName: string;
  readonly width: number;
  readonly height: number;
  /** Where the nodes stand. Another map means that they have been laid out anew. */
  readonly places: ReadonlyMap<string, ScenePoint>;
  readonly openFolders: ReadonlySet<string>;
  /** The point that stands in the middle of the canvas; without it the corners of scene and canvas lie on each other. */
  readonly center?: ScenePoint;
  /** What a fitted view shows; without it there is none. */
  readonly bounds?: SceneBounds;
  readonly minScale: number;
  /** Nodes move slowly to their new places, and so does the view that follows one of them. */
  readonly areNodesGliding?: boolean;
  /** Whether somebody is dragging a node. */
  readonly isDragging?: () => boolean;
  /** Does not render when only the view moves. */
  readonly children: ReactNode;
}

interface MapView extends RelationshipViewportTransform {
  /** Nobody has moved it since it was fitted. */
  readonly isFitted?: boolean;
}

interface RelationshipPanSession {
  readonly pointerId: number;
  readonly origin: ScenePoint;
  readonly start: ScenePoint;
}

const START: MapView = { x: 0, y: 0, scale: 1 };
const CORNER: ScenePoint = { x: 0, y: 0 };
const NODES = '.folder-relationship-card, .folder-relationship-group';
const GRID_SIZE = 22;
/** Text becomes sharp so long after a gesture. */
const REST_MS = 150;
/** Between a focused node and the edge of the canvas. */
const FOCUS_MARGIN = 24;

/** Pans, zooms and fits the scene inside, and marks what the node under the pointer is connected with. */
export function MapCanvas({
  viewRole,
  className,
  worldClassName,
  width,
  height,
  places,
  openFolders,
  center,
  bounds,
  minScale,
  areNodesGliding = false,
  isDragging = () => false,
  children,
}: MapCanvasProps): ReactNode {
  const canvas = useRef<HTMLDivElement>(null);
  const world = useRef<HTMLDivElement>(null);
  const pan = useRef<RelationshipPanSession>(null);
  const pressedPath = useRef<string>(null);
  const [view, setView, restored] = useRetainedEditorViewState<MapView>(viewRole, START);
  const { focusNode } = useNodeHighlight(canvas, children);
  const reference = center ?? CORNER;

  const fit = useStableEventCallback((): MapView => {
    if (!bounds || !canvas.current) return START;
    return { ...getFitViewport(canvas.current, bounds, reference), isFitted: true };
  });
  useLayoutEffect(() => {
    if (!restored) setView(fit());
    const observer = new ResizeObserver(() => setView((last) => (last.isFitted ? fit() : last)));
    observer.observe(canvas.current!);
    return () => observer.disconnect();
  }, [restored, setView, fit]);

  const laidOut = useRef({ places, reference, openFolders });
  useLayoutEffect(() => {
    const before = laidOut.current;
    laidOut.current = { places, reference, openFolders };
    if (before.places === places) return;
    const path = before.openFolders === openFolders ? '' : (pressedPath.current ?? '');
    const from = before.places.get(path) ?? before.reference;
    const to = places.get(path) ?? reference;
    if (areNodesGliding) world.current!.dataset['gliding'] = 'true';
    setView((last) => {
      const scale = last.isFitted ? fit().scale : last.scale;
      // The folder that somebody has opened or closed stays under the pointer.
      const keep = (axis: 'x' | 'y'): number =>
        last[axis] +
        (from[axis] - before.reference[axis]) * last.scale -
        (to[axis] - reference[axis]) * scale;
      return { ...last, x: keep('x'), y: keep('y'), scale };
    });
  }, [places, reference, openFolders, areNodesGliding, setView, fit]);

  const [restLater] = useState(createRestTimer);
  function moveView(move: (last: MapView) => MapView): void {
    const { dataset } = world.current!;
    dataset['moving'] = 'true';
    delete dataset['gliding'];
    restLater(() => delete dataset['moving']);
    setView(move);
  }

  useContextMapWheelNavigation(canvas, (gesture, pointer, { width: pageWidth, height: pageHeight }) => {
    const focalPoint = center ? { x: pointer.x - pageWidth / 2, y: pointer.y - pageHeight / 2 } : pointer;
    moveView((last) => {
      if (gesture.kind === 'pan') return { x: last.x + gesture.x, y: last.y + gesture.y, scale: last.scale };
      const least = bounds ? Math.min(minScale, fit().scale) : minScale;
      return getZoomedRelationshipViewport(last, focalPoint, last.scale * gesture.factor, least);
    });
  });

  function startPan(event: PointerEvent<HTMLDivElement>): void {
    const { button, isPrimary, pointerId, clientX, clientY, currentTarget, target } = event;
    const isOnNode = (target as Element).closest(NODES) !== null;
    if (!(target as Element).closest('button')) currentTarget.focus({ preventScroll: true }); // for undo
    if (button !== 0 || !isPrimary || pan.current || isDragging() || isOnNode) return;
    try {
      currentTarget.setPointerCapture(pointerId);
    } catch {
      return; // the pointer has gone
    }
    pan.current = { pointerId, origin: view, start: { x: clientX, y: clientY } };
    currentTarget.dataset['panning'] = 'true';
    focusNode(null);
    event.preventDefault();
  }

  function movePan({ pointerId, clientX, clientY }: PointerEvent): void {
    if (pan.current?.pointerId !== pointerId) return;
    const { origin, start } = pan.current;
    moveView(({ scale }) => ({ x: origin.x + clientX - start.x, y: origin.y + clientY - start.y, scale }));
  }

  function finishPan({ pointerId, currentTarget }: PointerEvent<HTMLDivElement>): void {
    if (pan.current?.pointerId !== pointerId) return;
    pan.current = null;
    delete currentTarget.dataset['panning'];
  }

  function markNode({ target }: PointerEvent): void {
    if (pan.current || isDragging()) return;
    const card = (target as Element).closest<HTMLElement>('.folder-relationship-card');
    focusNode(card?.dataset['nodePath'] ?? null);
  }

  function rememberPressed({ target }: MouseEvent): void {
    const node = (target as Element).closest<HTMLElement>(NODES);
    pressedPath.current = node?.dataset['nodePath'] ?? null;
  }

  function showFocused({ target, currentTarget }: FocusEvent<HTMLDivElement>): void {
    if (target === currentTarget || !target.matches(':focus-visible')) return;
    const node = target.getBoundingClientRect();
    const pane = currentTarget.getBoundingClientRect();
    const x = bringInside(node.left, node.right, pane.left, pane.right);
    const y = bringInside(node.top, node.bottom, pane.top, pane.bottom);
    if (x !== 0 || y !== 0) setView((last) => ({ x: last.x + x, y: last.y + y, scale: last.scale }));
  }

  const { x, y, scale } = view;
  return (
    <div
      ref={canvas}
      role="presentation"
      className={joinClassNames('folder-relationship-canvas', className)}
      tabIndex={-1}
      data-centered={center ? 'true' : undefined}
      onPointerDown={startPan}
      onPointerMove={movePan}
      onPointerUp={finishPan}
      onPointerCancel={finishPan}
      onPointerOver={markNode}
      onPointerLeave={() => !pan.current && !isDragging() && focusNode(null)}
      onClickCapture={rememberPressed}
      onDoubleClick={({ target }) => !(target as Element).closest(NODES) && setView(fit())}
      onFocus={showFocused}
    >
      <div className="folder-relationship-canvas-grid" style={describeGrid(view)} />
      <div
        ref={world}
        className={worldClassName}
        data-detail={getDetail(scale)}
        style={
          {
            width,
            height,
            transformOrigin: `${reference.x}px ${reference.y}px`,
            transform: `translate(${x - reference.x}px, ${y - reference.y}px) scale(${scale})`,
            '--relationship-enlargement': getNodeEnlargement(scale),
          } as CSSProperties
        }
      >
        {children}
      </div>
    </div>
  );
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

/** An element of its own: written on the canvas, these would style all nodes anew in every frame. */
function describeGrid({ x, y, scale }: RelationshipViewportTransform): CSSProperties {
  let size = GRID_SIZE * scale;
  while (size < GRID_SIZE / 2) size *= 2; // from afar it would be a grey area
  return {
    '--relationship-grid-offset-x': `${x + 4}px`,
    '--relationship-grid-offset-y': `${y + 4}px`,
    '--relationship-grid-size': `${size}px`,
  } as CSSProperties;
}

/** How far to move something so that it lies between two edges. */
function bringInside(start: number, end: number, from: number, to: number): number {
  if (start < from + FOCUS_MARGIN) return from + FOCUS_MARGIN - start;
  return Math.min(0, to - FOCUS_MARGIN - end);
}
