import { ViewPlugin } from '@codemirror/view';

const ESCAPED_MS = 2000;

/**
 * After Escape, Tab leaves the text. By itself the browser would go through all links and boxes in it first, beginning at
 * the top.
 */
export const leaveWithTab = ViewPlugin.define((view) => {
  const listening = new AbortController();
  let escapedAt = -Infinity;

  function onKey({ key, shiftKey, timeStamp, isComposing }: KeyboardEvent): void {
    if (isComposing) return;
    const isLeaving = key === 'Tab' && timeStamp - escapedAt < ESCAPED_MS;
    if (key !== 'Shift') escapedAt = key === 'Escape' ? timeStamp : -Infinity;
    if (key === 'Escape') view.setTabFocusMode(ESCAPED_MS); // in a block the editor doesn't hear of it
    if (!isLeaving || !view.hasFocus) return;
    // The browser goes on from here.
    const exit = document.createElement('span');
    exit.tabIndex = -1;
    exit.addEventListener('blur', () => exit.remove());
    if (shiftKey) view.scrollDOM.before(exit);
    else view.scrollDOM.after(exit);
    exit.focus({ preventScroll: true });
  }

  view.dom.addEventListener('keydown', onKey, { capture: true, signal: listening.signal });
  return { destroy: () => listening.abort() };
});
