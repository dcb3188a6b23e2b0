/** Browsers that do not know the word pass over it inside `:is()`; their lists keep Escape to themselves. */
const OPEN_LIST = ':is(select:open)';

/** Whether somebody is choosing from a list, to which the Escape key belongs then. */
export function isInOpenList(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(OPEN_LIST) !== null;
}

export const OVERLAY = '[data-desktop-dialog-root="true"], [data-desktop-popover="true"]';

/** Whether the focus goes to a dialog or menu, which gives it back: a text stays open for that long. */
export function isFocusLent({ relatedTarget }: Pick<FocusEvent, 'relatedTarget'>): boolean {
  return relatedTarget instanceof Element && relatedTarget.closest(OVERLAY) !== null;
}

/**
 * Dialogs, popovers and lists need no registry: the last one in the document lies on top. Only it answers to Escape
 * and keeps the focus.
 */
export function isTopmostOverlay(overlay: Element): boolean {
  const overlays = overlay.ownerDocument.querySelectorAll(`${OVERLAY}, ${OPEN_LIST}`);
  return overlays[overlays.length - 1] === overlay;
}
