import { ViewPlugin } from '@codemirror/view';
import { ESCAPED_MS, stepOut } from '../../../kit/controls/step-out.ts';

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
    if (isLeaving && view.hasFocus) stepOut(view.scrollDOM, shiftKey);
  }

  view.dom.addEventListener('keydown', onKey, { capture: true, signal: listening.signal });
  return { destroy: () => listening.abort() };
});
