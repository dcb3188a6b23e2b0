/*
 * Follows one pointer from press to release and turns its path into a node's offset. A press on a
 * handle opens a session, moves beyond a small distance make it a drag, and the release reports
 * the final offset. The session lives in a ref, so moves cause no render here. The click that the
 * browser sends after a drop is swallowed, so that dropping a folder doesn't also activate it.
 */
import { useMemo, useRef, type MouseEvent, type PointerEvent } from 'react';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import type { ScenePoint } from '../layout/disclosure-tree.ts';
import type { MapNode } from '../layout/map-scene.ts';
import type { NodeOffsets } from '../layout/scene-layout.ts';
import {
  createRelationshipDragLimits,
  getDraggedRelationshipOffset,
  type RelationshipDragLimits,
} from './drag-offsets.ts';

export interface NodeDragOptions {
  readonly offsets: NodeOffsets;
  /** Hears of the node that somebody has dragged, when it is dropped. */
  readonly onDrop: (path: string, offset: ScenePoint) => void;
  /** Null when nothing is dragged any more. */
  readonly onDraggingChange: (path: string | null) => void;
  /** In every frame, with how far it is from its place. */
  readonly onMove: (path: string, distance: ScenePoint) => void;
  readonly findNode: (path: string) => MapNode | undefined;
  readonly getScale: () => number;
}

interface RelationshipDragSession {
  readonly pointerId: number;
  readonly path: string;
  readonly start: ScenePoint;
  /**
   * The offset that the node already had when it was pressed. The pointer's travel is added to it,
   * and onMove gets the difference from it.
   */
  readonly origin: ScenePoint;
  readonly limits: RelationshipDragLimits | null;
  latest: ScenePoint;
  /** The pointer has moved far enough. */
  hasMoved: boolean;
  frame: number;
}

/** A press that moves less is a click. */
const LEAST_DISTANCE = 3;
const HANDLES = '.folder-relationship-card, .folder-relationship-group-drag-surface';
const NO_OFFSET: ScenePoint = { x: 0, y: 0 };

/** Drags nodes. The map renders when a drag begins and when it ends, and not between. */
export function useNodeDrag(options: NodeDragOptions) {
  const session = useRef<RelationshipDragSession>(null);
  const hasDropped = useRef(false);
  // The handlers are created once and fetch the options when they run, so they keep their identity
  // and still see the latest values.
  const getOptions = useStableEventCallback(() => options);

  return useMemo(() => {
    /** Whether it takes the press. */
    function startNodeDrag({
      button,
      isPrimary,
      pointerId,
      clientX,
      clientY,
      target,
    }: PointerEvent): boolean {
      const { findNode, offsets } = getOptions();
      const handle = (target as Element).closest<HTMLElement>(HANDLES);
      const path = handle?.closest<HTMLElement>('[data-node-path]')?.dataset['nodePath'];
      const node = path === undefined ? undefined : findNode(path);
      // The main button of the primary pointer only, and no second session while one is open: a
      // further finger can't take over a drag.
      if (button !== 0 || !isPrimary || session.current || !handle || !node) return false;
      try {
        // Captured, the pointer keeps sending its events to the handle even when it leaves the
        // node or the canvas.
        handle.setPointerCapture(pointerId);
      } catch {
        return false; // the pointer has gone
      }
      const origin = offsets.get(node.node.path) ?? NO_OFFSET;
      session.current = {
        pointerId,
        path: node.node.path,
        start: { x: clientX, y: clientY },
        origin,
        limits: createRelationshipDragLimits(node, origin),
        latest: origin,
        hasMoved: false,
        frame: 0,
      };
      hasDropped.current = false;
      return true;
    }

    function moveNodeDrag(event: PointerEvent): void {
      const drag = session.current;
      if (drag?.pointerId !== event.pointerId) return;
      const { getScale, onDraggingChange, onMove } = getOptions();
      // Screen pixels become scene units: at scale 0.5 a pointer that moves 10 pixels moves the
      // node by 20.
      const x = (event.clientX - drag.start.x) / getScale();
      const y = (event.clientY - drag.start.y) / getScale();
      if (!drag.hasMoved) {
        // Checked only until the drag has begun, so a node can be brought back to its start
        // without the drag turning into a click.
        if (Math.hypot(x, y) < LEAST_DISTANCE) return;
        drag.hasMoved = true;
        onDraggingChange(drag.path);
      }
      event.preventDefault();
      drag.latest = getDraggedRelationshipOffset(drag.origin, { x, y }, drag.limits);
      // Several moves may arrive before a frame. Each replaces the pending one, and the callback
      // reads `latest`, so a frame draws once.
      cancelAnimationFrame(drag.frame);
      drag.frame = requestAnimationFrame(() =>
        onMove(drag.path, { x: drag.latest.x - drag.origin.x, y: drag.latest.y - drag.origin.y }),
      );
    }

    function finishNodeDrag(event: PointerEvent): void {
      const drag = session.current;
      if (drag?.pointerId !== event.pointerId) return;
      session.current = null;
      // Without this a pending frame would displace the node once more after the drop.
      cancelAnimationFrame(drag.frame);
      if (!drag.hasMoved) return;
      event.preventDefault();
      hasDropped.current = true;
      // The click follows the release before this timer runs. If none comes, the flag is cleared
      // all the same and the next real click gets through.
      setTimeout(() => void (hasDropped.current = false)); // only the click of this drop
      const { onDrop, onDraggingChange } = getOptions();
      onDrop(drag.path, drag.latest);
      onDraggingChange(null);
    }

    function consumeDraggedNodeClick(event: MouseEvent): void {
      if (!hasDropped.current) return;
      hasDropped.current = false;
      event.stopPropagation();
      event.preventDefault();
    }

    return {
      startNodeDrag,
      moveNodeDrag,
      finishNodeDrag,
      consumeDraggedNodeClick,
      isDragging: () => session.current !== null,
    };
  }, [getOptions]);
}
