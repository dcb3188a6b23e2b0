export interface PictureSize {
  readonly width: number;
  readonly height: number;
}

/**
 * Each point takes four bytes once a picture is drawn. With many more, which a small file can hold, the window stands
 * still for a minute, or ends.
 */
const MOST_POINTS = 128_000_000;

/** To be asked before the picture is seen. */
export function isTooLargeToDraw({ width, height }: PictureSize): boolean {
  return width * height > MOST_POINTS;
}
