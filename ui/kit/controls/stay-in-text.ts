import { focusQuietly, keepFocusBesideControls } from '../overlays/focus.ts';

/** What somebody writes in. */
export const TEXT = ':read-write:not(input)';
const BUTTON = `:is(.mv-icon-button, .mv-button, .editor-save-chip, .editor-find-widget__close,
  .desktop-sidebar-footer-button, .desktop-shell-toolbar-button, [aria-haspopup]):is(button)`;
/**
 * They do something beside the text. Rows of lists stay out: one goes on from there with the keys. So do grips, which
 * could not be dragged any more.
 */
const TOOL = `${BUTTON}:not([role], [draggable="true"]), input:is([type="checkbox"], [type="radio"])`;
const PANE = '.desktop-editor-pane';

/**
 * Whoever presses a button with the mouse while writing, such as one that shows a side pane, or a place where there is
 * nothing to press or to select, writes on after that.
 */
export function stayInText(): void {
  document.addEventListener('mousedown', (event) => {
    const { target } = event;
    const text = document.activeElement;
    if (!(target instanceof Element) || !text?.matches(TEXT)) return;
    if (isOnScrollBar(target, event)) return event.preventDefault();
    const tool = target.closest(TOOL);
    const pane = target.closest(PANE);
    // They turn to another document. A menu gives the focus back.
    if (pane && !pane.contains(text) && !tool?.ariaHasPopup) return;
    if (tool) event.preventDefault();
    else if (getComputedStyle(target).userSelect === 'none' && !isBesideAnother(target, text))
      keepFocusBesideControls(event);
  });
  writeBesidePlayers();
}

/**
 * Whoever scrolls with the mouse only reads there. What can be scrolled would take the focus. A text may have it, and a
 * corner that makes it larger.
 */
function isOnScrollBar(target: Element, { offsetX, offsetY }: MouseEvent): boolean {
  const { clientWidth, clientHeight, scrollWidth, scrollHeight, currentCSSZoom: zoom } = target;
  const isBeside = offsetX > clientWidth * zoom && scrollHeight > clientHeight;
  const isBelow = offsetY > clientHeight * zoom && scrollWidth > clientWidth;
  return clientWidth > 0 && (isBeside || isBelow) && !target.matches(TEXT);
}

/** Whoever presses beside the prompt of an agent, and types, must not write their question into a document. */
function isBesideAnother(target: Element, text: Element): boolean {
  for (let place: Element | null = target; place && !place.contains(text); place = place.parentElement)
    if (place.querySelector(TEXT)) return true;
  return false;
}

/** Whoever stops a recording beside the text that they write in writes on. Until then, the keys are for the player. */
function writeBesidePlayers(): void {
  let text: HTMLElement | null = null;
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    if (!(relatedTarget instanceof HTMLMediaElement)) return;
    const isBeside = target instanceof HTMLElement && target.matches(TEXT) && !target.contains(relatedTarget);
    text = isBeside ? target : null;
  });
  const onPause = ({ target }: Event): void => {
    const isSought = (target as Element).matches(':active'); // it only waits for the mouse to let go
    if (text && target === document.activeElement && !isSought) focusQuietly(text);
  };
  document.addEventListener('pause', onPause, { capture: true }); // it doesn't bubble
}
