import { open, readdir } from 'node:fs/promises';
import path from 'node:path';
import { mapWithLimit } from '#shared/map-with-limit.ts';

const PARALLEL_FLUSHES = 16;

/** Has the disk keep all files of a folder: a power cut must not leave a program that is there and does not run. */
export async function flushFiles(folder: string, signal: AbortSignal): Promise<void> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile());
  await mapWithLimit(files, PARALLEL_FLUSHES, async ({ parentPath, name }) => {
    signal.throwIfAborted(); // thousands of files take a minute on a slow disk
    const file = await open(path.join(parentPath, name), 'r');
    await file.sync().finally(() => file.close());
  });
  signal.throwIfAborted();
}
