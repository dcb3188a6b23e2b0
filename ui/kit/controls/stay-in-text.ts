import { focusQuietly, keepFocusBesideControls } from '../overlays/focus.ts';

/** What somebody writes in. */
export const TEXT = ':read-write:not(input)';
const BUTTON =
  ':is(.mv-icon-button, .mv-button, .desktop-sidebar-footer-button, .editor-find-widget__close, [aria-haspopup]):is(button)';
/**
 * They do something beside the text. Rows of lists stay out: one goes on from there with the keys. So do grips, which
 * could not be dragged any more.
 */
const TOOL = `${BUTTON}:not([role], [draggable="true"]), input:is([type="checkbox"], [type="radio"])`;
const PANE = '.desktop-editor-pane';
/** A terminal, or a conversation with its prompt. */
const SESSION = '.desktop-terminal-session-host';

/**
 * Whoever presses a button with the mouse while writing, such as one that shows a side pane, or a place where there is
 * nothing to press or to select, writes on after that.
 */
export function stayInText(): void {
  document.addEventListener('mousedown', (event) => {
    const { target } = event;
    const text = document.activeElement;
    if (!(target instanceof Element) || !text?.matches(TEXT)) return;
    const tool = target.closest(TOOL);
    const isInAnother = (place: string): boolean => target.closest(place)?.contains(text) === false;
    // They turn to another document. A menu gives the focus back.
    if (isInAnother(PANE) && !tool?.ariaHasPopup) return;
    if (tool) event.preventDefault();
    // Whoever presses beside the prompt of an agent, and types, must not write their question into a document.
    else if (getComputedStyle(target).userSelect === 'none' && !isInAnother(SESSION))
      keepFocusBesideControls(event);
  });
  writeBesidePlayers();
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
