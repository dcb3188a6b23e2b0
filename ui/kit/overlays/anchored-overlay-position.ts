/**
 * Computes where an overlay goes beside its anchor, from numbers alone and without touching the
 * DOM. It first narrows the window and the boundary to the usable area, then settles width and
 * left edge, then picks a side by the free space, and from that derives the height limit and the
 * top edge. All rectangles must be in the coordinates of the window.
 */
type Rectangle = Pick<DOMRectReadOnly, 'left' | 'top' | 'right' | 'bottom' | 'width' | 'height'>;

/** Where an overlay may lie; every length is in pixels. */
export interface AnchoredOverlayPreferences {
  readonly preferredWidth?: number | undefined;
  readonly preferredMaxHeight?: number | undefined;
  /** Between the anchor and the overlay. */
  readonly gap?: number | undefined;
  /** Between the overlay and the edges of its boundary. */
  readonly margin?: number | undefined;
  readonly alignment?: 'start' | 'center' | 'end' | undefined;
  readonly placementPreference?: 'auto' | 'above' | 'below' | undefined;
}

interface AnchoredOverlayInput extends AnchoredOverlayPreferences {
  readonly anchor: Rectangle;
  /** The overlay stays inside it, and inside the window. One without an extent does not count. */
  readonly boundary: Rectangle;
  readonly viewportWidth: number;
  readonly viewportHeight: number;
  /** 0 before the overlay has been laid out. */
  readonly overlayHeight: number;
}

export interface AnchoredOverlayPosition {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly maxHeight: number;
  readonly placement: 'above' | 'below';
}

export function computeAnchoredOverlayPosition({
  anchor,
  boundary,
  viewportWidth,
  viewportHeight,
  overlayHeight,
  preferredWidth = 320,
  preferredMaxHeight = 360,
  gap = 8,
  margin = 12,
  alignment = 'start',
  placementPreference = 'auto',
}: AnchoredOverlayInput): AnchoredOverlayPosition {
  // Without this, a boundary that has no extent would leave no room at all.
  const limits =
    boundary.width > 0 && boundary.height > 0
      ? boundary
      : { left: 0, top: 0, right: viewportWidth, bottom: viewportHeight };
  // Each limit is checked against the window as well, since a boundary can reach beyond it.
  const minLeft = Math.max(margin, limits.left + margin);
  const maxRight = Math.min(viewportWidth - margin, limits.right - margin);
  const minTop = Math.max(margin, limits.top + margin);
  const maxBottom = Math.min(viewportHeight - margin, limits.bottom - margin);

  // At least 1, even when the margins overlap: a window of 20 pixels gives 8 - 12 = -4.
  const width = Math.min(preferredWidth, Math.max(1, maxRight - minLeft));
  const aligned = {
    start: anchor.left,
    center: anchor.left + (anchor.width - width) / 2,
    end: anchor.right - width,
  }[alignment];
  // The outer `max` has the last word, so in too narrow an area the left margin holds and the
  // overlay runs over on the right.
  const left = Math.max(minLeft, Math.min(aligned, maxRight - width));

  const spaceAbove = Math.max(0, anchor.top - gap - minTop);
  const spaceBelow = Math.max(0, maxBottom - anchor.bottom - gap);
  // Before the first layout the height is unknown, so the side is chosen as if the overlay needed
  // its full preferred height.
  const desiredHeight = overlayHeight > 0 ? overlayHeight : preferredMaxHeight;
  const neededHeight = Math.min(desiredHeight, preferredMaxHeight);
  // Above wins whenever the overlay fits there, even if there is more room below. If it does not
  // fit above, the roomier side is taken, and below when both are equal.
  const roomierPlacement = spaceAbove >= neededHeight || spaceAbove > spaceBelow ? 'above' : 'below';
  const placement = placementPreference === 'auto' ? roomierPlacement : placementPreference;
  const maxHeight = Math.max(
    1,
    Math.min(preferredMaxHeight, placement === 'above' ? spaceAbove : spaceBelow),
  );
  // The height that the overlay will really have; one placed above needs it to end exactly at the
  // gap.
  const height = Math.min(desiredHeight, maxHeight);

  const below = anchor.bottom + gap;
  // An overlay that was asked to go below stays at its anchor even if it runs out of the area. One
  // that went there by itself is moved up, which matters only when less than a pixel is left
  // below.
  const top =
    placement === 'above'
      ? Math.max(minTop, anchor.top - gap - height)
      : placementPreference === 'below'
        ? below
        : Math.min(below, maxBottom - height);
  return { left, top, width, maxHeight, placement };
}
