import { isTopmostOverlay } from './overlay-order.ts';

const FOCUSABLE =
  'button:enabled, input:enabled, select:enabled, textarea:enabled, [href], [tabindex], [contenteditable="true"]';

/** For a press: where nothing can take the focus, it stays where it is. */
export function keepFocusBesideControls(event: MouseEvent): void {
  const place = event.target as Element;
  if (!place.closest(`${FOCUSABLE}, [draggable="true"]`)) event.preventDefault();
}

/** Moves the focus without scrolling. */
export function focusQuietly(element: HTMLElement): void {
  element.focus({ preventScroll: true });
}

/** Also where nothing can have the focus otherwise, such as a picture: the Tab key goes on from there. */
export function focusPlace(element: HTMLElement): void {
  focusQuietly(element);
  if (element === document.activeElement) return;
  const leave = (): void => {
    element.removeAttribute('tabindex');
    element.style.outline = '';
  };
  element.tabIndex = -1;
  element.style.outline = 'none'; // it answers to no key
  element.addEventListener('blur', leave, { once: true });
  focusQuietly(element);
}

/** Returns what gives the focus back to the element or, when that has gone, to what is left around it. */
export function rememberFocus(element: Element | null): () => void {
  const around: HTMLElement[] = [];
  for (let each = element; each instanceof HTMLElement; each = each.parentElement) around.push(each);
  return () => {
    for (const each of around) {
      focusQuietly(each);
      if (each === document.activeElement) return;
    }
  };
}

/** What the Tab key reaches inside an element, in the order of the document. */
export function getTabbableElements(container: HTMLElement): HTMLElement[] {
  return [...container.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) =>
      element.tabIndex >= 0 &&
      element.ariaHidden !== 'true' &&
      !element.closest('[inert]') &&
      isVisible(element) &&
      !isPassedOver(element),
  );
}

/** The Tab key skips radio buttons when another one of their group is chosen. */
function isPassedOver(element: HTMLElement): boolean {
  if (!(element instanceof HTMLInputElement) || element.type !== 'radio' || element.checked) return false;
  return document.querySelector(`input[name="${CSS.escape(element.name)}"]:checked`) !== null;
}

export function isVisible(element: HTMLElement): boolean {
  return element.checkVisibility({ visibilityProperty: true });
}

/**
 * A control that is disabled or removed loses the focus to the page. Gives it back as soon as the control is enabled
 * again; if that fails, calls `refocus`.
 */
export function watchLostFocus(overlay: HTMLElement, refocus: () => void): () => void {
  const { ownerDocument } = overlay;
  const isLost = () => ownerDocument.activeElement === ownerDocument.body;
  let last: HTMLElement | null = null;
  const remember = ({ target }: FocusEvent) => {
    last = target as HTMLElement;
  };
  const observer = new MutationObserver(() => {
    if (!isLost() || !isTopmostOverlay(overlay)) return;
    if (last) focusQuietly(last);
    if (isLost()) refocus();
  });
  observer.observe(overlay, { childList: true, subtree: true, attributeFilter: ['disabled'] });
  overlay.addEventListener('focusin', remember);
  return () => {
    observer.disconnect();
    overlay.removeEventListener('focusin', remember);
  };
}
