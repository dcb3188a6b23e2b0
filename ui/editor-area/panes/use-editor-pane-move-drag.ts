import { useMemo, useRef, useState, type PointerEvent } from 'react';
import type { PanePreview } from '#shared/windows/window-bridge.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { getDesktopOverlayRoot } from '../../kit/overlays/desktop-overlay-portal.tsx';
import {
  acquireNativeSurfaceDragLease,
  capturePanePreview,
  createNativeSurfaceLeaseId,
  type NativeSurfaceLease,
} from '../../kit/overlays/native-surfaces.ts';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import {
  closestWorkbenchSplitDropEdge,
  workbenchSplitDefinition,
  type WorkbenchSplitDropEdge,
} from '../../core/split-tree/split-drop-geometry.ts';
import { useInteractionFinish } from '../../kit/hooks/use-interaction-finish.ts';
import type { EditorWorkbench } from './use-editor-workbench.ts';

export interface EditorPaneDropIntent {
  readonly targetPaneId: string;
  readonly edge: WorkbenchSplitDropEdge;
}

export interface EditorPaneMove {
  readonly dragging: boolean;
  readonly dropIntent: EditorPaneDropIntent | null;
  /** The pointer has come to a handle: the picture that a drag shows is taken before anything moves. */
  readonly prepare: (event: PointerEvent) => void;
  readonly start: (event: PointerEvent<HTMLElement>, paneId: string) => void;
  readonly move: (event: PointerEvent) => void;
  /** Tells whether it was a drag, or only a press on the handle. */
  readonly end: (event: PointerEvent) => 'ignored' | 'drag' | 'press';
  readonly cancel: () => void;
  readonly lostCapture: () => void;
}

interface MoveGesture {
  readonly handle: HTMLElement;
  readonly paneId: string;
  readonly pane: HTMLElement;
  readonly picture: ReturnType<typeof capturePanePreview>;
  readonly pointerId: number;
  readonly originX: number;
  readonly originY: number;
  /** Null until the pointer has moved far enough. */
  drag: { readonly preview: HTMLElement; readonly nativeLease: NativeSurfaceLease } | null;
  intent: EditorPaneDropIntent | null;
}

const EDITOR_PANE_MOVE_THRESHOLD_PX = 5;

/** Drags a pane beside another one. All panes share one such hook. */
export function useEditorPaneMoveDrag(onMovePane: EditorWorkbench['movePane']): EditorPaneMove {
  const { direction: textDirection } = useLocalization();
  const gesture = useRef<MoveGesture | null>(null);
  const picture = useRef<MoveGesture['picture']>(Promise.resolve(null));
  const [dragging, setDragging] = useState(false);
  const [dropIntent, setDropIntent] = useState<EditorPaneDropIntent | null>(null);

  const finish = useStableEventCallback((): boolean => {
    const { current } = gesture;
    if (!current) return false;
    gesture.current = null;
    setDragging(false);
    setDropIntent(null);
    const { handle, pane, pointerId, drag } = current;
    if (drag) {
      document.body.classList.remove('desktop-editor-pane-dragging');
      delete pane.dataset['moveSource'];
      drag.preview.remove();
      drag.nativeLease.release();
    }
    if (handle.hasPointerCapture(pointerId)) handle.releasePointerCapture(pointerId);
    return true;
  });
  useInteractionFinish({ finish });

  const prepare = useStableEventCallback(({ currentTarget }: PointerEvent) => {
    if (!gesture.current) picture.current = capturePanePreview(findPane(currentTarget));
  });
  const start = useStableEventCallback((event: PointerEvent<HTMLElement>, paneId: string) => {
    finish();
    const { currentTarget: handle, pointerId, clientX: originX, clientY: originY } = event;
    const pane = findPane(handle);
    const origin = { pointerId, originX, originY };
    gesture.current = { handle, paneId, pane, picture: picture.current, ...origin, drag: null, intent: null };
    handle.setPointerCapture(pointerId);
  });
  const move = useStableEventCallback((event: PointerEvent) => {
    const { current } = gesture;
    if (!current || event.pointerId !== current.pointerId) return;
    const { clientX, clientY } = event;
    const distance = Math.hypot(clientX - current.originX, clientY - current.originY);
    if (!current.drag && distance < EDITOR_PANE_MOVE_THRESHOLD_PX) return;
    if (!current.drag) {
      const kind = 'editor-pane-move';
      const nativeLease = acquireNativeSurfaceDragLease(kind, createNativeSurfaceLeaseId(kind));
      const preview = createPreview(current.pane);
      current.drag = { preview, nativeLease };
      document.body.classList.add('desktop-editor-pane-dragging');
      setDragging(true);
      void current.picture.then((taken) => {
        if (gesture.current !== current) return;
        if (taken) preview.append(createPicture(taken));
        current.pane.dataset['moveSource'] = 'true';
      });
    }
    current.drag.preview.style.translate = `${clientX}px ${clientY}px`;
    const intent = findDropIntent(clientX, clientY, current.paneId);
    if (isSameIntent(intent, current.intent)) return;
    current.intent = intent;
    setDropIntent(intent);
  });
  const end = useStableEventCallback((event: PointerEvent) => {
    const { current } = gesture;
    if (!current || event.pointerId !== current.pointerId) return 'ignored';
    const { drag, intent, paneId } = current;
    finish();
    if (drag && intent) {
      const { direction, placement } = workbenchSplitDefinition(intent.edge, textDirection);
      onMovePane(paneId, intent.targetPaneId, direction, placement);
    }
    return drag ? 'drag' : 'press';
  });
  const cancel = useStableEventCallback(() => void finish());

  return useMemo(
    () => ({ dragging, dropIntent, prepare, start, move, end, cancel, lostCapture: cancel }),
    [dragging, dropIntent, prepare, start, move, end, cancel],
  );
}

function findPane(handle: Element): HTMLElement {
  return handle.closest<HTMLElement>('[data-editor-pane-id]')!;
}

function findDropIntent(x: number, y: number, sourcePaneId: string): EditorPaneDropIntent | null {
  const pane = document.elementFromPoint(x, y)?.closest<HTMLElement>('[data-editor-pane-id]');
  const targetPaneId = pane?.dataset['editorPaneId'];
  if (!pane || targetPaneId === undefined || targetPaneId === sourcePaneId) return null;
  return { targetPaneId, edge: closestWorkbenchSplitDropEdge(pane.getBoundingClientRect(), x, y) };
}

function isSameIntent(one: EditorPaneDropIntent | null, other: EditorPaneDropIntent | null): boolean {
  return one?.targetPaneId === other?.targetPaneId && one?.edge === other?.edge;
}

/** A small sheet with the document's name, below the pointer. */
function createPreview({ dataset }: HTMLElement): HTMLElement {
  const preview = document.createElement('div');
  preview.className = 'desktop-editor-pane-drag-preview';
  preview.append(Object.assign(document.createElement('bdi'), { textContent: dataset['editorLabel'] ?? '' }));
  getDesktopOverlayRoot(document).append(preview);
  return preview;
}

function createPicture({ dataUrl, width, height }: PanePreview): HTMLElement {
  return Object.assign(new Image(width, height), { src: dataUrl, alt: '' });
}
