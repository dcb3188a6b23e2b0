/*
 * Turns pointer, click and focus events into changes of the view, and draws the scene as lines,
 * dots and cards. The view is read from a ref, so handlers see its latest value between renders;
 * the state here holds only paths: the one pointed at, the one focused by keyboard and the one
 * dragged. These decide which cards are kept and how they are marked. When a new scene arrives, a
 * layout effect first sets the view, then lets the nodes glide or settle.
 */
import {
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type FocusEvent,
  type MouseEvent,
  type PointerEvent,
  type ReactNode,
} from 'react';
import type { DataNode } from '../../../core/data-node.ts';
import { hasMotion } from '../../../kit/has-motion.ts';
import type { FileIconThemeId } from '../../../kit/file-icons/file-icon-model.ts';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import { normalizeNodePath } from '../graph/folder-relationship-graph.ts';
import type { FolderRelationshipEdge } from '../graph/folder-relationship-projection.ts';
import type { ScenePoint } from '../layout/disclosure-tree.ts';
import { drawLinks, type MapNode, type MapScene } from '../layout/map-scene.ts';
import type { NodeOffsets } from '../layout/scene-layout.ts';
import type { ContextMapLayoutMode } from '../use-map-scene.ts';
import { bundleLinks, findLinked, isAtOrIn } from './line-bundles.ts';
import { FocusedLines, MapLines } from './map-lines.tsx';
import { RelationshipNode, RelationshipGroup } from './relationship-nodes.tsx';
import { useShownNodes } from './use-shown-nodes.ts';
import { useMapView, type MapView } from './use-map-view.ts';
import { useMovingNodes } from './use-moving-nodes.ts';
import { useNodeDrag } from './use-node-drag.ts';
import { MIN_SCALE } from './wheel-gesture.ts';

interface RelationshipCanvasProps {
  readonly layout: ContextMapLayoutMode;
  /**
   * Compared by identity: another object counts as a new layout and sets the view anew, so it
   * should change only when the layout does.
   */
  readonly scene: MapScene;
  /** Those that are to be shown. */
  readonly edges: readonly FolderRelationshipEdge[];
  /**
   * Keys are normalized paths, so a node's path must be normalized before it is looked up here.
   */
  readonly childrenByFolderPath: ReadonlyMap<string, readonly DataNode[]>;
  /**
   * Also compared by identity, to tell a scene that changed because a folder was toggled from one
   * that changed otherwise.
   */
  readonly openFolders: ReadonlySet<string>;
  readonly fileIconTheme: FileIconThemeId;
  /** The same at every render. */
  readonly onToggleFolder: (folder: DataNode) => void;
  /** Null where nodes can't be dragged. */
  readonly arranging: {
    readonly offsets: NodeOffsets;
    /** Hears of the node that somebody has dragged, when it is dropped. */
    readonly onDrop: (moved: NodeOffsets) => void;
    readonly onDraggingChange: (isDragging: boolean) => void;
  } | null;
}

/**
 * The view and the pointer as they were at the press. Each move is worked out from these two, so
 * no rounding adds up.
 */
interface RelationshipPanSession {
  readonly pointerId: number;
  readonly origin: ScenePoint;
  readonly start: ScenePoint;
}

const LAYOUTS = {
  radial: { className: 'folder-relationship-radial', minScale: 0.08 },
  layered: { className: 'folder-relationship-layered', minScale: 0.08 },
  canvas: { className: 'folder-relationship', minScale: MIN_SCALE },
} as const;
/**
 * Both kinds carry data-node-path on the matched element, which is how an event is traced back to
 * its node.
 */
const NODES = '.folder-relationship-card, .folder-relationship-group';
/** With more links than this, nodes don't glide: their lines would have to be drawn anew in every frame. */
const MAX_ANIMATED_LINKS = 250;
/** Between a focused node and the edge of the canvas. */
const FOCUS_MARGIN = 24;
/** From the pointer to a node that is only a dot. */
const DOT_REACH = 10;
/** With half of its usual place, a note still has room for a short name. */
const LEAST_UNIT_FOR_NAMES = 0.5;
const CORNER: ScenePoint = { x: 0, y: 0 };
/**
 * One shared map, so that renders without arranging don't hand a new one to the drag hook each
 * time.
 */
const NO_OFFSETS: NodeOffsets = new Map();

/** Pans, zooms and fits the scene, drags its nodes, and marks what the node under the pointer is linked with. */
export function RelationshipCanvas({
  layout,
  scene,
  edges,
  childrenByFolderPath,
  openFolders,
  fileIconTheme,
  onToggleFolder,
  arranging,
}: RelationshipCanvasProps): ReactNode {
  const { className, minScale } = LAYOUTS[layout];
  const linkElements = useRef<SVGGElement>(null);
  const pan = useRef<RelationshipPanSession>(null);
  // The node of the last click, or null if that click was beside all nodes. A ref, since it must
  // not cause a render.
  const pressedPath = useRef<string>(null);
  const [pointedPath, setPointedPath] = useState<string | null>(null);
  const [keyboardPath, setKeyboardPath] = useState<string | null>(null);
  const [draggedPath, setDraggedPath] = useState<string | null>(null);
  const { canvas, grid, world, view, sight, fit, show, move, isMoving, locate } = useMapView({
    role: `context-map:${layout}`,
    scene,
    minScale,
  });

  // As long as there is no sight, places are drawn at full distance.
  const { unit = 1 } = sight ?? {};
  const links = useMemo(() => drawLinks(scene, edges), [scene, edges]);
  const bundles = useMemo(() => bundleLinks(links, draggedPath), [links, draggedPath]);
  const pointed = useMemo(() => findLinked(pointedPath, links, scene), [pointedPath, links, scene]);
  // Paths whose cards are needed even out of sight: what the pointer marks, what the keyboard can
  // reach next, and the node being dragged.
  const kept = useMemo(() => {
    const reached = listReachedByKeyboard(scene, keyboardPath);
    return new Set([...pointed.paths, ...reached, ...(draggedPath === null ? [] : [draggedPath])]);
  }, [scene, pointed, keyboardPath, draggedPath]);
  const { cards, seen, dots } = useShownNodes(scene, sight, kept);

  const dropped = useRef<string>(null);
  const moving = useMovingNodes({ world, links: linkElements, scene, unit, bundles });
  const drag = useNodeDrag({
    offsets: arranging?.offsets ?? NO_OFFSETS,
    findNode: (path) => scene.places.get(path),
    getScale: () => view.current.scale,
    onMove: moving.drag,
    onDrop(path, offset) {
      // Noted before onDrop is called, because that call may lead to the new scene whose effect
      // reads it.
      dropped.current = path;
      arranging?.onDrop(new Map([[path, offset]]));
    },
    // Gets the path when a drag begins and null when it ends. The mark under the pointer is
    // cleared both times.
    onDraggingChange(path) {
      setDraggedPath(path);
      setPointedPath(null);
      arranging?.onDraggingChange(path !== null);
    },
  });

  // What the effect saw last. It is replaced on every run, before any return, so each scene is
  // compared with the one just before it.
  const laidOut = useRef({ scene, openFolders });
  const follow = useStableEventCallback((): void => {
    const before = laidOut.current;
    laidOut.current = { scene, openFolders };
    if (before.scene !== scene) {
      // Without a change of the open folders there is no folder to hold in place, and an earlier
      // click must not count.
      const pressed = before.openFolders === openFolders ? null : pressedPath.current;
      const shift = keepInPlace(before.scene, pressed);
      const droppedPath = dropped.current;
      // Cleared with the first new scene, so that a later one lets this node glide again.
      dropped.current = null;
      if (arranging && links.length <= MAX_ANIMATED_LINKS && hasMotion() && draggedPath === null) {
        const wasDropped = (path: string) => droppedPath !== null && isAtOrIn(path, droppedPath);
        // Dropped nodes already stand where the pointer left them. They get undefined, just like
        // nodes that had no place before, and so have no former place to glide from.
        moving.glide((path) => (wasDropped(path) ? undefined : before.scene.places.get(path)), shift);
        return;
      }
    }
    // Reached when the scene is the same or gliding is ruled out. During a drag the nodes are left
    // to the drag.
    if (draggedPath === null) moving.settle();
  });
  // Runs before the browser paints, so a new scene isn't seen with the old view. The dragged path
  // is listed because the end of a drag has to settle the nodes even if the scene stays the same.
  useLayoutEffect(follow, [follow, scene, openFolders, draggedPath]);

  /** The folder that somebody has opened or closed stays under the pointer. Returns how far the scene has moved for that. */
  function keepInPlace(before: MapScene, path: string | null): ScenePoint {
    const last = view.current;
    const from = path === null ? undefined : before.places.get(path);
    const to = path === null ? undefined : scene.places.get(path);
    // Nothing to hold on to: a fitted view is fitted to the new scene, and one that somebody has
    // moved stays as it is.
    if (!from || !to) {
      show(last.isFitted ? fit() : last);
      return CORNER;
    }
    const scale = last.isFitted ? fit().scale : last.scale;
    const [old, next] = [before.center ?? CORNER, scene.center ?? CORNER];
    // Solves for the position at which the folder has the same spot on the screen as before. With
    // last.x 10, from.x 100 at scale 1, to.x 140 at scale 0.5 and no centers, this gives 10 + 100
    // - 70 = 40, and 40 + 70 is again 110.
    const keep = (axis: 'x' | 'y'): number =>
      last[axis] + (from[axis] - old[axis]) * last.scale - (to[axis] - next[axis]) * scale;
    const inPlace = { ...last, x: keep('x'), y: keep('y'), scale };
    // Only a folder that is open now has entries to bring into view.
    const shift = openFolders.has(path!) ? bringEntriesInside(path!, inPlace) : CORNER;
    show({ ...inPlace, x: inPlace.x + shift.x, y: inPlace.y + shift.y });
    keepFocus(path!);
    // In lengths of the scene, while the shift of the view is in pixels and is therefore divided
    // by the scale.
    return { x: from.x - to.x + shift.x / scale, y: from.y - to.y + shift.y / scale };
  }

  /** How far the view has to move until all that lies in the folder is seen. What has no room stays where it is. */
  function bringEntriesInside(path: string, from: MapView): ScenePoint {
    const nodes = scene.nodes.filter(({ node }) => isAtOrIn(node.path, path));
    const measure = (axis: 'x' | 'y', side: 'width' | 'height', size: number): number => {
      // A scene with a center has it in the middle of the pane. For a size of 800, a center at
      // 500, scale 0.5 and from.x 0, the corner is 150, and place 500 lands at 400.
      const corner = from[axis] + (scene.center ? size / 2 - scene.center[axis] * from.scale : 0);
      // A frame counts with both of its edges, a node without one only with its point.
      const places = nodes
        .flatMap(({ frame, [axis]: place }) => (frame ? [frame[axis], frame[axis] + frame[side]] : place))
        .map((place) => corner + place * from.scale);
      const [start, end] = [Math.min(...places), Math.max(...places)];
      return end - start > size - 2 * FOCUS_MARGIN ? 0 : bringInside(start, end, 0, size);
    };
    const { clientWidth, clientHeight } = canvas.current!;
    return { x: measure('x', 'width', clientWidth), y: measure('y', 'height', clientHeight) };
  }

  /** Another button stands for the folder now. */
  function keepFocus(path: string): void {
    // Focus falls back to the body when the focused element is removed. If it is anywhere else, it
    // must not be taken away.
    if (document.activeElement !== document.body) return;
    const node = canvas.current!.querySelector<HTMLElement>(`[data-node-path="${CSS.escape(path)}"]`);
    // A group is focused through the button inside it; a folder card is itself the button.
    (node?.querySelector('button') ?? node)?.focus({ preventScroll: true });
  }

  function press(event: PointerEvent<HTMLDivElement>): void {
    const { button, isPrimary, pointerId, clientX, clientY, currentTarget } = event;
    const target = event.target as Element;
    if (!target.closest('button')) currentTarget.focus({ preventScroll: true }); // for undo
    // Dragging a node comes before panning, and a second pointer can't start anything while either
    // is going on.
    if (pan.current || drag.isDragging() || (arranging && drag.startNodeDrag(event))) return;
    if (button !== 0 || !isPrimary || target.closest(NODES)) return;
    try {
      // With the capture, moves and the release still arrive here when the pointer leaves the
      // canvas. It comes before the session is stored, so a failure leaves no pan that nobody
      // ends.
      currentTarget.setPointerCapture(pointerId);
    } catch {
      return; // the pointer has gone
    }
    pan.current = { pointerId, origin: view.current, start: { x: clientX, y: clientY } };
    currentTarget.dataset['panning'] = 'true';
    setPointedPath(null);
    event.preventDefault();
  }

  function movePointer(event: PointerEvent): void {
    const { pointerId, clientX, clientY } = event;
    drag.moveNodeDrag(event);
    if (pan.current?.pointerId === pointerId) {
      const { origin, start } = pan.current;
      // Pressed at 300 with the view at 40, a pointer at 350 puts it at 90. The scale is the one
      // handed in, not that of the press.
      move(({ scale }) => ({ x: origin.x + clientX - start.x, y: origin.y + clientY - start.y, scale }));
    } else if (!drag.isDragging() && !isMoving()) {
      const card = (event.target as Element).closest<HTMLElement>('.folder-relationship-card');
      // The reach is meant in pixels of the screen: at scale 0.1 it covers 100 in the scene.
      const dot = card ? null : findNearest(dots, locate(event), DOT_REACH / view.current.scale);
      setPointedPath(card?.dataset['nodePath'] ?? dot);
    }
  }

  function release(event: PointerEvent<HTMLDivElement>): void {
    drag.finishNodeDrag(event);
    // Another pointer that is lifted must not end the pan.
    if (pan.current?.pointerId !== event.pointerId) return;
    pan.current = null;
    delete event.currentTarget.dataset['panning'];
  }

  function click(event: MouseEvent): void {
    drag.consumeDraggedNodeClick(event);
    const node = (event.target as Element).closest<HTMLElement>(NODES);
    // This listens in the capture phase, so the path is set before the node's own click handler
    // toggles the folder.
    pressedPath.current = node?.dataset['nodePath'] ?? null;
  }

  function showFocused({ target, currentTarget }: FocusEvent<HTMLDivElement>): void {
    const path = target.closest<HTMLElement>(NODES)?.dataset['nodePath'];
    // Focus that came from a press usually isn't focus-visible, so clicking a node doesn't make
    // the view jump.
    if (path === undefined || !target.matches(':focus-visible')) return;
    setKeyboardPath(path);
    const node = target.getBoundingClientRect();
    const pane = currentTarget.getBoundingClientRect();
    // Both rectangles are measured on the screen, so the result can be added to the view without
    // scaling.
    const x = bringInside(node.left, node.right, pane.left, pane.right);
    const y = bringInside(node.top, node.bottom, pane.top, pane.bottom);
    const last = view.current;
    if (x !== 0 || y !== 0) show({ x: last.x + x, y: last.y + y, scale: last.scale });
  }

  return (
    <div
      ref={canvas}
      role="presentation"
      className={`folder-relationship-canvas ${className}-canvas`}
      tabIndex={-1}
      data-has-focus={pointedPath === null ? undefined : 'true'}
      onPointerDown={press}
      onPointerMove={movePointer}
      onPointerUp={release}
      onPointerCancel={release}
      onPointerLeave={() => !pan.current && !drag.isDragging() && setPointedPath(null)}
      onClickCapture={click}
      onDoubleClick={({ target }) => !(target as Element).closest(NODES) && show(fit())}
      onFocus={showFocused}
    >
      <div ref={grid} className="folder-relationship-canvas-grid" />
      <div ref={world} className={`${className}-world`} data-detail={sight?.detail}>
        <MapLines
          className={className}
          bundles={bundles}
          branches={scene.branches}
          dots={dots}
          unit={unit}
          linksRef={linkElements}
        />
        {pointedPath !== null && (
          <FocusedLines className={className} unit={unit} links={pointed.links} branches={pointed.branches} />
        )}
        {cards.map((place) => {
          const { path } = place.node;
          const shared = { place, unit, fileIconTheme, onToggleFolder, isDragged: path === draggedPath };
          if (place.frame) {
            const isEmpty = !childrenByFolderPath.get(normalizeNodePath(path))?.length;
            return <RelationshipGroup key={path} {...shared} isEmpty={isEmpty} />;
          }
          const mark = path === pointedPath ? 'focused' : pointed.paths.has(path) ? 'related' : null;
          // Compares the place objects themselves, not their paths. What is marked or dragged is
          // shown even out of sight.
          const isHidden = !seen.has(place) && mark === null && !shared.isDragged;
          // At scale 0.4 the unit is 0.5 and all names stay; at 0.2 it is 0.25, and an unmarked
          // note shows only its icon.
          const hasName = unit >= LEAST_UNIT_FOR_NAMES || place.node.type === 'folder' || mark !== null;
          return <RelationshipNode key={path} {...shared} {...{ className, mark, hasName, isHidden }} />;
        })}
      </div>
    </div>
  );
}

/** Tab goes to these folders next, so they are there although nobody sees them. */
function listReachedByKeyboard({ nodes }: MapScene, path: string | null): readonly string[] {
  // The root is left out, since its card is no button.
  const folders = nodes.filter(({ node, depth }) => node.type === 'folder' && depth > 0);
  const place = folders.findIndex(({ node }) => node.path === path);
  // First and last are where Tab enters from outside, the others are the neighbours in both
  // directions. With ten folders and the third focused these are 0, 1, 2, 3 and 9. If none is
  // focused, place is -1, and indexes without a folder drop out below.
  const reached = [0, place - 1, place, place + 1, folders.length - 1];
  return reached.flatMap((index) => folders[index]?.node.path ?? []);
}

function findNearest(dots: readonly MapNode[], { x, y }: ScenePoint, reach: number): string | null {
  // Starting with the reach as the least distance leaves out dots that lie at or beyond it. Of two
  // equally near dots the first wins.
  let [nearest, least]: [string | null, number] = [null, reach];
  for (const dot of dots) {
    const distance = Math.hypot(dot.x - x, dot.y - y);
    if (distance < least) [nearest, least] = [dot.node.path, distance];
  }
  return nearest;
}

/** How far to move something so that it lies between two edges. */
function bringInside(start: number, end: number, from: number, to: number): number {
  // Between 0 and 800, a span from 10 to 60 moves by 14, and one from 700 to 900 by -124. If both
  // ends stick out, the start is the one brought inside.
  if (start < from + FOCUS_MARGIN) return from + FOCUS_MARGIN - start;
  return Math.min(0, to - FOCUS_MARGIN - end);
}
