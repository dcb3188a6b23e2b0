import { fieldsOf } from '../fields.ts';

/** In pixels of the page. */
export interface ViewArea {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** Where a view of its own lies over the page of a window. */
export interface ViewPlace {
  readonly area: ViewArea;
  /** What the edges of the pane leave of it; null when nothing. */
  readonly seen: ViewArea | null;
}

/** What is hidden in the page may have no size. */
export function parseViewPlace(value: unknown): ViewPlace | null {
  const { area, seen } = fieldsOf(value);
  const parsed = parseArea(area);
  const visible = parseArea(seen);
  return parsed && { area: parsed, seen: visible && visible.width * visible.height > 0 ? visible : null };
}

function parseArea(value: unknown): ViewArea | null {
  const { x, y, width, height } = fieldsOf(value);
  const isArea = [x, y, width, height].every(Number.isFinite) && Number(width) >= 0 && Number(height) >= 0;
  return isArea ? ({ x, y, width, height } as ViewArea) : null;
}
