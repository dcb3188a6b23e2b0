/** As large as the pane allows, or a scale; 1 is the size on paper. */
export type WordPreviewZoom = 'fit' | number;

const WORD_PREVIEW_ZOOM_LEVELS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2];
export const MIN_WORD_PREVIEW_SCALE = WORD_PREVIEW_ZOOM_LEVELS[0]!;
export const MAX_WORD_PREVIEW_SCALE = WORD_PREVIEW_ZOOM_LEVELS.at(-1)!;
/** In a narrow pane a page may be smaller than anybody would choose. */
const MIN_WORD_PREVIEW_FIT_SCALE = 0.25;
/** So near to a level, a scale counts as that level. */
const TOLERANCE = 0.005;

/** Pages that fit are never made larger than they are. */
export function resolveWordPreviewScale(
  zoom: WordPreviewZoom,
  { availableWidth, pageWidth }: { readonly availableWidth: number; readonly pageWidth: number },
): number {
  if (zoom !== 'fit') return Math.min(MAX_WORD_PREVIEW_SCALE, Math.max(MIN_WORD_PREVIEW_SCALE, zoom));
  if (!(availableWidth > 0 && pageWidth > 0)) return 1; // nothing is laid out yet
  return Math.min(1, Math.max(MIN_WORD_PREVIEW_FIT_SCALE, availableWidth / pageWidth));
}

export function stepWordPreviewScale(scale: number, direction: -1 | 1): number {
  return direction === -1
    ? (WORD_PREVIEW_ZOOM_LEVELS.findLast((level) => level < scale - TOLERANCE) ?? MIN_WORD_PREVIEW_SCALE)
    : (WORD_PREVIEW_ZOOM_LEVELS.find((level) => level > scale + TOLERANCE) ?? MAX_WORD_PREVIEW_SCALE);
}
