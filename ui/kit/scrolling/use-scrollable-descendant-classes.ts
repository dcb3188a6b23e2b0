/*
 * Keeps a class on those containers below a root whose content is taller than they are. Changes of
 * content set off a scan that looks for containers anew, and a resize observer measures a
 * container again when its own size changes. Both work on the set of watched containers, from
 * which the cleanup removes the class again.
 */
import { useLayoutEffect, type RefObject } from 'react';
import { hasVerticalOverflow, type ScrollableStateOptions } from './use-scroll-edge-state.ts';

export interface ScrollableDescendantClassOptions extends ScrollableStateOptions {
  readonly className?: string | undefined;
  /** The containers to watch. */
  readonly selector: string;
}

const DEFAULT_SCROLLABLE_CLASS = 'is-scrollable';

/** Marks those containers inside an element that scroll. */
export function useScrollableDescendantClasses(
  rootRef: RefObject<HTMLElement | null>,
  { className = DEFAULT_SCROLLABLE_CLASS, revision, selector, threshold }: ScrollableDescendantClassOptions,
): void {
  useLayoutEffect(() => {
    const root = rootRef.current;
    if (!root) return;
    const watched = new Set<Element>();
    const update = (container: Element) =>
      container.classList.toggle(className, hasVerticalOverflow(container, threshold));
    const resizes = new ResizeObserver((entries) => entries.forEach(({ target }) => update(target)));
    const unwatch = (container: Element) => {
      watched.delete(container);
      resizes.unobserve(container);
      container.classList.remove(className);
    };

    const rescan = () => {
      // Containers that have left the root are let go first, or the set and the observer would
      // hold on to them.
      for (const container of watched) if (!root.contains(container)) unwatch(container);
      for (const container of root.querySelectorAll(selector)) {
        if (!watched.has(container)) resizes.observe(container);
        watched.add(container);
        // Measured in every scan, even if watched already: content can grow without a change in
        // the container's own size, which the resize observer would not report.
        update(container);
      }
    };
    let frame = 0;
    const rescanNowAndInNextFrame = () => {
      rescan();
      frame ||= requestAnimationFrame(() => {
        frame = 0;
        rescan(); // styles and sizes may have followed the new content
      });
    };
    rescanNowAndInNextFrame();
    const mutations = new MutationObserver(rescanNowAndInNextFrame);
    // Attributes are not observed, so the classes that `update` sets do not set off another scan.
    mutations.observe(root, { childList: true, characterData: true, subtree: true });

    return () => {
      cancelAnimationFrame(frame);
      mutations.disconnect();
      resizes.disconnect();
      watched.forEach(unwatch);
    };
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another revision measures afresh
  }, [rootRef, revision, className, selector, threshold]);
}
