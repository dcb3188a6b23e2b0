/**
 * Each point takes four bytes once a picture is drawn. With many more, which a small file can hold, the window stands
 * still for a minute, or ends.
 */
const MOST_POINTS = 128_000_000;

/** To be asked when the picture has loaded, and before it is seen. */
export function isTooLargeToDraw({ naturalWidth, naturalHeight }: HTMLImageElement): boolean {
  return naturalWidth * naturalHeight > MOST_POINTS;
}
