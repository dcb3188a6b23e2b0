/** What a menu of the explorer opens beside, in pixels of the window. */
export interface ExplorerPopoverAnchor {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly width: number;
  /** Below the anchor if left out. "auto-end" is the button of the sidebar itself. */
  readonly placement?: 'below-start' | 'below-end' | 'above-start' | 'above-end' | 'auto-start' | 'auto-end';
  /** Where it stays for as long as the menu is open. */
  readonly button?: HTMLElement;
}

const POPOVER_VIEWPORT_MARGIN = 8;
const POPOVER_ANCHOR_GAP = 6;
const NO_WINDOW = { innerWidth: 1024, innerHeight: 768 };

/** Beside its anchor, on the other side when there is room on that one alone, and always inside the window. */
export function placeExplorerPopover(
  { left, top, right, bottom, placement = 'below-start' }: ExplorerPopoverAnchor,
  width: number,
  height: number,
): { readonly left: number; readonly top: number } {
  const { innerWidth, innerHeight } = typeof window === 'undefined' ? NO_WINDOW : window;
  const below = bottom + POPOVER_ANCHOR_GAP;
  const above = top - height - POPOVER_ANCHOR_GAP;
  const fitsBelow = below <= innerHeight - height - POPOVER_VIEWPORT_MARGIN;
  const fitsAbove = above >= POPOVER_VIEWPORT_MARGIN;
  const isAbove = placement.startsWith('above') ? fitsAbove || !fitsBelow : fitsAbove && !fitsBelow;
  return {
    left: keepInside(placement.endsWith('-end') ? right - width : left, innerWidth - width),
    top: keepInside(isAbove ? above : below, innerHeight - height),
  };
}

function keepInside(position: number, room: number): number {
  return Math.max(POPOVER_VIEWPORT_MARGIN, Math.min(position, room - POPOVER_VIEWPORT_MARGIN));
}

/** Right at the pointer, without the gap. */
export function createPointerAnchor({
  clientX,
  clientY,
}: Pick<MouseEvent, 'clientX' | 'clientY'>): ExplorerPopoverAnchor {
  const top = clientY + POPOVER_ANCHOR_GAP;
  const bottom = clientY - POPOVER_ANCHOR_GAP;
  return createButtonAnchor({ left: clientX, right: clientX, width: 0, top, bottom });
}

/** In right-to-left windows menus open towards the left. */
export function createButtonAnchor(button: Omit<ExplorerPopoverAnchor, 'placement'>): ExplorerPopoverAnchor {
  const { left, top, right, bottom, width } = button; // a `DOMRect` has no fields of its own to copy
  const isRightToLeft = getComputedStyle(document.body).direction === 'rtl';
  return { left, top, right, bottom, width, placement: isRightToLeft ? 'below-end' : 'below-start' };
}
