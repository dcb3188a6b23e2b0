/*
 * Measures an anchor, its boundary and the overlay, and turns them into a position kept in state.
 * The overlay's element is state too, so its mounting renders again and lets the effects measure
 * it. One effect measures after each render, the other on resizing and scrolling while open; both
 * go through `measure`, which sees the latest props.
 */
import { useEffectEvent, useLayoutEffect, useRef, useState, type RefObject } from 'react';
import {
  computeAnchoredOverlayPosition,
  type AnchoredOverlayPosition,
  type AnchoredOverlayPreferences,
} from './anchored-overlay-position.ts';

interface AnchoredOverlayOptions extends AnchoredOverlayPreferences {
  readonly open: boolean;
  readonly anchorRef: RefObject<Element | null>;
  /** Names an ancestor of the anchor inside which the overlay stays; else the window is the boundary. */
  readonly boundarySelector?: string | undefined;
}

interface AnchoredOverlay {
  readonly overlayRef: RefObject<HTMLElement | null>;
  /** For the `ref` of the overlay. */
  readonly setOverlayRef: (overlay: HTMLElement | null) => void;
  /** Null while closed or not yet measured. */
  readonly overlayPosition: AnchoredOverlayPosition | null;
}

/**
 * Start and end are swapped for an anchor in right-to-left text; `center` stays.
 */
const MIRRORED_ALIGNMENT = { start: 'end', center: 'center', end: 'start' } as const;

/** Keeps an overlay beside its anchor, whatever moves or grows. */
export function useAnchoredOverlayPosition({
  open,
  anchorRef,
  boundarySelector,
  alignment = 'start',
  ...preferences
}: AnchoredOverlayOptions): AnchoredOverlay {
  const [overlay, setOverlay] = useState<HTMLElement | null>(null);
  const [position, setPosition] = useState<AnchoredOverlayPosition | null>(null);
  const overlayRef = useRef<HTMLElement | null>(null);
  // Made once, since React would call a new ref function with null and then the element on each
  // render, and each call sets state.
  const [setOverlayRef] = useState(() => (element: HTMLElement | null) => {
    overlayRef.current = element;
    setOverlay(element);
  });
  const measure = useEffectEvent(() => {
    const anchor = anchorRef.current;
    if (!open || !anchor || !overlay) return;
    const { clientWidth, clientHeight } = document.documentElement;
    const isRightToLeft = getComputedStyle(anchor).direction === 'rtl';
    const next = computeAnchoredOverlayPosition({
      ...preferences,
      alignment: isRightToLeft ? MIRRORED_ALIGNMENT[alignment] : alignment,
      anchor: anchor.getBoundingClientRect(),
      boundary: findBoundary(anchor, boundarySelector)?.getBoundingClientRect() ?? new DOMRect(),
      viewportWidth: innerWidth || clientWidth,
      viewportHeight: innerHeight || clientHeight,
      overlayHeight: naturalHeight(overlay),
    });
    // Keeping the old object lets React skip the render. A new one each time would loop, as every
    // render measures again.
    setPosition((last) => (last && isSamePosition(last, next) ? last : next));
  });

  useLayoutEffect(() => measure()); // its content or its preferences may have changed
  useLayoutEffect(() => {
    const anchor = anchorRef.current;
    if (!open || !anchor || !overlay) return;
    const remeasure = () => measure();
    const observer = new ResizeObserver(remeasure);
    for (const element of [anchor, overlay, findBoundary(anchor, boundarySelector)]) {
      if (element) observer.observe(element);
    }
    addEventListener('resize', remeasure);
    // Scroll events of inner elements do not bubble, so only capturing hears them here.
    document.addEventListener('scroll', remeasure, { capture: true, passive: true });
    return () => {
      observer.disconnect();
      removeEventListener('resize', remeasure);
      document.removeEventListener('scroll', remeasure, { capture: true });
    };
  }, [open, anchorRef, overlay, boundarySelector]);

  // The state outlives closing, so the old position is held back here.
  return { overlayRef, setOverlayRef, overlayPosition: open ? position : null };
}

function findBoundary(anchor: Element, selector: string | undefined): Element | null {
  return selector === undefined ? null : anchor.closest(selector);
}

/** The height without the limit that the last measurement has set. */
function naturalHeight(overlay: HTMLElement): number {
  // Borders are not part of `scrollHeight`: with 500 of content, `offsetHeight` 200 and
  // `clientHeight` 198, the result is 502.
  return overlay.scrollHeight + overlay.offsetHeight - overlay.clientHeight;
}

/**
 * Compares values with ===, so a nested object built anew would count as a change.
 */
function isSamePosition(one: AnchoredOverlayPosition, other: AnchoredOverlayPosition): boolean {
  return (Object.keys(one) as (keyof AnchoredOverlayPosition)[]).every((key) => one[key] === other[key]);
}
