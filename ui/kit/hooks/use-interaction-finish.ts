import { useEffect, useEffectEvent } from 'react';

export type InteractionFinishReason =
  | 'escape'
  | 'blur'
  | 'hidden'
  | 'pagehide'
  | 'dragend'
  | 'drop'
  | 'unmount';

/**
 * Calls `finish` when a drag or another gesture is interrupted. `finish` returns true when one was running; the Escape
 * key then does nothing else.
 */
export function useInteractionFinish({
  finish,
  blurGraceMs = 0,
  includeHtmlDragEvents = false,
}: {
  readonly finish: (reason: InteractionFinishReason) => boolean | void;
  /** Waits this long after `blur`, for gestures that take the focus from the window for a moment. */
  readonly blurGraceMs?: number;
  readonly includeHtmlDragEvents?: boolean;
}): void {
  const end = useEffectEvent(finish);
  useEffect(() => {
    const listeners = new AbortController();
    const listen = { capture: true, signal: listeners.signal };
    let blurTimer: ReturnType<typeof setTimeout> | undefined;
    addEventListener(
      'keydown',
      (event) => {
        if (event.key !== 'Escape' || end('escape') !== true) return;
        event.preventDefault();
        event.stopPropagation();
      },
      listen,
    );
    addEventListener(
      'blur',
      ({ target }) => {
        if (target !== window) return;
        if (blurGraceMs > 0) blurTimer = setTimeout(() => end('blur'), blurGraceMs);
        else end('blur');
      },
      listen,
    );
    addEventListener('focus', ({ target }) => target === window && clearTimeout(blurTimer), listen);
    addEventListener('pagehide', () => end('pagehide'), listen);
    document.addEventListener('visibilitychange', () => document.hidden && end('hidden'), listen);
    if (includeHtmlDragEvents) {
      addEventListener('dragend', () => end('dragend'), listen);
      addEventListener('drop', () => end('drop'), listen);
    }
    return () => {
      listeners.abort();
      clearTimeout(blurTimer);
      end('unmount');
    };
  }, [blurGraceMs, includeHtmlDragEvents]);
}
