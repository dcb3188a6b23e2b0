import { useLayoutEffect, useState, type RefObject } from 'react';

export interface ScrollableStateOptions {
  /** A change measures again, for example after the container has got new content. */
  readonly revision?: unknown;
  /** Content that is larger by up to this many pixels does not scroll. */
  readonly threshold?: number | undefined;
}

export interface ScrollEdgeStateOptions extends ScrollableStateOptions {
  /** After this many pixels a fade has its full strength. */
  readonly fadeDistance?: number | undefined;
}

export interface ScrollEdgeState {
  readonly atTop: boolean;
  readonly atBottom: boolean;
  readonly scrollable: boolean;
  /** From 0, at the edge, to 1. */
  readonly topFade: number;
  readonly bottomFade: number;
}

/** Rounding can make content up to one pixel larger than its container. */
const DEFAULT_OVERFLOW_THRESHOLD = 1;
const DEFAULT_FADE_DISTANCE = 24;
const SMALLEST_FADE_CHANGE = 0.01;
const NOTHING_TO_SCROLL: ScrollEdgeState = {
  atTop: true,
  atBottom: true,
  scrollable: false,
  topFade: 0,
  bottomFade: 0,
};

export function hasVerticalOverflow(
  { scrollHeight, clientHeight }: Pick<Element, 'scrollHeight' | 'clientHeight'>,
  threshold = DEFAULT_OVERFLOW_THRESHOLD,
): boolean {
  return scrollHeight - clientHeight > threshold;
}

/** How far a container is scrolled from its ends, for fades at its edges. */
export function useScrollEdgeState(
  elementRef: RefObject<HTMLElement | null>,
  { revision, threshold, fadeDistance }: ScrollEdgeStateOptions = {},
): ScrollEdgeState {
  const [state, setState] = useState(NOTHING_TO_SCROLL);
  useLayoutEffect(() => {
    const element = elementRef.current;
    if (!element) return;
    const measure = () => {
      const next = computeScrollEdgeState(element, threshold, fadeDistance);
      setState((last) => (looksAlike(last, next) ? last : next));
    };
    return measureOnChange(element, measure);
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another revision measures afresh
  }, [elementRef, revision, threshold, fadeDistance]);
  return state;
}

export function computeScrollEdgeState(
  element: Pick<Element, 'scrollHeight' | 'clientHeight' | 'scrollTop'>,
  threshold = DEFAULT_OVERFLOW_THRESHOLD,
  fadeDistance = DEFAULT_FADE_DISTANCE,
): ScrollEdgeState {
  if (!hasVerticalOverflow(element, threshold)) return NOTHING_TO_SCROLL;
  const maximum = element.scrollHeight - element.clientHeight;
  const offset = Math.min(Math.max(0, element.scrollTop), maximum); // macOS scrolls beyond the ends for a moment
  return {
    scrollable: true,
    atTop: offset <= threshold,
    atBottom: maximum - offset <= threshold,
    topFade: Math.min(1, offset / fadeDistance),
    bottomFade: Math.min(1, (maximum - offset) / fadeDistance),
  };
}

/** Small changes of a fade are not worth another rendering. */
function looksAlike(one: ScrollEdgeState, other: ScrollEdgeState): boolean {
  return (
    one.scrollable === other.scrollable &&
    one.atTop === other.atTop &&
    one.atBottom === other.atBottom &&
    Math.abs(one.topFade - other.topFade) < SMALLEST_FADE_CHANGE &&
    Math.abs(one.bottomFade - other.bottomFade) < SMALLEST_FADE_CHANGE
  );
}

/** Runs `measure` in the next frame after anything that can change how far an element scrolls. */
function measureOnChange(element: HTMLElement, measure: () => void): () => void {
  let frame = 0;
  const schedule = () => {
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      measure();
    });
  };
  schedule();
  const resizes = new ResizeObserver(schedule);
  resizes.observe(element);
  if (element.firstElementChild) resizes.observe(element.firstElementChild);
  const mutations = new MutationObserver(schedule);
  mutations.observe(element, { childList: true, characterData: true, subtree: true });
  addEventListener('resize', schedule);
  element.addEventListener('scroll', schedule, { passive: true });

  return () => {
    cancelAnimationFrame(frame);
    resizes.disconnect();
    mutations.disconnect();
    removeEventListener('resize', schedule);
    element.removeEventListener('scroll', schedule);
  };
}
