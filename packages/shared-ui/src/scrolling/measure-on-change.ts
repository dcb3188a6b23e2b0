/** Runs `measure` in the next frame after anything that can change how far an element scrolls. */
export function measureOnChange(element: HTMLElement, measure: () => void, onScroll = false): () => void {
  let frame = 0;
  const schedule = () => {
    // A pending frame has a nonzero id, so further changes share it. It is cleared before
    // `measure` runs, so that a change made there can schedule another.
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      measure();
    });
  };
  schedule();

  const resizes = new ResizeObserver(schedule);
  resizes.observe(element);
  // Growing content can leave the scroll container's own box unchanged, so its first child is
  // observed too.
  if (element.firstElementChild) resizes.observe(element.firstElementChild);
  const mutations = new MutationObserver(schedule);
  mutations.observe(element, { childList: true, characterData: true, subtree: true });
  addEventListener('resize', schedule);
  if (onScroll) element.addEventListener('scroll', schedule, { passive: true });
  return () => {
    cancelAnimationFrame(frame);
    resizes.disconnect();
    mutations.disconnect();
    removeEventListener('resize', schedule);
    element.removeEventListener('scroll', schedule);
  };
}
