/*
 * Shows a menu in a portal at a fixed position beside an anchor. While `open` is false nothing is
 * mounted; once it is true, the inner component lays the menu out invisibly, has it measured, and
 * then shows it where the position hook puts it. The same element reference serves the measuring
 * and the dismissal.
 */
import type { ComponentProps, CSSProperties, ReactNode, RefObject } from 'react';
import type { AnchoredOverlayPreferences } from './anchored-overlay-position.ts';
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

/** A menu beside its trigger. With another `role` it can be any small surface. */
export function AnchoredMenu({ open, ...menu }: AnchoredMenuProps): ReactNode {
  return (
    open && (
      <DesktopOverlayPortal>
        <OpenMenu {...menu} />
      </DesktopOverlayPortal>
    )
  );
}

/**
 * A component of its own, so that its hooks live only while the menu is open and each opening
 * starts without an old position. The defaults here take the place of the larger ones in
 * `computeAnchoredOverlayPosition`.
 */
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
  // Used until there is a position. It has the preferred width already, because the height to be
  // measured depends on how the text wraps.
  const unmeasured = { left: 0, top: 0, width: preferredWidth, maxHeight: preferredMaxHeight };
  const { left, top, width, maxHeight } = overlayPosition ?? unmeasured;
  /** Laid out, so that it can be measured. */
  const hidden: CSSProperties = overlayPosition ? {} : { opacity: 0, pointerEvents: 'none' };

  // The caller's `style` is spread last and can override even the computed position.
  return (
    <DesktopMenu
      {...menu}
      ref={setOverlayRef}
      data-desktop-popover="true"
      style={{ position: 'fixed', left, top, width, maxHeight, ...hidden, ...style }}
    />
  );
}
