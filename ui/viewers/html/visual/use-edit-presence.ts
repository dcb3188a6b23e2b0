/*
 * Decides when the tools around an edited element go away, with one shared timer that `away`
 * starts and `keep` cancels. Pointer positions and presses outside the pane, as well as the
 * window's loss of focus, end in one of these two. When the timer runs out it asks whether the
 * user is busy, and calls `leave` only if not.
 */
import { useEffect, useMemo, useRef, type PointerEvent, type RefObject } from 'react';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import type { HtmlBox, HtmlPoint, HtmlSelectionMessage } from './bridge-messages.ts';
import { visibleBoxOf } from './place-rail.ts';

const LEAVE_MS = 350;
const BUSY_MS = 250;
const HOVER_PX = 8;

/** Marks what belongs to the tools around the element. */
export const CONTROL = '[data-html-control]';

interface EditPresence {
  readonly keep: () => void;
  readonly away: () => void;
  /** On the pane. */
  readonly move: (point: HtmlPoint) => void;
  readonly pointerMove: (event: PointerEvent) => void;
}

/** Keeps the tools while the pointer is near them or on its way, and leaves shortly after. */
export function useHtmlEditPresence(
  pane: RefObject<HTMLElement | null>,
  selection: HtmlSelectionMessage | null,
  handle: RefObject<HtmlBox | null>,
  isBusy: () => boolean,
  leave: () => void,
): EditPresence {
  // Zero means that no leaving is under way.
  const timer = useRef(0);
  // The last distance to the handle, with the selection it was measured for; distances of
  // different selections aren't compared.
  const last = useRef<{ readonly id: string; readonly distance: number } | null>(null);

  const keep = useStableEventCallback(() => {
    clearTimeout(timer.current);
    timer.current = 0;
  });
  // Somebody may begin to type while the pointer is leaving.
  const isBusyThen = useStableEventCallback(isBusy);
  const leaveThen = useStableEventCallback(leave);
  const away = useStableEventCallback(() => {
    const leaveUnlessBusy = (): void => {
      // Cleared first, since this timer has run out; otherwise a later `away` would take it for a
      // running one and do nothing.
      timer.current = 0;
      if (isBusyThen()) timer.current = window.setTimeout(leaveUnlessBusy, BUSY_MS);
      else leaveThen();
    };
    // A running timer is kept, so repeated calls don't put off the leaving.
    timer.current ||= window.setTimeout(leaveUnlessBusy, LEAVE_MS);
  });
  const move = useStableEventCallback((point: HtmlPoint) => {
    if (!selection) return;
    if (distanceTo(visibleBoxOf(selection), point) <= HOVER_PX) {
      last.current = null;
      return keep();
    }
    const before = last.current;
    // Without a handle the distance is infinite, which is never less than the one before, so no
    // movement wins more time.
    const distance = handle.current ? distanceTo(handle.current, point) : Number.POSITIVE_INFINITY;
    last.current = { id: selection.id, distance };
    // Coming nearer cancels the timer, and `away` below starts the full 350 ms again. From 60 to
    // 50 px does so; staying at 50 lets the old timer run on.
    if (before?.id === selection.id && distance < before.distance) keep(); // a slow way to the pencil
    away();
  });
  const pointerMove = useStableEventCallback(({ target, clientX, clientY }: PointerEvent) => {
    if (target instanceof HTMLIFrameElement || !pane.current) return; // it tells itself
    if (target instanceof Element && target.closest(CONTROL)) {
      last.current = null;
      return keep();
    }
    const { left, top } = pane.current.getBoundingClientRect();
    move({ x: clientX - left, y: clientY - top });
  });

  useEffect(() => {
    const press = ({ target }: Event): void => {
      if (!pane.current?.contains(target as Node)) away();
    };
    addEventListener('blur', away);
    // Listens in the capture phase, so a handler further in that stops the event can't hide the
    // press.
    addEventListener('pointerdown', press, true);
    return () => {
      removeEventListener('blur', away);
      removeEventListener('pointerdown', press, true);
      // A timer left running would call `leave` after the tools are gone.
      keep();
    };
  }, [pane, away, keep]);
  return useMemo(() => ({ keep, away, move, pointerMove }), [keep, away, move, pointerMove]);
}

/**
 * Zero inside the box, else the straight way to its nearest edge or corner: 3 px beside and 4 px
 * below a corner gives 5.
 */
function distanceTo({ x, y, width, height }: HtmlBox, point: HtmlPoint): number {
  const across = Math.max(x - point.x, 0, point.x - x - width);
  const down = Math.max(y - point.y, 0, point.y - y - height);
  return Math.hypot(across, down);
}
