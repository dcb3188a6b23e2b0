import { useMemo, useRef, type MouseEvent, type PointerEvent } from 'react';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import type { ScenePoint } from '../layout/disclosure-tree.ts';
import type { NodeOffsets } from '../layout/scene-layout.ts';
import {
  createRelationshipDragLimits,
  getDraggedRelationshipOffset,
  type RelationshipDragLimits,
} from './drag-offsets.ts';
import type { SceneLines } from './scene-lines.ts';

interface NodeDragOptions {
  readonly lines: SceneLines;
  readonly offsets: NodeOffsets;
  readonly onDrop: (moved: NodeOffsets) => void;
  readonly onDraggingChange: (isDragging: boolean) => void;
}

interface RelationshipDragSession {
  readonly pointerId: number;
  readonly nodePath: string;
  readonly slot: HTMLElement;
  readonly scene: HTMLElement;
  readonly start: ScenePoint;
  readonly origin: ScenePoint;
  readonly limits: RelationshipDragLimits | null;
  latest: ScenePoint;
  /** Null until the pointer has moved far enough. */
  moveLines: ((distance: ScenePoint) => void) | null;
  frame: number;
}

/** A press that moves less is a click. */
const LEAST_DISTANCE = 3;
const HANDLES = '.folder-relationship-card, .folder-relationship-group-drag-surface';

/** Drags the nodes inside. Nothing renders before the drop: only the node and its own lines are written anew. */
export function useNodeDrag({ lines, offsets, onDrop, onDraggingChange }: NodeDragOptions) {
  const session = useRef<RelationshipDragSession>(null);
  const hasDropped = useRef(false);
  const readOffset = useStableEventCallback(
    (path: string): ScenePoint => offsets.get(path) ?? { x: 0, y: 0 },
  );
  const drop = useStableEventCallback(onDrop);
  const changeDragging = useStableEventCallback(onDraggingChange);

  return useMemo(() => {
    function start(event: PointerEvent<HTMLElement>): void {
      const { button, isPrimary, pointerId, clientX, clientY, currentTarget: scene } = event;
      const handle = (event.target as Element).closest(HANDLES);
      const slot = handle?.closest<HTMLElement>('.folder-relationship-layout-slot');
      if (button !== 0 || !isPrimary || session.current || !handle || !slot) return;
      try {
        handle.setPointerCapture(pointerId);
      } catch {
        return; // the pointer has gone
      }
      const nodePath = slot.dataset['nodePath'] ?? '';
      const group = slot.parentElement!.closest('.folder-relationship-group');
      const origin = readOffset(nodePath);
      const scale = readScale(scene);
      const limits =
        group &&
        createRelationshipDragLimits(
          slot.getBoundingClientRect(),
          group.getBoundingClientRect(),
          origin,
          scale,
        );
      session.current = {
        pointerId,
        nodePath,
        slot,
        scene,
        start: { x: clientX, y: clientY },
        origin,
        limits,
        latest: origin,
        moveLines: null,
        frame: 0,
      };
      hasDropped.current = false;
    }

    function move(event: PointerEvent): void {
      const drag = session.current;
      if (drag?.pointerId !== event.pointerId) return;
      const scale = readScale(drag.scene);
      const x = (event.clientX - drag.start.x) / scale;
      const y = (event.clientY - drag.start.y) / scale;
      if (!drag.moveLines) {
        if (Math.hypot(x, y) < LEAST_DISTANCE) return;
        drag.moveLines = lines.startMoving(drag.nodePath);
        drag.slot.dataset['dragging'] = 'true';
        changeDragging(true);
      }
      event.preventDefault();
      drag.latest = getDraggedRelationshipOffset(drag.origin, { x, y }, drag.limits);
      writeOffset(drag.slot, drag.latest);
      cancelAnimationFrame(drag.frame);
      drag.frame = requestAnimationFrame(() =>
        drag.moveLines?.({ x: drag.latest.x - drag.origin.x, y: drag.latest.y - drag.origin.y }),
      );
    }

    function finish(event: PointerEvent): void {
      const drag = session.current;
      if (drag?.pointerId !== event.pointerId) return;
      session.current = null;
      if (!drag.moveLines) return;
      const { slot, nodePath, latest } = drag;
      event.preventDefault();
      hasDropped.current = true;
      setTimeout(() => void (hasDropped.current = false)); // only the click of this drop
      drop(new Map([[nodePath, latest]]));
      changeDragging(false);
      requestAnimationFrame(() => {
        writeOffset(slot, readOffset(nodePath)); // where it was, if it may not be moved
        delete slot.dataset['dragging'];
        lines.startMoving(nodePath)({ x: 0, y: 0 });
      });
    }

    function swallowClick(event: MouseEvent): void {
      if (!hasDropped.current) return;
      hasDropped.current = false;
      event.stopPropagation();
      event.preventDefault();
    }

    return {
      isDragging: () => session.current !== null,
      handlers: {
        onPointerDown: start,
        onPointerMove: move,
        onPointerUp: finish,
        onPointerCancel: finish,
        onClickCapture: swallowClick,
      },
    };
  }, [lines, readOffset, drop, changeDragging]);
}

/** Of the scene on the screen. */
const readScale = (scene: HTMLElement): number =>
  scene.getBoundingClientRect().width / scene.offsetWidth || 1;

function writeOffset({ style }: HTMLElement, { x, y }: ScenePoint): void {
  style.setProperty('--relationship-manual-x', `${x}px`);
  style.setProperty('--relationship-manual-y', `${y}px`);
}
