import { useEffectEvent, useLayoutEffect, useState, type RefObject } from 'react';
import { TEXT } from '../controls/stay-in-text.ts';
import { focusQuietly, getTabbableElements, watchLostFocus } from './focus.ts';
import { getMenuItems } from './menu-focus.ts';
import { isTopmostOverlay } from './overlay-order.ts';

const BUTTON = '[aria-haspopup]';

/** A text shows its focus also to whoever uses the mouse. */
let isPointing = false;
for (const type of ['pointerdown', 'keydown'])
  globalThis.addEventListener?.(type, () => (isPointing = type === 'pointerdown'), { capture: true });

interface PopoverDismissalOptions {
  /** A press on the trigger does not dismiss: the trigger itself closes what it has opened. */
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
  /** Asked before a field inside takes the focus. */
  const [opener] = useState(() => document.activeElement as HTMLElement | null);

  useLayoutEffect(() => {
    const overlay = overlayRef.current;
    if (!overlay) return;
    const anchor = anchorRef.current;
    const button = anchor?.matches(BUTTON) ? anchor : anchor?.querySelector<HTMLElement>(BUTTON);
    const trigger = button ?? opener;
    /** Whoever pressed the button with the mouse while writing writes on after that. */
    const isWriting = Boolean(button && button !== opener && opener?.matches(TEXT));
    const origin = isWriting ? opener : trigger;
    const stopWatching = watchLostFocus(overlay, () => focusQuietly(overlay));
    if (!overlay.contains(document.activeElement))
      focusFirst(overlay, !isPointing && (opener?.matches(':focus-visible') ?? false));

    const isOutside = (target: EventTarget | null) =>
      target instanceof Node && !overlay.contains(target) && !anchorRef.current?.contains(target);
    const handleOutside = (event: Event) => {
      if (isOutside(event.target) && isTopmostOverlay(overlay)) dismiss();
    };
    /** A press inside a web page is heard of only there. */
    const handleLeave = () => {
      const { activeElement } = document;
      if (activeElement instanceof HTMLIFrameElement && isOutside(activeElement)) dismiss();
    };
    /** The focus leaves with the overlay, and not with the press that closes it. */
    const handlePress = (event: MouseEvent) => {
      if (isWriting && button!.contains(event.target as Node)) event.preventDefault();
    };
    /** A double click opens the menu, and does not close it again. */
    const handleClick = (event: MouseEvent) => {
      if (event.detail === 2 && button?.contains(event.target as Node)) event.stopPropagation();
    };
    const handleKey = (event: KeyboardEvent) => {
      if (event.defaultPrevented || event.isComposing || !isTopmostOverlay(overlay)) return;
      if (event.key === 'Escape') {
        event.preventDefault(); // what lies below stays open
        dismiss();
        if (origin?.isConnected) focusQuietly(origin);
      } else if (event.key === 'Tab' && leavesOverlay(overlay, event.shiftKey) && trigger?.isConnected) {
        focusQuietly(trigger); // the browser goes on from here
        if (event.shiftKey) event.preventDefault();
        dismiss();
      }
    };
    document.addEventListener('pointerdown', handleOutside, { capture: true });
    document.addEventListener('focusin', handleOutside, { capture: true });
    document.addEventListener('keydown', handleKey, { capture: true });
    document.addEventListener('click', handleClick, { capture: true });
    document.addEventListener('mousedown', handlePress);
    addEventListener('blur', handleLeave);
    return () => {
      stopWatching();
      document.removeEventListener('pointerdown', handleOutside, { capture: true });
      document.removeEventListener('focusin', handleOutside, { capture: true });
      document.removeEventListener('keydown', handleKey, { capture: true });
      document.removeEventListener('click', handleClick, { capture: true });
      document.removeEventListener('mousedown', handlePress);
      removeEventListener('blur', handleLeave);
      // A dialog that a menu item opens gives the focus back later, so the focus must not stay in the closed menu.
      const focused = document.activeElement;
      const isLeft = focused === document.body || overlay.contains(focused); // a disabled item has lost it already
      if (isLeft && origin?.isConnected) focusQuietly(origin);
    };
  }, [anchorRef, overlayRef, opener]);
}

/** Opened by keyboard, the first item gets the focus; opened by pointer, the overlay itself does. */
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
