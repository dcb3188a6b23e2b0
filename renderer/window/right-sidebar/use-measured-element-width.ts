import { useLayoutEffect, useState, type RefObject } from 'react';

/**
 * The width of an element in whole pixels, as it changes. A hidden element keeps the width it had.
 *
 * @public for tools in the right sidebar that arrange themselves by their width
 */
export function useMeasuredElementWidth(element: RefObject<HTMLElement | null>, initialWidth = 0): number {
  const [width, setWidth] = useState(initialWidth);
  useLayoutEffect(() => {
    const { current } = element;
    if (!current) return;
    const measure = () => {
      const measured = Math.round(current.getBoundingClientRect().width);
      if (measured > 0) setWidth(measured);
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(current);
    return () => observer.disconnect();
  }, [element]);
  return width;
}
