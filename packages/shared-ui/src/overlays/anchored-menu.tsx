/*
 * Shows a menu in a portal, placed beside its anchor. The inner component is mounted only while
 * `open` is true, so its hooks begin and end with the menu. One hook measures through the callback
 * ref handed to the menu; the other takes care of focus and dismissal through the ref object that
 * this callback fills. The position starts as null, and the menu stays invisible until a
 * measurement replaces it.
 */
import { type ComponentProps, type CSSProperties, type ReactNode, type RefObject } from 'react';
import type { AnchoredOverlayPosition, AnchoredOverlayPreferences } from './anchored-overlay-position.ts';
import { DesktopMenu } from './desktop-menu.tsx';
import { DesktopOverlayPortal } from './desktop-overlay-portal.tsx';
import { useAnchoredOverlayPosition } from './use-anchored-overlay-position.ts';
import { usePopoverDismissal } from './use-popover-dismissal.ts';

interface AnchoredMenuProps
  extends AnchoredOverlayPreferences, Omit<ComponentProps<typeof DesktopMenu>, 'ref'> {
  readonly open: boolean;
  /** The trigger, or what contains it. */
  readonly anchorRef: RefObject<HTMLElement | null>;
  readonly onDismiss: () => void;
  /** Names an ancestor of the anchor inside which the menu stays. */
  readonly boundarySelector?: string | undefined;
}

/** A menu, or with another role any small surface, beside what opened it. */
export function AnchoredMenu({ open, ...menu }: AnchoredMenuProps): ReactNode {
  return (
    open && (
      <DesktopOverlayPortal>
        <OpenMenu {...menu} />
      </DesktopOverlayPortal>
    )
  );
}

function OpenMenu({
  anchorRef,
  onDismiss,
  boundarySelector,
  preferredWidth = 240,
  preferredMaxHeight = 480,
  gap = 4,
  margin = 8,
  alignment,
  placementPreference,
  style,
  ...menu
}: Omit<AnchoredMenuProps, 'open'>): ReactNode {
  const { overlayRef, setOverlayRef, overlayPosition } = useAnchoredOverlayPosition({
    open: true,
    anchorRef,
    boundarySelector,
    preferredWidth,
    preferredMaxHeight,
    gap,
    margin,
    alignment,
    placementPreference,
  });
  usePopoverDismissal({ anchorRef, overlayRef, onDismiss });
  // The caller's `style` is spread last, so it wins over the computed position and size.
  return (
    <DesktopMenu
      {...menu}
      ref={setOverlayRef}
      data-desktop-popover="true"
      style={{ ...placeOverlay(overlayPosition, preferredWidth, preferredMaxHeight), ...style }}
    />
  );
}

/** Before it has been measured, an overlay is there but not to be seen. */
function placeOverlay(
  position: AnchoredOverlayPosition | null,
  preferredWidth: number,
  preferredMaxHeight: number,
): CSSProperties {
  const base: CSSProperties = { position: 'fixed' };
  if (position) {
    const { left, top, width, maxHeight } = position;
    return { ...base, left, top, width, maxHeight };
  }
  // Opacity keeps the element laid out and focusable, which `display: none` or `visibility:
  // hidden` would not: its height has to be measured and it may receive the focus on mount, both
  // before it is seen.
  return {
    ...base,
    left: 0,
    top: 0,
    width: preferredWidth,
    maxHeight: preferredMaxHeight,
    opacity: 0,
    pointerEvents: 'none',
  };
}
