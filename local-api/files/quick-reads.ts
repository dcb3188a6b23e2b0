import { close, constants, lstat, open, read, readdir, type Dirent, type Stats } from 'node:fs';

/*
 * For hundreds of small files at once. They are written with callbacks, since a promise for every call takes longer
 * than the call, and answer null where a file cannot be read.
 */

export function readStatus(entryPath: string): Promise<Stats | null> {
  return new Promise((resolve) => {
    lstat(entryPath, (failure, status) => resolve(failure ? null : status));
  });
}

/** None when the folder has gone, or is not for us to read. */
export function readEntries(folderPath: string): Promise<readonly Dirent[]> {
  return new Promise((resolve) => {
    readdir(folderPath, { withFileTypes: true }, (failure, entries) => resolve(failure ? [] : entries));
  });
}

/** At most `size` bytes. Follows no link, and does not wait for the writer of a pipe. */
export function readBeginning(filePath: string, size: number): Promise<Uint8Array | null> {
  const flags = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;
  return new Promise((resolve) => {
    open(filePath, flags, (openFailure, file) => {
      if (openFailure) {
        resolve(null);
        return;
      }
      read(file, Buffer.allocUnsafe(size), 0, size, 0, (readFailure, length, bytes) => {
        close(file, () => resolve(readFailure ? null : bytes.subarray(0, length)));
      });
    });
  });
}
