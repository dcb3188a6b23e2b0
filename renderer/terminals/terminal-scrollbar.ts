import type { Terminal } from '@xterm/xterm';

/** Of a line in the scroll bar. It need not be that of the text, which the terminal scrolls by itself. */
const LINE_PX = 18;

/**
 * Gives the terminal a scroll bar of the page, which looks and works like all others. The scroller holds the terminal,
 * which never moves in it, and an element as high as the lines that are out of sight.
 */
export function joinScrollbar(terminal: Terminal, scroller: HTMLElement): void {
  const unseen = document.createElement('div');
  scroller.append(unseen);
  /** Any other place is one to which the user has scrolled. */
  let ownTop = 0;

  function follow(): void {
    const { baseY, viewportY } = terminal.buffer.active;
    unseen.style.height = `${baseY * LINE_PX}px`;
    if (Math.round(scroller.scrollTop / LINE_PX) !== viewportY) scroller.scrollTop = viewportY * LINE_PX;
    ownTop = scroller.scrollTop;
  }

  terminal.onRender(follow);
  new ResizeObserver(follow).observe(scroller); // while it is out of sight, the bar loses its place
  scroller.addEventListener('scroll', () => {
    scroller.scrollLeft = 0; // the browser would bring what is typed at the end of a line further into sight
    if (scroller.scrollTop !== ownTop) terminal.scrollToLine(Math.round(scroller.scrollTop / LINE_PX));
  });
}
