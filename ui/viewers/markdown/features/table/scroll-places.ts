import type { TableView } from './table-view.ts';

/** How far wide tables were scrolled, for those that come back into view. */
const places = new Map<string, number>();
const MAX_PLACES = 64;

export function keepScrollPlace({ columns, scrollport, block }: TableView): void {
  const place = columns.key === null ? undefined : places.get(columns.key);
  if (place !== undefined) queueMicrotask(() => void (scrollport.scrollLeft = place)); // once it is in the page
  scrollport.addEventListener(
    'scroll',
    () => {
      const { key } = columns;
      if (key === null) return;
      places.delete(key);
      if (scrollport.scrollLeft !== 0) places.set(key, scrollport.scrollLeft);
      if (places.size > MAX_PLACES) places.delete(places.keys().next().value!);
    },
    { signal: block.signal, passive: true },
  );
}
