import type { BigIntStats } from 'node:fs';

/** The same after the file was moved, and another one after any change. */
export type FileMark = string;

export function getFileMark({ dev, ino, size, mtimeNs }: BigIntStats): FileMark {
  return `${dev}:${ino}:${size}:${mtimeNs}`;
}
