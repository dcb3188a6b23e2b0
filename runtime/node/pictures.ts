import { open } from 'node:fs/promises';
import type { Picture, Rect, Size } from '../port.ts';

/** A larger file is no picture that anybody would choose. */
const MAX_FILE_BYTES = 64 * 1024 * 1024;
/** A small file can hold a picture that fills the memory; 4 bytes each. */
const MAX_PIXELS = 100_000_000;
const FORMATS: ReadonlySet<string | undefined> = new Set(['png', 'jpeg', 'webp']);

/** Null when the file holds no picture. One with too many pixels has a size, but nothing can be cut from it. */
export async function readPicture(file: string): Promise<Picture | null> {
  const bytes = await readBounded(file);
  if (bytes === null) return null;
  // Loaded here: the first window needs no pictures.
  const { default: sharp } = await import('sharp');
  const decode = () => sharp(bytes, { limitInputPixels: MAX_PIXELS, autoOrient: true });

  async function png(crop: Rect, size: Size): Promise<Uint8Array> {
    return decode()
      .extract({ left: crop.x, top: crop.y, width: crop.width, height: crop.height })
      .resize(size.width, size.height, { fit: 'fill' })
      .png()
      .toBuffer();
  }

  try {
    const { format, autoOrient } = await sharp(bytes, { limitInputPixels: false }).metadata();
    if (!FORMATS.has(format)) return null;
    const { width, height } = autoOrient;
    // The size stands at the beginning of a file; only decoding shows whether the rest is there.
    if (width * height <= MAX_PIXELS) await decode().resize(1, 1).toBuffer();
    return Object.freeze({ width, height, png });
  } catch {
    return null;
  }
}

async function readBounded(file: string): Promise<Buffer | null> {
  await using handle = await open(file);
  const { size } = await handle.stat();
  return size > MAX_FILE_BYTES ? null : handle.readFile();
}
