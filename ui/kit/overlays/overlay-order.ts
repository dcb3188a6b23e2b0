/**
 * Dialogs and popovers need no registry: the last one in the document lies on top. Only it answers to Escape and
 * keeps the focus.
 */
export function isTopmostOverlay(overlay: Element): boolean {
  const overlays = overlay.ownerDocument.querySelectorAll(
    '[data-desktop-dialog-root="true"], [data-desktop-popover="true"]',
  );
  return overlays[overlays.length - 1] === overlay;
}
