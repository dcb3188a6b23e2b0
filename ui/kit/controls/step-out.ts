/** For so long after Escape, Tab leaves a text or a table. */
export const ESCAPED_MS = 2000;

/** While Tab is pressed: the browser goes on from here, past all that could have the focus in the element. */
export function stepOut(element: HTMLElement, isBackwards: boolean): void {
  const exit = document.createElement('span');
  exit.tabIndex = -1;
  exit.addEventListener('blur', () => exit.remove());
  if (isBackwards) element.before(exit);
  else element.after(exit);
  exit.focus({ preventScroll: true });
}
