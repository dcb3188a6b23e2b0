/*
 * Checks a picture file chosen for a project and cuts it down to a centred square PNG of 256 by
 * 256. Cheap checks on the file come before decoding, and each refusal made here carries the same
 * error code.
 */
import { stat } from 'node:fs/promises';
import type { DesktopRuntime } from '#runtime/port.ts';
import { codedError } from '#shared/coded-error.ts';

const MAX_SOURCE_BYTES = 10 * 1024 * 1024;
const MAX_SOURCE_EDGE = 8192;
const NORMALIZED_ICON_EDGE = 256;

/** The middle of a picture, as a small square PNG. */
export async function normalizeProjectIcon(
  sourcePath: string,
  readPicture: DesktopRuntime['readPicture'],
): Promise<Uint8Array> {
  const source = await stat(sourcePath);
  // Checked before decoding, so that a folder, an empty file or a huge one is never read as a
  // picture.
  if (!source.isFile() || source.size === 0 || source.size > MAX_SOURCE_BYTES) {
    throw refused('Project icon must be an image no larger than 10 MB.');
  }
  const picture = await readPicture(sourcePath);
  if (picture === null) throw refused('The selected Project icon could not be decoded.');
  const { width, height } = picture;
  if (width > MAX_SOURCE_EDGE || height > MAX_SOURCE_EDGE) {
    throw refused('Project icon dimensions are unsupported.');
  }
  // The shorter side sets the square. A picture of 301 by 200 gives an edge of 200 and an x of 50,
  // half of 101 rounded down, with y at 0.
  const edge = Math.min(width, height);
  const square = {
    x: Math.floor((width - edge) / 2),
    y: Math.floor((height - edge) / 2),
    width: edge,
    height: edge,
  };
  try {
    return await picture.png(square, { width: NORMALIZED_ICON_EDGE, height: NORMALIZED_ICON_EDGE });
  } catch (error) {
    // The first error is kept as the cause, since the message alone does not tell why encoding
    // failed.
    throw refused('The selected Project icon could not be normalized.', error);
  }
}

function refused(message: string, cause?: unknown): Error {
  return codedError('ICON_REFUSED', message, cause);
}
