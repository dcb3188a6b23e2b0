/*
 * Drags an item across the window, from `start` through `move` to `end` or `cancel`. The running
 * gesture sits in a ref, so pointer events can change it without a rendering, while the `shown`
 * state holds just the source and intent that callers draw. A press becomes a drag once the
 * pointer has gone far enough, and only then are the label sheet, the body class and the native
 * surface lease set up. Every way out leads through `finish`, which takes them away again.
 */
import { useMemo, useRef, useState, type PointerEvent } from 'react';
import { useInteractionFinish } from '../hooks/use-interaction-finish.ts';
import { useStableEventCallback } from '../hooks/use-stable-event-callback.ts';
import { getDesktopOverlayRoot } from '../overlays/desktop-overlay-portal.tsx';
import {
  acquireNativeSurfaceDragLease,
  createNativeSurfaceLeaseId,
  type NativeSurfaceLease,
} from '../overlays/native-surfaces.ts';
import './move-drag.css';

export interface MoveDrag<Source, Intent> {
  /** What is being dragged. */
  readonly source: Source | null;
  /** Where it would go now. */
  readonly intent: Intent | null;
  readonly start: (event: PointerEvent<HTMLElement>, source: Source) => void;
  readonly move: (event: PointerEvent) => void;
  /** Tells whether it was a drag, or only a press. */
  readonly end: (event: PointerEvent) => 'ignored' | 'drag' | 'press';
  readonly cancel: () => void;
  readonly lostCapture: () => void;
}

interface MoveDragOptions<Source, Intent> {
  /** Names it where views of the system have to make room. */
  readonly kind: string;
  /** What the sheet below the pointer says. */
  readonly labelOf: (source: Source) => string;
  /**
   * Must return plain data: two results count as the same place when their JSON text is equal.
   */
  readonly findIntent: (x: number, y: number, source: Source) => Intent | null;
  /**
   * Called after the sheet and the lease have gone, and after `onFinish`.
   */
  readonly onDrop: (source: Source, intent: Intent) => void;
  /** The drag has begun: the sheet can get more than its label, and the source can show it. */
  readonly onBegin?: (source: Source, sheet: HTMLElement) => void;
  /**
   * Called when a drag ends, whether dropped or cancelled, but not after a mere press.
   */
  readonly onFinish?: (source: Source) => void;
}

interface Gesture<Source, Intent> {
  readonly handle: HTMLElement;
  readonly source: Source;
  readonly pointerId: number;
  readonly originX: number;
  readonly originY: number;
  /** Null until the pointer has moved far enough. */
  drag: { readonly sheet: HTMLElement; readonly nativeLease: NativeSurfaceLease } | null;
  intent: Intent | null;
}

/**
 * Measured in a straight line: 3 across and 3 down is about 4.2 and still a press, while 3 across
 * and 4 down is 5 and begins the drag.
 */
const THRESHOLD_PX = 5;

/** Drags something to a place in the window. All that can be dragged there share one such hook. */
export function useMoveDrag<Source, Intent extends object>(
  options: MoveDragOptions<Source, Intent>,
): MoveDrag<Source, Intent> {
  const gesture = useRef<Gesture<Source, Intent> | null>(null);
  const [shown, setShown] = useState<{ source: Source; intent: Intent | null } | null>(null);

  // Empties the ref before anything else, so a further call, such as one set off by the release of
  // the capture below, finds no gesture and returns false.
  const finish = useStableEventCallback((): boolean => {
    const { current } = gesture;
    if (!current) return false;
    gesture.current = null;
    setShown(null);
    const { handle, source, pointerId, drag } = current;
    if (drag) {
      document.body.classList.remove('mv-move-dragging');
      drag.sheet.remove();
      drag.nativeLease.release();
      options.onFinish?.(source);
    }
    if (handle.hasPointerCapture(pointerId)) handle.releasePointerCapture(pointerId);
    return true;
  });
  useInteractionFinish({ finish });

  const start = useStableEventCallback((event: PointerEvent<HTMLElement>, source: Source) => {
    // A gesture that still runs has to end first, since the ref is the only way to its sheet and
    // lease.
    finish();
    const { currentTarget: handle, pointerId, clientX: originX, clientY: originY } = event;
    gesture.current = { handle, source, pointerId, originX, originY, drag: null, intent: null };
    handle.setPointerCapture(pointerId);
  });
  const move = useStableEventCallback((event: PointerEvent) => {
    const { current } = gesture;
    if (!current || event.pointerId !== current.pointerId) return;
    const { clientX, clientY } = event;
    const { source, originX, originY } = current;
    // Counts only until the drag has begun; coming back near the origin later does not turn it
    // into a press again.
    if (!current.drag && Math.hypot(clientX - originX, clientY - originY) < THRESHOLD_PX) return;
    if (!current.drag) {
      const nativeLease = acquireNativeSurfaceDragLease(
        options.kind,
        createNativeSurfaceLeaseId(options.kind),
      );
      const sheet = createSheet(options.labelOf(source));
      current.drag = { sheet, nativeLease };
      document.body.classList.add('mv-move-dragging');
      setShown({ source, intent: null });
      options.onBegin?.(source, sheet);
    }
    current.drag.sheet.style.translate = `${clientX}px ${clientY}px`;
    const intent = options.findIntent(clientX, clientY, source);
    // The sheet follows each move, but a rendering is needed only when the place changes.
    // Comparing the text works even if `findIntent` builds a new object each time.
    if (JSON.stringify(intent) === JSON.stringify(current.intent)) return;
    current.intent = intent;
    setShown({ source, intent });
  });
  const end = useStableEventCallback((event: PointerEvent) => {
    const { current } = gesture;
    if (!current || event.pointerId !== current.pointerId) return 'ignored';
    // Read before `finish` empties the ref. The intent is the one found by the last `move`, and a
    // drag that ends over no place returns 'drag' without a drop.
    const { drag, intent, source } = current;
    finish();
    if (drag && intent) options.onDrop(source, intent);
    return drag ? 'drag' : 'press';
  });
  const cancel = useStableEventCallback(() => void finish());

  return useMemo(
    () => ({
      source: shown?.source ?? null,
      intent: shown?.intent ?? null,
      start,
      move,
      end,
      cancel,
      lostCapture: cancel,
    }),
    [shown, start, move, end, cancel],
  );
}

/**
 * The label is set as text, so markup in it is not interpreted, and `bdi` keeps its writing
 * direction apart from its surroundings.
 */
function createSheet(label: string): HTMLElement {
  const sheet = document.createElement('div');
  sheet.className = 'mv-move-sheet';
  sheet.append(Object.assign(document.createElement('bdi'), { textContent: label }));
  getDesktopOverlayRoot(document).append(sheet);
  return sheet;
}
