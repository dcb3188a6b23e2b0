import { useEffectEvent, useLayoutEffect, type RefObject } from 'react';
import { focusQuietly, getTabbableElements, watchLostFocus } from './focus.ts';
import { getMenuItems } from './menu-focus.ts';
import { isTopmostOverlay } from './overlay-order.ts';

interface PopoverDismissalOptions {
  /** Pressing the trigger is its own business: it closes what it has opened. */
  readonly anchorRef: RefObject<HTMLElement | null>;
  readonly overlayRef: RefObject<HTMLElement | null>;
  readonly onDismiss: () => void;
}

/**
 * For a surface marked `data-desktop-popover`, from mount to unmount: it takes the focus and gives it back, and it is
 * dismissed by Escape and by whatever happens outside of it.
 */
export function usePopoverDismissal({ anchorRef, overlayRef, onDismiss }: PopoverDismissalOptions): void {
  const dismiss = useEffectEvent(onDismiss);

  useLayoutEffect(() => {
    const overlay = overlayRef.current;
    if (!overlay) return;
    const opener = document.activeElement as HTMLElement | null;
    const trigger = anchorRef.current?.querySelector<HTMLElement>('[aria-haspopup]') ?? opener;
    if (!overlay.contains(opener)) focusFirst(overlay, opener?.matches(':focus-visible') ?? false);
    const stopWatching = watchLostFocus(overlay, () => isTopmostOverlay(overlay) && focusQuietly(overlay));

    const isOutside = (target: EventTarget | null) =>
      target instanceof Node && !overlay.contains(target) && !anchorRef.current?.contains(target);
    const handleOutside = (event: Event) => {
      if (isOutside(event.target) && isTopmostOverlay(overlay)) dismiss();
    };
    const handleKey = (event: KeyboardEvent) => {
      if (event.defaultPrevented || event.isComposing || !isTopmostOverlay(overlay)) return;
      if (event.key === 'Escape') {
        event.preventDefault(); // what lies below stays open
        dismiss();
        if (trigger?.isConnected) focusQuietly(trigger);
      } else if (event.key === 'Tab' && leavesOverlay(overlay, event.shiftKey) && trigger?.isConnected) {
        focusQuietly(trigger); // the browser goes on from here
        if (event.shiftKey) event.preventDefault();
        dismiss();
      }
    };
    document.addEventListener('pointerdown', handleOutside, { capture: true });
    document.addEventListener('focusin', handleOutside, { capture: true });
    document.addEventListener('keydown', handleKey, { capture: true });
    return () => {
      stopWatching();
      document.removeEventListener('pointerdown', handleOutside, { capture: true });
      document.removeEventListener('focusin', handleOutside, { capture: true });
      document.removeEventListener('keydown', handleKey, { capture: true });
      // A chosen item goes away with its menu; a dialog that it opens must find the focus where it can return to.
      const focused = document.activeElement;
      const isLeft = focused === document.body || overlay.contains(focused); // an item that works has lost it already
      if (isLeft && trigger?.isConnected) focusQuietly(trigger);
    };
  }, [anchorRef, overlayRef]);
}

/** With the keyboard one is on the first item at once; with the pointer nothing is marked yet. */
function focusFirst(overlay: HTMLElement, byKeyboard: boolean): void {
  const first = getMenuItems(overlay)[0] ?? getTabbableElements(overlay)[0];
  focusQuietly(byKeyboard && first ? first : overlay);
}

function leavesOverlay(overlay: HTMLElement, backwards: boolean): boolean {
  const focused = document.activeElement;
  if (!focused || !overlay.contains(focused)) return false;
  const wanted = backwards ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  return !getTabbableElements(overlay).some((element) => focused.compareDocumentPosition(element) & wanted);
}
