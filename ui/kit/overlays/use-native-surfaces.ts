import { useLayoutEffect, useRef, useState } from 'react';
import {
  acquireNativeSurfaceInteraction,
  acquireNativeSurfaceTransition,
  createNativeSurfaceRoutingRegion,
  subscribeNativeSurfaceHover,
  subscribeNativeSurfaceRemeasure,
  type NativeSurfaceLease,
} from './native-surfaces.ts';

/** Call it with true when a drag begins and false when it ends. It also ends when the window loses the focus. */
export function useNativeSurfaceInteractionLease(kind: string): (active: boolean) => void {
  const lease = useRef<NativeSurfaceLease | null>(null);
  const [setActive] = useState(() => (active: boolean) => {
    if (active) {
      lease.current ??= acquireNativeSurfaceInteraction(kind);
    } else {
      lease.current?.release();
      lease.current = null;
    }
  });
  useLayoutEffect(() => {
    const end = () => setActive(false);
    const endWhenHidden = () => document.hidden && end();
    addEventListener('blur', end, { capture: true });
    addEventListener('pagehide', end, { capture: true });
    document.addEventListener('visibilitychange', endWhenHidden, { capture: true });
    return () => {
      removeEventListener('blur', end, { capture: true });
      removeEventListener('pagehide', end, { capture: true });
      document.removeEventListener('visibilitychange', endWhenHidden, { capture: true });
      end();
    };
  }, [setActive]);
  return setActive;
}

/** Lets a pane's resize handle be grabbed, and light up, where a native view covers it. */
export function useNativeSurfacePaneEdge(element: HTMLElement | null): void {
  useLayoutEffect(() => {
    if (!element) return;
    const region = createNativeSurfaceRoutingRegion();
    const unsubscribe = subscribeNativeSurfaceHover((regionId) =>
      element.toggleAttribute('data-native-hover', regionId === region.id),
    );
    let frame = 0;
    const measure = () => {
      cancelAnimationFrame(frame);
      frame = 0;
      region.update(measureEdge(element));
    };
    const schedule = () => {
      frame ||= requestAnimationFrame(measure);
    };
    const endRemeasure = subscribeNativeSurfaceRemeasure(measure);
    measure();

    // An edge moves only when it, what lies beside it or what holds it changes its size.
    const observer = new ResizeObserver(schedule);
    for (const sibling of element.parentElement?.children ?? []) observer.observe(sibling);
    for (let ancestor = element.parentElement; ancestor; ancestor = ancestor.parentElement) {
      observer.observe(ancestor);
    }
    addEventListener('resize', schedule);
    document.addEventListener('scroll', schedule, { capture: true, passive: true });
    return () => {
      cancelAnimationFrame(frame);
      observer.disconnect();
      removeEventListener('resize', schedule);
      document.removeEventListener('scroll', schedule, { capture: true });
      endRemeasure();
      unsubscribe();
      element.removeAttribute('data-native-hover');
      region.release();
    };
  }, [element]);
}

/** On each side of a mere line, which nobody could hit. */
const GRABBED_BESIDE_LINE = 4;

/** The part of the edge that lies in the window, in whole pixels. */
function measureEdge(element: HTMLElement) {
  const line = element.getBoundingClientRect();
  const beside = Math.min(line.width, line.height) <= 1 ? GRABBED_BESIDE_LINE : 0;
  const [besideX, besideY] = line.width < line.height ? [beside, 0] : [0, beside];
  const bounds = {
    left: line.left - besideX,
    right: line.right + besideX,
    top: line.top - besideY,
    bottom: line.bottom + besideY,
  };
  const x = Math.max(0, Math.floor(bounds.left));
  const y = Math.max(0, Math.floor(bounds.top));
  const width = Math.min(innerWidth, Math.ceil(bounds.right)) - x;
  const height = Math.min(innerHeight, Math.ceil(bounds.bottom)) - y;
  if (width <= 0 || height <= 0) return null;
  const { cursor } = getComputedStyle(element);
  return { x, y, width, height, cursor: cursor === 'row-resize' ? cursor : 'col-resize' } as const;
}

interface TransitionLeaseOptions {
  readonly kind: string;
  readonly element: HTMLElement | null;
  /** A change of this value starts the transition. */
  readonly value: unknown;
  /** The CSS properties whose transitions count. */
  readonly properties: ReadonlySet<string>;
  /** A change while this is false is ignored, also later. */
  readonly enabled?: boolean | undefined;
}

/** Hides native views during a transition, until its last frame has been painted. */
export function useNativeSurfaceTransitionLease({
  kind,
  element,
  value,
  properties,
  enabled = true,
}: TransitionLeaseOptions): void {
  const lastValue = useRef(value);
  useLayoutEffect(() => {
    if (!element || Object.is(lastValue.current, value)) return;
    lastValue.current = value;
    if (!enabled) return;
    const lease = acquireNativeSurfaceTransition(kind);
    let frame = 0;
    const releaseAfterPaint = () => {
      frame = requestAnimationFrame(() => {
        frame = requestAnimationFrame(() => lease.release());
      });
    };
    const running = element
      .getAnimations()
      .filter(
        (animation) => animation instanceof CSSTransition && properties.has(animation.transitionProperty),
      )
      .map((transition) => transition.finished);
    void Promise.allSettled(running).then(releaseAfterPaint);
    return () => {
      cancelAnimationFrame(frame);
      lease.release();
    };
  }, [kind, element, value, properties, enabled]);
}
