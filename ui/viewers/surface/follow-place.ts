import type { ViewPlace } from '#shared/windows/view-place.ts';

/**
 * Says where a view that lies over the page has to be so that it covers the element, and tells of each other place for as
 * long as `signal` lasts. It looks in each frame: pictures, panes and notices move the element without telling anybody.
 */
export function followPlace(
  element: HTMLElement,
  signal: AbortSignal,
  onMove: (place: ViewPlace) => void,
): ViewPlace {
  const first = measure(element);
  let place = first;
  function follow(): void {
    frame = requestAnimationFrame(follow);
    const next = measure(element);
    if (JSON.stringify(next) === JSON.stringify(place)) return;
    place = next;
    onMove(place);
  }
  let frame = requestAnimationFrame(follow);
  signal.addEventListener('abort', () => cancelAnimationFrame(frame));
  return first;
}

function measure(element: HTMLElement): ViewPlace {
  const { x, y, width, height, ...area } = element.getBoundingClientRect().toJSON() as DOMRect;
  let { left, top, right, bottom } = area;
  // A document may lie in another one.
  for (let pane = findPane(element); pane; pane = findPane(pane.parentElement)) {
    const edges = pane.getBoundingClientRect();
    left = Math.max(left, edges.left);
    top = Math.max(top, edges.top);
    right = Math.min(right, edges.right);
    bottom = Math.min(bottom, edges.bottom);
  }
  const findBar = element.closest('.editor-find-host')?.querySelector('search')?.getBoundingClientRect();
  if (findBar && findBar.left < right && findBar.right > left) top = Math.max(top, findBar.bottom);
  const isSeen = right > left && bottom > top;
  return {
    area: { x, y, width, height },
    seen: isSeen ? { x: left, y: top, width: right - left, height: bottom - top } : null,
  };
}

function findPane(element: Element | null): Element | null {
  return element?.closest('.cm-scroller') ?? null;
}
