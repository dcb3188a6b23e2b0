import type { FileHandle } from 'node:fs/promises';
import { loadSystemCalls } from './system-calls.ts';

/** Answers a place, or -1 when it fails. */
type Seek = (file: number, position: number, what: number) => Promise<number>;

const [DATA, HOLE] = [3, 4];

let seeking: Promise<Seek | null> | undefined;

/**
 * Where a file holds something again, from `position` on: there, or behind a hole. Null when only a hole is left. Where the
 * system doesn't tell, all counts as held. The file's own position moves.
 */
export async function findData({ fd }: FileHandle, position: number): Promise<number | null> {
  const seek = await (seeking ??= loadSeek());
  if (!seek) return position;
  const found = await seek(fd, position, DATA);
  if (found >= 0) return found;
  return (await seek(fd, position, HOLE)) === position ? null : position; // else it was the disk that failed
}

function loadSeek(): Promise<Seek | null> {
  return loadSystemCalls((library) => {
    const lseek = library.func('long lseek(int file, long position, int what)');
    return (...given) =>
      new Promise((resolve) => {
        lseek.async(...given, (error: unknown, found: number) => resolve(error ? -1 : found));
      });
  });
}
