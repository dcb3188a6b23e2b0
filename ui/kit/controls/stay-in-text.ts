/** What somebody writes in. */
export const TEXT = ':read-write:not(input)';
/** They do something beside the text. Rows of lists stay out: one goes on from there with the keys. */
const TOOL =
  ':is(.mv-icon-button, .mv-button, .desktop-sidebar-footer-button, .editor-find-widget__close, [aria-haspopup]):is(button):not([role])';
const PANE = '.desktop-editor-pane';

/** Whoever presses a button with the mouse while writing, such as one that shows a side pane, writes on after that. */
export function stayInText(): void {
  document.addEventListener('mousedown', (event) => {
    const tool = event.target instanceof Element && event.target.closest(TOOL);
    const text = document.activeElement;
    if (!tool || !text?.matches(TEXT)) return;
    const pane = tool.closest(PANE);
    // Else they turn to another document. A menu gives the focus back.
    if (!pane || pane.contains(text) || tool.ariaHasPopup) event.preventDefault();
  });
}
