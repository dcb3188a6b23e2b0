/*
 * Measures an anchor and its overlay, and gives back where the overlay belongs. Attaching the
 * overlay through `setOverlayRef` sets state, which runs the layout effect; this measures at once
 * and again on each resize or scroll. A position is stored only when it differs from the last one,
 * and the cleanup resets it to null.
 */
import { useLayoutEffect, useRef, useState, type RefObject } from 'react';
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
  readonly setOverlayRef: (overlay: HTMLElement | null) => void;
  /** `null` while closed or not yet measured. */
  readonly overlayPosition: AnchoredOverlayPosition | null;
}

/**
 * In right-to-left text `start` is the right edge, so the sides swap before the position is
 * computed.
 */
const MIRRORED_ALIGNMENT = { start: 'end', center: 'center', end: 'start' } as const;

/** Keeps an overlay beside its anchor, whatever moves or grows. */
export function useAnchoredOverlayPosition({
  open,
  anchorRef,
  boundarySelector,
  preferredWidth,
  preferredMaxHeight,
  gap,
  margin,
  alignment = 'start',
  placementPreference,
}: AnchoredOverlayOptions): AnchoredOverlay {
  const [overlay, setOverlay] = useState<HTMLElement | null>(null);
  const [overlayPosition, setOverlayPosition] = useState<AnchoredOverlayPosition | null>(null);
  // The ref lets event handlers read the element at any time; the state beside it is what makes
  // the effect run again when the element changes.
  const overlayRef = useRef<HTMLElement | null>(null);
  // Kept in state so that its identity never changes. React would call a new callback ref with
  // null and then the element after every render, and each call sets state.
  const [setOverlayRef] = useState(() => (element: HTMLElement | null) => {
    overlayRef.current = element;
    setOverlay(element);
  });

  useLayoutEffect(() => {
    const anchor = anchorRef.current;
    if (!open || !anchor || !overlay) return;
    const boundary = boundarySelector === undefined ? null : anchor.closest(boundarySelector);
    const rightToLeft = getComputedStyle(anchor).direction === 'rtl';
    const measure = () => {
      const { clientWidth, clientHeight } = document.documentElement;
      const next = computeAnchoredOverlayPosition({
        anchor: anchor.getBoundingClientRect(),
        boundary: boundary?.getBoundingClientRect() ?? new DOMRect(),
        viewportWidth: innerWidth || clientWidth,
        viewportHeight: innerHeight || clientHeight,
        overlayHeight: naturalHeight(overlay),
        preferredWidth,
        preferredMaxHeight,
        gap,
        margin,
        alignment: rightToLeft ? MIRRORED_ALIGNMENT[alignment] : alignment,
        placementPreference,
      });
      // Returning the old object lets React skip the render, so scrolling that moves nothing costs
      // no update.
      setOverlayPosition((last) => (last && isSamePosition(last, next) ? last : next));
    };

    // Measuring inside the layout effect places the overlay before the browser paints; the next
    // frame catches layout that settles later.
    measure();
    const frame = requestAnimationFrame(measure);
    const observer = new ResizeObserver(measure);
    for (const element of [anchor, overlay, boundary]) if (element) observer.observe(element);
    addEventListener('resize', measure);
    // Scroll events of inner containers don't bubble, so only capturing hears them here.
    document.addEventListener('scroll', measure, { capture: true, passive: true });
    return () => {
      cancelAnimationFrame(frame);
      observer.disconnect();
      removeEventListener('resize', measure);
      document.removeEventListener('scroll', measure, { capture: true });
      setOverlayPosition(null);
    };
  }, [
    open,
    anchorRef,
    overlay,
    boundarySelector,
    preferredWidth,
    preferredMaxHeight,
    gap,
    margin,
    alignment,
    placementPreference,
  ]);

  return { overlayRef, setOverlayRef, overlayPosition };
}

/** As high as its content wants to be. The height it was last given must not decide about the next one. */
function naturalHeight(overlay: HTMLElement): number {
  // `scrollHeight` leaves out the borders, which the difference adds back. With 600 of content
  // capped at 480 and borders of 1, this gives 600 + 480 - 478 = 602.
  return overlay.scrollHeight + overlay.offsetHeight - overlay.clientHeight;
}

function isSamePosition(one: AnchoredOverlayPosition, other: AnchoredOverlayPosition): boolean {
  return (Object.keys(one) as (keyof AnchoredOverlayPosition)[]).every((key) => one[key] === other[key]);
}
