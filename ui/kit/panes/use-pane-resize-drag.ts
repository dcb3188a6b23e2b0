import { useLayoutEffect, useRef, type PointerEvent as ReactPointerEvent } from 'react';

export interface PaneResizeDragPoint {
  readonly clientX: number;
  readonly clientY: number;
}

export interface PaneResizeDragSession {
  readonly onMove: (point: PaneResizeDragPoint) => void;
  readonly onEnd?: (() => void) | undefined;
  /** Called instead of `onEnd` when the drag is interrupted. */
  readonly onCancel?: (() => void) | undefined;
}

export interface UsePaneResizeDragOptions {
  readonly enabled?: boolean | undefined;
  /** Set on the body during the drag, for example to give the whole window a cursor. */
  readonly bodyClassName: string;
  /** A change of this value cancels a running drag. */
  readonly cancelKey?: string | number | boolean | undefined;
  readonly onDragActiveChange?: ((active: boolean) => void) | undefined;
  /** Return null to refuse the drag. */
  readonly onDragStart: (event: ReactPointerEvent<HTMLElement>) => PaneResizeDragSession | null | undefined;
}

/** Drags an edge, with at most one move per frame. Escape, or losing the window, cancels the drag. */
export function usePaneResizeDrag({
  enabled = true,
  bodyClassName,
  cancelKey,
  onDragActiveChange,
  onDragStart,
}: UsePaneResizeDragOptions): (event: ReactPointerEvent<HTMLElement>) => void {
  const cancelActiveDrag = useRef<(() => void) | null>(null);

  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- whatever they become, the drag is over
  useLayoutEffect(() => () => cancelActiveDrag.current?.(), [cancelKey, enabled]);

  return (event) => {
    if (!enabled || event.button !== 0) return;
    cancelActiveDrag.current?.();
    const session = onDragStart(event);
    if (!session) return;
    event.preventDefault();
    event.stopPropagation();

    document.body.classList.add(bodyClassName);
    onDragActiveChange?.(true);
    cancelActiveDrag.current = followPointer(event, session.onMove, (committed) => {
      cancelActiveDrag.current = null;
      document.body.classList.remove(bodyClassName);
      onDragActiveChange?.(false);
      if (committed) session.onEnd?.();
      else (session.onCancel ?? session.onEnd)?.();
    });
  };
}

/** Calls `onStop` once, with true when the pointer was released. The returned function cancels the drag. */
function followPointer(
  { pointerId, currentTarget: handle }: ReactPointerEvent<HTMLElement>,
  onMove: (point: PaneResizeDragPoint) => void,
  onStop: (committed: boolean) => void,
): () => void {
  const listeners = new AbortController();
  const options = { capture: true, signal: listeners.signal };
  let latest: PaneResizeDragPoint | null = null;
  let frame = 0;

  function stop(committed: boolean): void {
    if (listeners.signal.aborted) return;
    listeners.abort();
    cancelAnimationFrame(frame);
    if (committed && latest) onMove(latest);
    if (handle.hasPointerCapture(pointerId)) handle.releasePointerCapture(pointerId);
    onStop(committed);
  }
  const cancel = () => stop(false);
  function onPointer(type: 'pointermove' | 'pointerup' | 'pointercancel', react: () => void): void {
    const listener = (event: PointerEvent) => {
      if (event.pointerId !== pointerId) return;
      event.preventDefault();
      latest = { clientX: event.clientX, clientY: event.clientY };
      react();
    };
    addEventListener(type, listener, options);
  }

  onPointer('pointermove', () => {
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      if (latest) onMove(latest);
    });
  });
  onPointer('pointerup', () => stop(true));
  onPointer('pointercancel', cancel);
  addEventListener('blur', cancel, options);
  addEventListener('pagehide', cancel, options);
  document.addEventListener('visibilitychange', cancel, options);
  handle.addEventListener('lostpointercapture', cancel, options);
  const cancelOnEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    cancel();
  };
  addEventListener('keydown', cancelOnEscape, options);

  try {
    handle.setPointerCapture(pointerId);
  } catch {
    // The pointer has gone already; its end arrives without the capture too.
  }
  return cancel;
}
