/*
 * Measures an element when it is mounted and whenever its size changes, and renders the caller
 * again when the rounded width differs.
 */
import { useLayoutEffect, useState, type RefObject } from 'react';

/** In whole pixels. A hidden element keeps the width that it had. */
export function useMeasuredElementWidth(element: RefObject<HTMLElement | null>, initialWidth = 0): number {
  const [width, setWidth] = useState(initialWidth);
  useLayoutEffect(() => {
    const { current } = element;
    if (!current) return;
    const measure = (): void => {
      const next = Math.round(current.getBoundingClientRect().width);
      if (next > 0) setWidth(next);
    };
    const observer = new ResizeObserver(measure);
    observer.observe(current);
    // Measures within the layout effect, so that the real width is rendered before the browser
    // paints.
    measure();
    return () => observer.disconnect();
  }, [element]);
  return width;
}
