import { clamp } from '../../core/clamp.ts';
import { findPlace } from '../../core/find-place.ts';

/*
 * Which rows and columns of a large table are drawn. All sizes are in pixels; a range leaves out its end.
 */

export interface TabularWindowRange {
  readonly start: number;
  readonly end: number;
}

/** How many more items are drawn than can be seen. */
export interface TabularDirectionalOverscan {
  readonly beforeItems: number;
  readonly afterItems: number;
}

/** Something that is drawn, or room for what is not. */
export type TabularProjectionItem =
  | { readonly kind: 'item'; readonly index: number }
  | { readonly kind: 'gap'; readonly start: number; readonly end: number; readonly size: number };

interface FixedWindow extends TabularDirectionalOverscan {
  readonly count: number;
  readonly itemSize: number;
  readonly maximumItems: number;
  /** From the first item on. */
  readonly scrollOffset: number;
  readonly viewportSize: number;
}

/** For items of one size. What can be seen comes before what may be seen next. */
export function calculateFixedTabularWindow(window: FixedWindow): TabularWindowRange {
  const { count, itemSize, maximumItems, beforeItems, afterItems, scrollOffset, viewportSize } = window;
  if (count <= 0) return { start: 0, end: 0 };
  const first = clamp(Math.floor(scrollOffset / itemSize), 0, count - 1);
  const last = clamp(Math.ceil((scrollOffset + viewportSize) / itemSize), first + 1, count);
  const before = Math.min(beforeItems, first);
  const after = Math.min(afterItems, count - last);
  const room = maximumItems - (last - first);
  if (room <= 0) return { start: first, end: Math.min(first + maximumItems, count) };
  if (before + after <= room) return { start: first - before, end: last + after };
  const share = Math.floor((room * before) / (before + after));
  return { start: first - share, end: last + room - share };
}

interface Movement {
  readonly deltaOffset: number;
  readonly elapsedMs: number;
  readonly itemSize: number;
}

const BASE_ITEMS = 4;
const MINIMUM_LEAD_ITEMS = 10;
const MAXIMUM_LEAD_ITEMS = 32;
/** So far ahead the drawn items reach: two frames. */
export const SCROLL_PREDICTION_HORIZON_MS = 32;

/** More where the table is scrolled to, so that nobody sees it being drawn. */
export function calculateVelocityAwareTabularOverscan(movement: Movement): TabularDirectionalOverscan {
  const { deltaOffset, elapsedMs, itemSize } = movement;
  if (deltaOffset === 0) return { beforeItems: BASE_ITEMS, afterItems: BASE_ITEMS };
  const elapsed = clamp(elapsedMs, 4, SCROLL_PREDICTION_HORIZON_MS);
  const predicted = ((Math.abs(deltaOffset) / elapsed) * SCROLL_PREDICTION_HORIZON_MS) / itemSize;
  const lead = Math.min(MINIMUM_LEAD_ITEMS + Math.ceil(predicted), MAXIMUM_LEAD_ITEMS);
  return deltaOffset > 0
    ? { beforeItems: BASE_ITEMS, afterItems: lead }
    : { beforeItems: lead, afterItems: BASE_ITEMS };
}

interface VariableWindow {
  /** Where each item begins, and the last one ends. */
  readonly offsets: readonly number[];
  readonly maximumItems: number;
  readonly overscanSize: number;
  readonly scrollOffset: number;
  readonly viewportSize: number;
}

/** For items that have a size each. */
export function calculateVariableTabularWindow(window: VariableWindow): TabularWindowRange {
  const { offsets, maximumItems, overscanSize, viewportSize } = window;
  const count = offsets.length - 1;
  if (count <= 0) return { start: 0, end: 0 };
  const scroll = clamp(window.scrollOffset, 0, offsets[count]!);
  const findRange = (from: number, to: number): TabularWindowRange => {
    const start = Math.min(findPlace(offsets, (offset) => offset > from) - 1, count - 1);
    return {
      start,
      end: clamp(
        findPlace(offsets, (offset) => offset >= to),
        start + 1,
        count,
      ),
    };
  };
  const range = findRange(Math.max(0, scroll - overscanSize), scroll + viewportSize + overscanSize);
  if (range.end - range.start <= maximumItems) return range;
  const seen = findRange(scroll, scroll + viewportSize);
  const room = Math.max(0, maximumItems - (seen.end - seen.start));
  const end = Math.min(Math.max(0, seen.start - Math.floor(room / 2)) + maximumItems, count);
  return { start: Math.max(0, end - maximumItems), end };
}

/** All items in their order. @param pinned Drawn wherever they are. */
export function buildTabularProjectionItems(
  count: number,
  { start, end }: TabularWindowRange,
  pinned: readonly number[],
  getGapSize: (start: number, end: number) => number,
): readonly TabularProjectionItem[] {
  const drawn = new Set(pinned.filter((index) => index >= 0 && index < count));
  for (let index = start; index < Math.min(end, count); index += 1) drawn.add(index);
  const items: TabularProjectionItem[] = [];
  let next = 0;
  const skipTo = (index: number): void => {
    if (index > next) items.push({ kind: 'gap', start: next, end: index, size: getGapSize(next, index) });
  };
  for (const index of [...drawn].toSorted((one, other) => one - other)) {
    skipTo(index);
    items.push({ kind: 'item', index });
    next = index + 1;
  }
  skipTo(count);
  return items;
}

/** Where each item begins, and the last one ends. */
export function createTabularOffsets(sizes: readonly number[]): readonly number[] {
  const offsets = [0];
  for (const size of sizes) offsets.push(offsets.at(-1)! + size);
  return offsets;
}
