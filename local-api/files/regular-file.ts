import { constants, type PathLike } from 'node:fs';
import { open, type FileHandle } from 'node:fs/promises';

/**
 * Opens a file for reading that may have been replaced since it was looked at: it follows no link, and it does not
 * wait for the writer of a pipe.
 */
export async function openRegularFile(filePath: PathLike): Promise<FileHandle> {
  return (await openWithSize(filePath)).file;
}

async function openWithSize(filePath: PathLike): Promise<{ file: FileHandle; size: number }> {
  const file = await open(filePath, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  try {
    const status = await file.stat();
    if (!status.isFile()) throw new Error('Selected path is not a regular file.');
    return { file, size: status.size };
  } catch (error) {
    await file.close();
    throw error;
  }
}

const COMPARED_BYTES = 512 * 1024;

/** Needs no memory for the whole file. */
export async function holdsBytes(filePath: PathLike, expected: Uint8Array): Promise<boolean> {
  const { file, size } = await openWithSize(filePath);
  try {
    if (size !== expected.length) return false;
    const part = Buffer.allocUnsafeSlow(Math.min(size, COMPARED_BYTES));
    for (let start = 0; start < size;) {
      const { bytesRead } = await file.read(part, 0, Math.min(part.length, size - start), start);
      const end = start + bytesRead;
      if (bytesRead === 0 || part.compare(expected, start, end, 0, bytesRead) !== 0) return false;
      start = end;
    }
    return true;
  } finally {
    await file.close();
  }
}

/** All bytes of a file, which must not be more than `maxBytes`. */
export async function readRegularFile(filePath: PathLike, maxBytes: number): Promise<Buffer<ArrayBuffer>> {
  const { file, size } = await openWithSize(filePath);
  try {
    if (size > maxBytes) throw new Error(`The file has more than ${maxBytes} bytes.`);
    const bytes = Buffer.allocUnsafeSlow(size);
    let length = 0;
    while (length < size) {
      const { bytesRead } = await file.read(bytes, length, size - length);
      if (bytesRead === 0) break; // it became shorter meanwhile
      length += bytesRead;
    }
    return bytes.subarray(0, length);
  } finally {
    await file.close();
  }
}
