const FOCUSABLE =
  'button:enabled, input:enabled, select:enabled, textarea:enabled, [href], [tabindex], [contenteditable="true"]';

/** Moves the focus; the page stays where it is scrolled to. */
export function focusQuietly(element: HTMLElement): void {
  element.focus({ preventScroll: true });
}

/** What the Tab key reaches inside an element, in the order of the document. */
export function getTabbableElements(container: HTMLElement): HTMLElement[] {
  return [...container.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) =>
      element.tabIndex >= 0 &&
      element.ariaHidden !== 'true' &&
      !element.closest('[inert]') &&
      isVisible(element),
  );
}

export function isVisible(element: HTMLElement): boolean {
  return element.checkVisibility({ visibilityProperty: true });
}

/** When what had the focus goes away with a change of the content, `refocus` finds it a new place. */
export function watchLostFocus(container: HTMLElement, refocus: () => void): () => void {
  const observer = new MutationObserver(() => {
    if (container.ownerDocument.activeElement === container.ownerDocument.body) refocus();
  });
  observer.observe(container, { childList: true, subtree: true });
  return () => observer.disconnect();
}
