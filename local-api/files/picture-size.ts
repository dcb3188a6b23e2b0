import type { PictureSize } from '#shared/files/drawable-picture.ts';

/** Enough to find the size of a picture in, also behind the notes and the preview that a camera has put there. */
export const PICTURE_HEADER_BYTES = 256 * 1024;

/** In the first bytes of a PNG, GIF or JPEG. Null for other formats, whose pictures are hardly ever too large. */
export function readPictureSize(bytes: Buffer): PictureSize | null {
  const isWhole = (length: number) => bytes.length >= length;
  const start = bytes.toString('latin1', 0, 4);
  if (start === '\x89PNG' && isWhole(24)) {
    return { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) };
  }
  if (start === 'GIF8' && isWhole(10)) return { width: bytes.readUInt16LE(6), height: bytes.readUInt16LE(8) };
  if (!start.startsWith('\xFF\xD8')) return null;
  // A JPEG is a row of parts, each with its length. Those of a frame hold the size.
  for (let at = 2; isWhole(at + 9); at += 2 + bytes.readUInt16BE(at + 2)) {
    const kind = bytes[at + 1]!;
    const isFrame = kind >= 0xc0 && kind <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(kind);
    if (isFrame) return { width: bytes.readUInt16BE(at + 7), height: bytes.readUInt16BE(at + 5) };
  }
  return null;
}
