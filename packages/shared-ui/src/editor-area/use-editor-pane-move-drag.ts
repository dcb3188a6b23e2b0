/*
 * Turns pointer events on a pane's handle into a move of that pane to an edge of another. A
 * gesture runs from start through move to end or cancel and lives in a ref, which the handlers
 * read and change at once; only the dragging flag and the drop intent are copied into state for
 * drawing. Distance tells a drag from a press, and the preview, the body class and the surface
 * lease exist only once a drag has begun. Both end and cancel go through finish, which takes down
 * whatever was set up.
 */
import { useMemo, useRef, useState, type PointerEvent } from 'react';
import { acquireNativeSurfaceDragLease, createNativeSurfaceLeaseId } from '../overlays/native-surfaces.ts';
import { useStableEventCallback } from '../scrolling/use-stable-event-callback.ts';
import {
  closestWorkbenchSplitDropEdge,
  workbenchSplitDefinition,
  type WorkbenchSplitDropEdge,
} from '../workbench/split-tree/split-drop-geometry.ts';
import { useInteractionFinish } from '../workbench/use-interaction-finish.ts';
import type { EditorSplitDirection, EditorSplitPlacement } from './editor-pane-layout.ts';

export interface EditorPaneDropIntent {
  readonly targetPaneId: string;
  readonly edge: WorkbenchSplitDropEdge;
}

export interface EditorPaneMove {
  readonly dragging: boolean;
  readonly dropIntent: EditorPaneDropIntent | null;
  readonly start: (event: PointerEvent<HTMLElement>, paneId: string) => void;
  readonly move: (event: PointerEvent) => void;
  /** Whether the pointer had dragged the pane, or only pressed its handle. */
  readonly end: (event: PointerEvent) => 'ignored' | 'drag' | 'press';
  readonly cancel: () => void;
}

interface MoveGesture {
  readonly handle: HTMLElement;
  readonly paneId: string;
  readonly pane: HTMLElement | null;
  readonly pointerId: number;
  readonly originX: number;
  readonly originY: number;
  /** Null until the pointer has moved far enough. */
  drag: { readonly preview: HTMLElement; readonly lease: { release(): void } } | null;
  /**
   * Kept here besides the state so that end sees the newest target without waiting for a render.
   */
  intent: EditorPaneDropIntent | null;
}

const EDITOR_PANE_MOVE_THRESHOLD_PX = 5;

/** Moves a pane beside another one. One for all panes of an area. */
export function useEditorPaneMoveDrag(
  onMovePane: (
    sourcePaneId: string,
    targetPaneId: string,
    direction: EditorSplitDirection,
    placement: EditorSplitPlacement,
  ) => void,
): EditorPaneMove {
  const gesture = useRef<MoveGesture | null>(null);
  const [dragging, setDragging] = useState(false);
  const [dropIntent, setDropIntent] = useState<EditorPaneDropIntent | null>(null);

  const finish = useStableEventCallback((): boolean => {
    const { current } = gesture;
    if (!current) return false;
    // Emptied before the cleanup, so that a second call finds no gesture, returns false and
    // releases nothing twice.
    gesture.current = null;
    setDragging(false);
    setDropIntent(null);
    const { handle, pane, pointerId, drag } = current;
    if (drag) {
      document.body.classList.remove('desktop-editor-pane-dragging');
      delete pane?.dataset['moveSource'];
      drag.preview.remove();
      drag.lease.release();
    }
    // Releasing throws for a pointer that is no longer active, hence the test.
    if (handle.hasPointerCapture(pointerId)) handle.releasePointerCapture(pointerId);
    return true;
  });
  useInteractionFinish({ finish });

  const start = useStableEventCallback((event: PointerEvent<HTMLElement>, paneId: string) => {
    // A gesture that is still open has to be taken down first; once the ref is overwritten,
    // nothing could reach its preview and lease any more.
    finish();
    const { currentTarget: handle, pointerId, clientX: originX, clientY: originY } = event;
    const pane = handle.closest<HTMLElement>('[data-editor-pane-id]');
    gesture.current = { handle, paneId, pane, pointerId, originX, originY, drag: null, intent: null };
    // With the capture, moves and the release keep coming to the handle while the pointer is over
    // other panes.
    handle.setPointerCapture(pointerId);
  });
  const move = useStableEventCallback((event: PointerEvent) => {
    const { current } = gesture;
    if (!current || event.pointerId !== current.pointerId) return;
    const { clientX, clientY } = event;
    const distance = Math.hypot(clientX - current.originX, clientY - current.originY);
    // From a start at 100, 100 the point 103, 103 is about 4.2 away and changes nothing, while
    // 103, 104 is exactly 5 and begins the drag. Once begun, it stays a drag even back at the
    // start.
    if (!current.drag && distance < EDITOR_PANE_MOVE_THRESHOLD_PX) return;
    if (!current.drag) {
      const kind = 'editor-pane-move';
      const lease = acquireNativeSurfaceDragLease(kind, createNativeSurfaceLeaseId(kind));
      current.drag = { preview: createPreview(current.pane), lease };
      document.body.classList.add('desktop-editor-pane-dragging');
      if (current.pane) current.pane.dataset['moveSource'] = 'true';
      setDragging(true);
    }
    // Written straight to the element, so following the pointer costs no React render.
    current.drag.preview.style.translate = `${clientX}px ${clientY}px`;
    const intent = findDropIntent(clientX, clientY, current.paneId);
    // findDropIntent builds a new object for each target it finds, so without this test React
    // would render on every move over the same edge.
    if (isSameIntent(intent, current.intent)) return;
    current.intent = intent;
    setDropIntent(intent);
  });
  const end = useStableEventCallback((event: PointerEvent) => {
    const { current } = gesture;
    if (!current || event.pointerId !== current.pointerId) return 'ignored';
    const { drag, intent, paneId } = current;
    // The drag is taken down before the layout changes, while the handle and the source pane are
    // still in place.
    finish();
    if (drag && intent) {
      const { direction, placement } = workbenchSplitDefinition(intent.edge);
      onMovePane(paneId, intent.targetPaneId, direction, placement);
    }
    // A drag that ends over no target is still a drag, so the caller can tell it from a press.
    return drag ? 'drag' : 'press';
  });
  const cancel = useStableEventCallback(() => void finish());

  return useMemo(
    () => ({ dragging, dropIntent, start, move, end, cancel }),
    [dragging, dropIntent, start, move, end, cancel],
  );
}

function findDropIntent(x: number, y: number, sourcePaneId: string): EditorPaneDropIntent | null {
  // The captured pointer makes the handle the target of every event, so the pane underneath has to
  // be looked up by position.
  const pane = document.elementFromPoint(x, y)?.closest<HTMLElement>('[data-editor-pane-id]');
  const targetPaneId = pane?.dataset['editorPaneId'];
  // A pane cannot be dropped on itself; outside all panes there is no target either.
  if (!pane || targetPaneId === undefined || targetPaneId === sourcePaneId) return null;
  return { targetPaneId, edge: closestWorkbenchSplitDropEdge(pane.getBoundingClientRect(), x, y) };
}

function isSameIntent(one: EditorPaneDropIntent | null, other: EditorPaneDropIntent | null): boolean {
  // Two nulls compare as undefined with undefined and so count as the same.
  return one?.targetPaneId === other?.targetPaneId && one?.edge === other?.edge;
}

/** A small sheet with the document's name, below the pointer. */
function createPreview(pane: HTMLElement | null): HTMLElement {
  const preview = document.createElement('div');
  preview.className = 'desktop-editor-pane-drag-preview';
  preview.textContent = pane?.dataset['editorLabel'] ?? '';
  // Placed inside the app shell of the pane, or in the body when there is no pane or no shell
  // around it.
  (pane?.closest('.app-shell') ?? document.body).append(preview);
  return preview;
}
