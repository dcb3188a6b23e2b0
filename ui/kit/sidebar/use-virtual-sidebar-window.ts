/*
 * Works out which rows of a scrolling list to mount, and keeps the active row in view. Scrolling
 * and resizing copy the element's height and offset into state, and each render turns that state
 * into a range of rows. When the active row has to be brought into view, the effect writes the
 * offset to the element and reads it back the same way, so both agree. The caller must put
 * `scrollRef` on the scrolling element and call `onScroll` from its scroll event.
 */
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState, type RefObject } from 'react';
import {
  computeRowOffsets,
  findRowsOfOneSize,
  findRowsOfOwnSizes,
  type VirtualRows,
} from './virtual-window.ts';

export interface VirtualSidebarWindowOptions {
  /** Scrolled into view when it becomes the active one, and kept there when the rows change. */
  readonly activeIndex?: number | null | undefined;
  /** Tells whether it is still the same row, where rows come and go before it. */
  readonly activeKey?: string | null | undefined;
  /** While somebody aims at a row, nothing scrolls by itself. */
  readonly isHeld?: boolean | undefined;
  /** Used until the list has been laid out. */
  readonly fallbackViewportHeight?: number | undefined;
  /**
   * Wins even over what is in view: with 150 rows in view and a limit of 120, the last 30 stay
   * unmounted.
   */
  readonly maxMountedRows?: number | undefined;
  readonly overscan?: number | undefined;
  readonly rowCount: number;
  /** Pixels, above zero. */
  readonly rowSize: number;
  /**
   * Keep the same array between renders: a new one recomputes every offset and runs the effect for
   * the active row again.
   */
  readonly rowSizes?: readonly number[] | undefined;
  readonly scrollRef: RefObject<HTMLElement | null>;
}

export interface VirtualSidebarWindow extends VirtualRows {
  readonly onScroll: () => void;
}

export const SIDEBAR_VIRTUALIZATION_THRESHOLD = 200;
export const SIDEBAR_VIRTUALIZATION_MAX_MOUNTED_ROWS = 120;

/** Whether a list is long enough to be worth a `VirtualSidebarList`. */
export function shouldVirtualizeSidebarList(itemCount: number): boolean {
  return itemCount > SIDEBAR_VIRTUALIZATION_THRESHOLD;
}

export function useVirtualSidebarWindow({
  activeIndex = null,
  activeKey,
  isHeld = false,
  fallbackViewportHeight = 640,
  maxMountedRows = SIDEBAR_VIRTUALIZATION_MAX_MOUNTED_ROWS,
  overscan = 10,
  rowCount,
  rowSize,
  rowSizes,
  scrollRef,
}: VirtualSidebarWindowOptions): VirtualSidebarWindow {
  const [viewport, setViewport] = useState({ height: fallbackViewportHeight, scrollTop: 0 });
  const offsets = useMemo(
    () => (rowSizes ? computeRowOffsets(rowCount, rowSize, rowSizes) : null),
    [rowCount, rowSize, rowSizes],
  );

  const readViewport = useCallback(() => {
    const element = scrollRef.current;
    if (!element) return;
    // The height is 0 while the element has no layout, and that would leave hardly any rows to
    // mount.
    const height = element.clientHeight || fallbackViewportHeight;
    // Elastic scrolling can report an offset below zero.
    const scrollTop = Math.max(0, element.scrollTop);
    // Returning the same object lets React skip the render when nothing has changed.
    setViewport((last) =>
      last.height === height && last.scrollTop === scrollTop ? last : { height, scrollTop },
    );
  }, [scrollRef, fallbackViewportHeight]);

  useLayoutEffect(() => {
    readViewport();
    const element = scrollRef.current;
    if (!element) return;
    const observer = new ResizeObserver(readViewport);
    observer.observe(element);
    return () => observer.disconnect();
  }, [scrollRef, readViewport]);

  const pendingFrame = useRef(0);
  const onScroll = useCallback(() => {
    // At most one frame waits at a time. Its id is never 0, so 0 means that none is pending.
    pendingFrame.current ||= requestAnimationFrame(() => {
      pendingFrame.current = 0;
      readViewport();
    });
  }, [readViewport]);
  useEffect(() => () => cancelAnimationFrame(pendingFrame.current), []);

  const lastActive = useRef<{ key: string | number; top: number; bottom: number; height: number } | null>(
    null,
  );
  useLayoutEffect(() => {
    const element = scrollRef.current;
    if (!element || activeIndex === null || activeIndex < 0 || activeIndex >= rowCount) return;
    const top = offsets ? offsets[activeIndex]! : activeIndex * rowSize;
    const bottom = offsets ? offsets[activeIndex + 1]! : top + rowSize;
    const height = element.clientHeight || viewport.height;
    // The earlier position is the one to compare: rows added above move the new one though nobody
    // has scrolled.
    const before = lastActive.current;
    const key = activeKey ?? activeIndex;
    lastActive.current = { key, top, bottom, height };
    const hasLeftIt =
      before?.key === key &&
      (before.bottom <= element.scrollTop || before.top >= element.scrollTop + before.height);
    if (hasLeftIt || isHeld) return; // whoever has scrolled away from it stays where they are
    const margin = Number.parseFloat(getComputedStyle(element).scrollPaddingTop) || 0; // a row under the fade counts as hidden
    // With rows of 28 pixels, a height of 640, no margin and an offset of 0, row 30 ends at 868,
    // so the offset becomes 228.
    if (top - margin < element.scrollTop) element.scrollTop = top - margin;
    else if (bottom + margin > element.scrollTop + height) element.scrollTop = bottom + margin - height;
    else return;
    // Reading at once mounts the rows at the new offset before the browser paints, without waiting
    // for the scroll event.
    readViewport();
  }, [activeIndex, activeKey, isHeld, rowCount, offsets, rowSize, viewport.height, scrollRef, readViewport]);

  const limits = { maxMountedRows, overscan };
  return {
    ...(offsets
      ? findRowsOfOwnSizes(viewport, offsets, limits)
      : findRowsOfOneSize(viewport, rowCount, rowSize, limits)),
    onScroll,
  };
}
