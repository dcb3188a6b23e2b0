import { readRegularFile } from '../../files/regular-file.ts';

/** The lists of a rebase have a line for each commit. */
const MAX_BYTES = 64 * 1024 * 1024;

/**
 * What a file among git's own says; empty without one. Whoever has packed the folder may have put a pipe there, and
 * nobody would ever write into that.
 */
export function readMark(filePath: string): Promise<string> {
  return readRegularFile(filePath, MAX_BYTES).then(
    (bytes) => bytes.toString(),
    () => '',
  );
}
