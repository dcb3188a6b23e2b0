import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGunzip, createZstdDecompress } from 'node:zlib';
import { extract, type Header } from 'tar-stream';

interface ArchiveLimits {
  readonly entries: number;
  /** Of all files together, unpacked. */
  readonly bytes: number;
}

const LIMITS: ArchiveLimits = { entries: 20_000, bytes: 1.5 * 1024 ** 3 };
const MAX_NAME_LENGTH = 4_096;
/** With the usual parts of 16 KB, unpacking takes twice as long. */
const PART_BYTES = 256 * 1024;

/**
 * Unpacks an archive, `.tar.zst` or `.tgz`, into an empty folder, without the one folder that all of it lies in. There may be nothing
 * in it but files and folders, and none may lead out; whoever calls removes what a failure leaves.
 */
export async function unpackArchive(
  file: string,
  folder: string,
  signal: AbortSignal,
  limits = LIMITS,
): Promise<void> {
  const archive = extract();
  const reading = pipeline(
    createReadStream(file, { highWaterMark: PART_BYTES }),
    (file.endsWith('.zst') ? createZstdDecompress : createGunzip)({ chunkSize: PART_BYTES }),
    archive,
    { signal },
  );
  reading.catch(() => {}); // it fails with the loop below, or after it
  const names = new Set<string>();
  let topFolder: string | undefined;
  let bytes = 0;
  try {
    for await (const entry of archive) {
      const { type, size, mode } = entry.header;
      const [top, ...inside] = readPlace(entry.header);
      topFolder ??= top;
      bytes += size;
      const name = inside.join('/');
      if (top !== topFolder || names.has(name)) throw new Error(`“${name}” has no place of its own.`);
      names.add(name);
      if (names.size > limits.entries || bytes > limits.bytes) throw new Error('The archive is too large.');

      const place = path.join(folder, ...inside);
      await mkdir(type === 'directory' ? place : path.dirname(place), { recursive: true });
      if (type === 'directory') entry.resume();
      else await pipeline(entry, createWriteStream(place, { flags: 'wx', mode: (mode & 0o777) | 0o600 }));
    }
    await reading;
    if (names.size === 0) throw new Error('The archive is empty.');
  } catch (error) {
    signal.throwIfAborted();
    throw error;
  }
}

/** The folders that lead to an entry, and its own name. */
function readPlace({ name, type }: Header): readonly string[] {
  const place = name.replace(/\/$/, '').split('/');
  const isSafe =
    name.length <= MAX_NAME_LENGTH &&
    !/[\\\0\r\n:]/.test(name) &&
    !place.some((part) => ['', '.', '..'].includes(part)) &&
    (type === 'directory' || (type === 'file' && place.length > 1));
  if (isSafe) return place;
  throw new Error(`“${name}” must not be in such an archive.`);
}
