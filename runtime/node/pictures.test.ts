/*
 * Makes small pictures with sharp in a temporary folder and reads them back through readPicture.
 * What png() returns is measured by sharp again. The tests share one file name, so each picture
 * must be read before the next is written.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { crc32 } from 'node:zlib';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readPicture } from './pictures.ts';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'pictures-'));
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * The name ends in .png for JPEG and WebP bytes too, so it tells nothing about the format.
 */
const write = (bytes: Uint8Array | string) => {
  const file = path.join(folder, 'picture.png');
  writeFileSync(file, bytes);
  return file;
};
const green = { r: 0, g: 128, b: 0 };
const blank = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: green } });

test.each(['png', 'jpeg', 'webp'] as const)('cuts a PNG from a %s file', async (format) => {
  const red = await sharp({ create: { width: 40, height: 40, channels: 3, background: 'red' } })
    .png()
    .toBuffer();
  const both = blank(60, 40).composite([{ input: red, left: 0, top: 0 }]);
  const picture = await readPicture(write(await both.toFormat(format).toBuffer()));
  expect(picture).toMatchObject({ width: 60, height: 40 });

  // Red covers x 0 to 39, so this crop from 44 to 59 is green alone. 16 by 32 becomes 8 by 8,
  // stretched without regard to proportions.
  const png = await picture!.png({ x: 44, y: 4, width: 16, height: 32 }, { width: 8, height: 8 });
  const { format: made, width, height } = await sharp(png).metadata();
  expect({ made, width, height }).toEqual({ made: 'png', width: 8, height: 8 });
  const { dominant } = await sharp(png).stats();
  expect(dominant.g).toBeGreaterThan(dominant.r);
});

test('a photo lies as its camera says', async () => {
  // Orientation 6 is a quarter turn, so 60 by 40 must come out as 40 by 60.
  const sideways = await blank(60, 40).jpeg().withMetadata({ orientation: 6 }).toBuffer();
  expect(await readPicture(write(sideways))).toMatchObject({ width: 40, height: 60 });
});

test('what is no whole picture gives nothing', async () => {
  // Uncompressed, the first half still holds the header with the size; only the trial decoding
  // finds the rest missing.
  const png = await blank(500, 500).png({ compressionLevel: 0 }).toBuffer();
  for (const bytes of [
    'no picture',
    '',
    png.subarray(0, png.length / 2),
    '<svg xmlns="http://www.w3.org/2000/svg"/>',
  ]) {
    expect(await readPicture(write(bytes))).toBeNull();
  }
  // The file is opened outside the try block, so a missing one rejects instead of giving null.
  await expect(readPicture(path.join(folder, 'missing.png'))).rejects.toThrow('ENOENT');
});

test('a small file with too many pixels is measured, but never decoded', async () => {
  const png = await blank(2, 2).png().toBuffer();
  png.writeUInt32BE(20_000, 16); // the width and height in its first chunk, and the sum over that
  png.writeUInt32BE(6_000, 20);
  png.writeUInt32BE(crc32(png.subarray(12, 29)), 29);
  const picture = await readPicture(write(png));
  // 120 million pixels exceed the limit of 100 million, so readPicture skips its trial decoding
  // and png() is what fails.
  expect(picture).toMatchObject({ width: 20_000, height: 6_000 });
  await expect(picture!.png({ x: 0, y: 0, width: 9, height: 9 }, { width: 9, height: 9 })).rejects.toThrow(
    'pixel',
  );
});
