import { useLayoutEffect, useState, type RefObject } from 'react';
import { measureOnChange } from './measure-on-change.ts';

export interface ScrollableStateOptions {
  /** Another value measures afresh, for example after the container has got new content. */
  readonly revision?: unknown;
  /** Pixels that do not count as overflow. */
  readonly threshold?: number | undefined;
}

interface ScrollEdgeStateOptions extends ScrollableStateOptions {
  /** Pixels over which a fade grows to its full strength. */
  readonly fadeDistance?: number | undefined;
}

export interface ScrollEdgeState {
  readonly atTop: boolean;
  readonly atBottom: boolean;
  readonly scrollable: boolean;
  /** From 0 at the edge to 1. */
  readonly topFade: number;
  readonly bottomFade: number;
}

const DEFAULT_OVERFLOW_THRESHOLD = 1;
const DEFAULT_FADE_DISTANCE = 24;
const SMALLEST_FADE_CHANGE = 0.01;

const UNMEASURED: ScrollEdgeState = {
  atTop: true,
  atBottom: true,
  scrollable: false,
  topFade: 0,
  bottomFade: 0,
};

export function hasVerticalOverflow(element: Element, threshold = DEFAULT_OVERFLOW_THRESHOLD): boolean {
  return element.scrollHeight - element.clientHeight > threshold;
}

export function useScrollableState(
  elementRef: RefObject<HTMLElement | null>,
  { revision, threshold }: ScrollableStateOptions = {},
): boolean {
  const [scrollable, setScrollable] = useState(false);
  useLayoutEffect(() => {
    const element = elementRef.current;
    if (!element) return;
    return measureOnChange(element, () => setScrollable(hasVerticalOverflow(element, threshold)));
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another revision measures afresh
  }, [elementRef, revision, threshold]);
  return scrollable;
}

/** How far a container is from its ends, for the fades that its content runs under. */
export function useScrollEdgeState(
  elementRef: RefObject<HTMLElement | null>,
  {
    revision,
    threshold = DEFAULT_OVERFLOW_THRESHOLD,
    fadeDistance = DEFAULT_FADE_DISTANCE,
  }: ScrollEdgeStateOptions = {},
): ScrollEdgeState {
  const [state, setState] = useState(UNMEASURED);
  useLayoutEffect(() => {
    const element = elementRef.current;
    if (!element) return;
    const measure = () => {
      const next = computeScrollEdgeState(element, threshold, fadeDistance);
      setState((last) => (looksAlike(last, next) ? last : next));
    };
    return measureOnChange(element, measure, true);
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another revision measures afresh
  }, [elementRef, revision, threshold, fadeDistance]);
  return state;
}

export function computeScrollEdgeState(
  { scrollHeight, clientHeight, scrollTop }: Pick<Element, 'scrollHeight' | 'clientHeight' | 'scrollTop'>,
  threshold: number,
  fadeDistance: number,
): ScrollEdgeState {
  const maximum = Math.max(0, scrollHeight - clientHeight);
  if (maximum <= threshold) return UNMEASURED;
  const offset = Math.min(Math.max(0, scrollTop), maximum); // rubber bands go further
  return {
    scrollable: true,
    atTop: offset <= threshold,
    atBottom: maximum - offset <= threshold,
    topFade: Math.min(1, offset / fadeDistance),
    bottomFade: Math.min(1, (maximum - offset) / fadeDistance),
  };
}

function looksAlike(one: ScrollEdgeState, other: ScrollEdgeState): boolean {
  return (
    one.scrollable === other.scrollable &&
    one.atTop === other.atTop &&
    one.atBottom === other.atBottom &&
    Math.abs(one.topFade - other.topFade) < SMALLEST_FADE_CHANGE &&
    Math.abs(one.bottomFade - other.bottomFade) < SMALLEST_FADE_CHANGE
  );
}
