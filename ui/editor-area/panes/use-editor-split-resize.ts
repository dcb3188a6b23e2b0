/*
 * Changes the share of two neighbouring panes while their splitter is dragged. `start` records a
 * gesture, `follow` turns pointer positions into a preview drawn at most once per frame, and
 * `finish` either commits the preview or shows the old ratio again. All ways out go through
 * `finish`, which also gives back the lease on the native surfaces and the pointer capture. The
 * gesture lives in a ref, so moving the pointer does not render anything.
 */
import { useRef, type PointerEvent } from 'react';
import { commitEditorLayout } from '../../viewers/layout/editor-layout.ts';
import {
  acquireNativeSurfaceResizeLease,
  createNativeSurfaceLeaseId,
  type NativeSurfaceLease,
} from '../../kit/overlays/native-surfaces.ts';
import { useInteractionFinish } from '../../kit/hooks/use-interaction-finish.ts';
import { clampEditorSplitRatio, type EditorSplitDirection } from './editor-pane-layout.ts';

interface ResizeGesture {
  readonly splitter: HTMLElement;
  readonly container: HTMLElement;
  readonly pointerId: number;
  /**
   * The ratio at the start, already clamped: a cancelled drag returns to it, and a commit is
   * compared with it.
   */
  readonly committed: number;
  readonly nativeLease: NativeSurfaceLease;
  preview: number;
  /**
   * The id of the requested animation frame, or 0 when none is waiting.
   */
  frame: number;
}

interface SplitResize {
  readonly start: (event: PointerEvent<HTMLElement>) => void;
  readonly move: (event: PointerEvent<HTMLElement>) => void;
  readonly end: (event: PointerEvent<HTMLElement>) => void;
  readonly cancel: () => void;
  readonly lostCapture: () => void;
}

/** Resizes the panes in the page during the drag. The stored layout changes once, at the end. */
export function useEditorSplitResize({
  direction,
  ratio,
  splitId,
  onCommit,
}: {
  readonly direction: EditorSplitDirection;
  readonly ratio: number;
  readonly splitId: string;
  readonly onCommit: (splitId: string, ratio: number) => void;
}): SplitResize {
  const gesture = useRef<ResizeGesture | null>(null);

  function finish(isCommit: boolean): boolean {
    const { current } = gesture;
    if (!current) return false;
    // Cleared before the capture is released: that leads to `lostCapture`, whose `finish(false)`
    // must find no gesture left.
    gesture.current = null;
    const { splitter, container, pointerId, committed, nativeLease, preview, frame } = current;
    // A frame still waiting is not needed, since the final ratio is drawn in the next step.
    cancelAnimationFrame(frame);
    showRatio(container, splitter, isCommit ? preview : committed);
    delete splitter.dataset['resizing'];
    nativeLease.release();
    if (splitter.hasPointerCapture(pointerId)) splitter.releasePointerCapture(pointerId);
    // A press that leaves the ratio as it was does not touch the stored layout.
    if (isCommit && preview !== committed) onCommit(splitId, preview);
    return true;
  }
  useInteractionFinish({ finish: () => finish(false) });

  function follow(event: PointerEvent<HTMLElement>): void {
    const { current } = gesture;
    if (!current || event.pointerId !== current.pointerId) return;
    current.preview = ratioAt(event, current, direction);
    // `||=` requests a frame only when none is waiting. The callback reads `preview` when it runs,
    // so it draws the latest of several moves.
    current.frame ||= requestAnimationFrame(() => {
      current.frame = 0;
      if (gesture.current === current) showRatio(current.container, current.splitter, current.preview);
    });
  }

  return {
    start(event) {
      const splitter = event.currentTarget;
      const container = splitter.parentElement;
      if (event.button !== 0 || !container) return;
      event.preventDefault();
      // Ends a gesture that is still open, so that its lease is released before another one is
      // acquired.
      finish(false);
      const committed = clampEditorSplitRatio(ratio);
      const kind = 'editor-split-resize';
      gesture.current = {
        splitter,
        container,
        pointerId: event.pointerId,
        committed,
        nativeLease: acquireNativeSurfaceResizeLease(kind, createNativeSurfaceLeaseId(kind)),
        preview: committed,
        frame: 0,
      };
      splitter.dataset['resizing'] = 'true';
      splitter.setPointerCapture(event.pointerId);
      // The bar centres itself on the pointer at once, so a press beside its middle already
      // changes the preview.
      follow(event);
    },
    move: follow,
    end(event) {
      // Takes in the final position, which no frame has to draw any more.
      follow(event);
      finish(true);
    },
    cancel: () => void finish(false),
    lostCapture: () => void finish(false),
  };
}

function ratioAt(
  { clientX, clientY }: PointerEvent,
  { container, splitter }: ResizeGesture,
  direction: EditorSplitDirection,
): number {
  // The bar takes room from both panes, so its size is left out of the whole, and half of it is
  // subtracted to measure from its middle. With an area 1010 wide and a bar of 10, a pointer 405
  // from the start gives (405 - 5) / 1000 = 0.4 before clamping. `Math.max(1, …)` avoids a
  // division by zero in a collapsed area.
  const area = container.getBoundingClientRect();
  const bar = splitter.getBoundingClientRect();
  if (direction === 'vertical') {
    return clampEditorSplitRatio(
      (clientY - area.top - bar.height / 2) / Math.max(1, area.height - bar.height),
    );
  }
  // In right-to-left text the first pane is on the right, so the distance is measured from there.
  const isRightToLeft = getComputedStyle(container).direction === 'rtl';
  const fromStart = isRightToLeft ? area.right - clientX : clientX - area.left;
  return clampEditorSplitRatio((fromStart - bar.width / 2) / Math.max(1, area.width - bar.width));
}

/** `commitEditorLayout` keeps the scroll positions of the editors inside. */
function showRatio(container: HTMLElement, splitter: HTMLElement, ratio: number): void {
  commitEditorLayout(container, () => {
    container.style.setProperty('--desktop-editor-first-track', `${ratio}fr`);
    container.style.setProperty('--desktop-editor-second-track', `${1 - ratio}fr`);
  });
  // Assistive technology gets whole percents: 0.4 becomes 40.
  splitter.setAttribute('aria-valuenow', String(Math.round(ratio * 100)));
}
