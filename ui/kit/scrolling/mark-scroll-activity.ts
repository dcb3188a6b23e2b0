const QUIET_MS = 800;
const ACTIVE_CLASS = 'mv-scrollbar-active';

/** Gives elements a class while they scroll, so that their scroll bar shows. Returns a function that stops it. */
export function markScrollActivity(): () => void {
  const timers = new Map<Element, number>();
  const quieten = (container: Element) => {
    clearTimeout(timers.get(container));
    timers.delete(container);
    container.classList.remove(ACTIVE_CLASS);
  };
  const handleScroll = ({ target }: Event) => {
    if (!(target instanceof Element) || !target.hasAttribute('data-mv-scrollbar')) return;
    if (timers.has(target)) clearTimeout(timers.get(target));
    else target.classList.add(ACTIVE_CLASS); // not in each frame: the page would look for changes of style
    timers.set(
      target,
      window.setTimeout(() => quieten(target), QUIET_MS),
    );
  };
  document.addEventListener('scroll', handleScroll, { capture: true, passive: true });
  return () => {
    document.removeEventListener('scroll', handleScroll, { capture: true });
    [...timers.keys()].forEach(quieten);
  };
}
