/*
 * Drags the bar between two panes and turns the pointer's position into the first pane's share of
 * the room. `start` puts a gesture into a ref, and `move` updates its preview, which is written to
 * the container's style at most once per frame. `end` keeps the preview and reports it, while a
 * cancel, a lost capture or an interruption draws the old ratio again. Both outcomes go through
 * `finish`, which also gives back the lease and the pointer.
 */
import { useRef, type PointerEvent } from 'react';
import type { WorkbenchSplitRatioBounds } from '../../core/split-tree/split-tree-constraints.ts';
import type { WorkbenchSplitDirection } from '../../core/split-tree/split-tree-model.ts';
import { useInteractionFinish } from '../hooks/use-interaction-finish.ts';
import {
  acquireNativeSurfaceResizeLease,
  createNativeSurfaceLeaseId,
  type NativeSurfaceLease,
} from '../overlays/native-surfaces.ts';

interface ResizeGesture {
  readonly splitter: HTMLElement;
  readonly container: HTMLElement;
  /**
   * Asked for once, at the start, and kept for the whole drag.
   */
  readonly bounds: WorkbenchSplitRatioBounds;
  readonly pointerId: number;
  /**
   * The ratio when the drag began, to which a cancel returns.
   */
  readonly committed: number;
  readonly nativeLease: NativeSurfaceLease;
  preview: number;
  /**
   * Zero when no drawing is waiting.
   */
  frame: number;
}

interface SplitResizeOptions {
  readonly direction: WorkbenchSplitDirection;
  readonly ratio: number;
  readonly boundsIn: (container: HTMLElement) => WorkbenchSplitRatioBounds;
  /**
   * Not called when the drag ends at the ratio where it began.
   */
  readonly onCommit: (ratio: number) => void;
  /** Runs what changes the sizes of the panes. */
  readonly commitLayout: (container: HTMLElement, change: () => void) => void;
}

interface SplitResize {
  readonly start: (event: PointerEvent<HTMLElement>) => void;
  readonly move: (event: PointerEvent<HTMLElement>) => void;
  readonly end: (event: PointerEvent<HTMLElement>) => void;
  readonly cancel: () => void;
  readonly lostCapture: () => void;
}

/** Resizes the panes in the page during the drag. The stored layout changes once, at the end. */
export function useSplitResize({
  direction,
  ratio,
  boundsIn,
  onCommit,
  commitLayout,
}: SplitResizeOptions): SplitResize {
  const gesture = useRef<ResizeGesture | null>(null);

  // A ratio of 0.25 gives the panes `0.25fr` and `0.75fr`, and the splitter a value of 25.
  function show({ container, splitter }: ResizeGesture, shown: number): void {
    commitLayout(container, () => {
      container.style.setProperty('--mv-split-first', `${shown}fr`);
      container.style.setProperty('--mv-split-second', `${1 - shown}fr`);
    });
    splitter.setAttribute('aria-valuenow', String(Math.round(shown * 100)));
  }

  function finish(isCommit: boolean): boolean {
    const { current } = gesture;
    if (!current) return false;
    // Must come before the release of the capture below: the lost capture that follows would
    // otherwise cancel a gesture that has just been committed.
    gesture.current = null;
    const { splitter, pointerId, committed, nativeLease, preview, frame } = current;
    // The waiting frame is dropped, so the final ratio has to be drawn here.
    cancelAnimationFrame(frame);
    show(current, isCommit ? preview : committed);
    delete splitter.dataset['resizing'];
    nativeLease.release();
    if (splitter.hasPointerCapture(pointerId)) splitter.releasePointerCapture(pointerId);
    if (isCommit && preview !== committed) onCommit(preview);
    return true;
  }
  useInteractionFinish({ finish: () => finish(false) });

  function follow(event: PointerEvent<HTMLElement>): void {
    const { current } = gesture;
    if (!current || event.pointerId !== current.pointerId) return;
    current.preview = clampRatio(ratioAt(event, current, direction), current.bounds);
    // Several moves within one frame lead to one drawing, which reads the preview late and so
    // shows the last of them.
    current.frame ||= requestAnimationFrame(() => {
      current.frame = 0;
      if (gesture.current === current) show(current, current.preview);
    });
  }

  return {
    start(event) {
      const splitter = event.currentTarget;
      const container = splitter.parentElement;
      if (event.button !== 0 || !container) return;
      event.preventDefault();
      // Ends a gesture that still runs before the ref is overwritten, or its lease would stay
      // held.
      finish(false);
      const kind = 'split-resize';
      gesture.current = {
        splitter,
        container,
        bounds: boundsIn(container),
        pointerId: event.pointerId,
        committed: ratio,
        nativeLease: acquireNativeSurfaceResizeLease(kind, createNativeSurfaceLeaseId(kind)),
        preview: ratio,
        frame: 0,
      };
      splitter.dataset['resizing'] = 'true';
      splitter.setPointerCapture(event.pointerId);
      // The press itself already counts as a move, and brings the middle of the bar to the
      // pointer.
      follow(event);
    },
    move: follow,
    end(event) {
      // Takes in the release point, which `finish` then draws without waiting for a frame.
      follow(event);
      finish(true);
    },
    cancel: () => void finish(false),
    lostCapture: () => void finish(false),
  };
}

export function clampRatio(ratio: number, { minimum, maximum }: WorkbenchSplitRatioBounds): number {
  return Math.min(maximum, Math.max(minimum, ratio));
}

/**
 * The bar takes up room itself, so the ratio is a share of what is left beside it. In an area 1010
 * wide with a bar of 10, a pointer 255 from the start gives (255 - 5) / 1000 = 0.25. The divisor
 * is at least 1, so an area no larger than its bar does not divide by zero. The result may lie
 * outside 0 to 1 until it is clamped.
 */
function ratioAt(
  { clientX, clientY }: PointerEvent,
  { container, splitter }: ResizeGesture,
  direction: WorkbenchSplitDirection,
): number {
  const area = container.getBoundingClientRect();
  const bar = splitter.getBoundingClientRect();
  if (direction === 'vertical') {
    return (clientY - area.top - bar.height / 2) / Math.max(1, area.height - bar.height);
  }
  // The first pane is on the right in a right-to-left container, so the distance is taken from
  // that side.
  const isRightToLeft = getComputedStyle(container).direction === 'rtl';
  const fromStart = isRightToLeft ? area.right - clientX : clientX - area.left;
  return (fromStart - bar.width / 2) / Math.max(1, area.width - bar.width);
}
