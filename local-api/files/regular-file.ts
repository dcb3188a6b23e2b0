import { constants, type PathLike } from 'node:fs';
import { open, type FileHandle } from 'node:fs/promises';

const READ_REGULAR_FILE = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;

/**
 * Opens a file for reading that may have been replaced since it was looked at: it follows no link, and it does not
 * wait for the writer of a pipe.
 */
export async function openRegularFile(filePath: PathLike): Promise<FileHandle> {
  return (await openWithSize(filePath)).file;
}

async function openWithSize(filePath: PathLike): Promise<{ file: FileHandle; size: number }> {
  const file = await open(filePath, READ_REGULAR_FILE);
  try {
    const status = await file.stat();
    if (!status.isFile()) throw new Error('Selected path is not a regular file.');
    return { file, size: status.size };
  } catch (error) {
    await file.close();
    throw error;
  }
}

const COMPARED_BYTES = 256 * 1024;

/** Reads all parts at once: a save waits for it. */
export async function holdsBytes(filePath: PathLike, expected: Uint8Array): Promise<boolean> {
  const file = await open(filePath, READ_REGULAR_FILE);
  try {
    const parts: Promise<boolean>[] = [];
    for (let start = 0; start < expected.length; start += COMPARED_BYTES) {
      parts.push(holdsPart(file, start, expected.subarray(start, start + COMPARED_BYTES)));
    }
    const [{ size }, ...held] = await Promise.all([file.stat(), ...parts]);
    return size === expected.length && held.every(Boolean);
  } finally {
    await file.close();
  }
}

async function holdsPart(file: FileHandle, start: number, expected: Uint8Array): Promise<boolean> {
  const part = Buffer.allocUnsafeSlow(expected.length);
  const { bytesRead } = await file.read(part, 0, part.length, start);
  return bytesRead === part.length && part.equals(expected);
}

/** All bytes of a file, which must not be more than `maxBytes`. */
export async function readRegularFile(filePath: PathLike, maxBytes: number): Promise<Buffer<ArrayBuffer>> {
  const { file, size } = await openWithSize(filePath);
  try {
    return await readOpenFile(file, size, maxBytes);
  } finally {
    await file.close();
  }
}

/** The first `size` bytes, or fewer when it has become shorter meanwhile. */
export async function readOpenFile(
  file: FileHandle,
  size: number,
  maxBytes: number,
): Promise<Buffer<ArrayBuffer>> {
  if (size > maxBytes) throw new Error(`The file has more than ${maxBytes} bytes.`);
  const bytes = Buffer.allocUnsafeSlow(size);
  let length = 0;
  while (length < size) {
    const { bytesRead } = await file.read(bytes, length, size - length, length);
    if (bytesRead === 0) break;
    length += bytesRead;
  }
  return bytes.subarray(0, length);
}
