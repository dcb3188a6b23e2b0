/*
 * Compares the application's versioned save with a bare write, flush and rename of the same
 * megabyte. Both take turns on one file in a temporary folder, so each save replaces what the
 * other has left there. The medians of the two series become the value and its limit.
 */
import { mkdtemp, open, readFile, realpath, rename, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { getWorkspaceFileVersion } from '#local-api/files/versioned-write.ts';
import { writeWorkspaceTextFile } from '#local-api/workspace/workspace-saves.ts';
import { median, type Figure } from './parts/figure.ts';

const MOST_TIMES = 1.5;
const ROUNDS = 200;
const TEXT_BYTES = 1024 * 1024;

/** A text is saved over the version that was edited; beside it, the same bytes take only the steps that no safe save can spare. */
export async function measure(): Promise<Figure> {
  const root = await realpath(await mkdtemp(path.join(tmpdir(), 'marrovek-bench-')));
  const filePath = path.join(root, 'notes.md');
  const text = 'x'.repeat(TEXT_BYTES);
  const saves: number[] = [];
  const bareSaves: number[] = [];
  try {
    // The first round reads the version of an existing file, so one has to be there before the
    // loop.
    await saveBarely(filePath, text);
    for (let round = 0; round < ROUNDS; round += 1) {
      // Read anew in each round because the bare save has replaced the file since, and read
      // outside the measured time.
      const expectedVersion = getWorkspaceFileVersion(await readFile(filePath));
      saves.push(await time(() => writeWorkspaceTextFile(root, 'notes.md', text, { expectedVersion })));
      bareSaves.push(await time(() => saveBarely(filePath, text)));
    }
  } finally {
    await rm(root, { recursive: true });
  }
  const value = median(saves);
  const bare = median(bareSaves);
  return {
    name: 'Versioned save of 1 MB',
    unit: 'ms',
    value,
    limit: { value: bare, of: 'write, flush, rename and folder flush' },
    wanted: { text: `at most ${MOST_TIMES} times that`, reached: value <= MOST_TIMES * bare },
  };
}

async function saveBarely(filePath: string, text: string): Promise<void> {
  const temporary = `${filePath}.tmp`;
  const file = await open(temporary, 'w');
  await file.writeFile(text);
  // Flushed before the rename, or a power cut could leave the final name on a file whose bytes
  // never reached the disk.
  await file.sync();
  await file.close();
  await rename(temporary, filePath);
  // The rename changes an entry of the folder, which needs a flush of its own to last.
  const folder = await open(path.dirname(filePath), 'r');
  await folder.sync();
  await folder.close();
}

async function time(action: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await action();
  return performance.now() - start;
}
