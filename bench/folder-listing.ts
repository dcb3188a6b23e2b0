import { close, lstat, mkdtempSync, open, read, rmSync, writeFileSync } from 'node:fs';
import { opendir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { listFolderChildren } from '#local-api/workspace/workspace-nodes.ts';
import { median, type Figure } from './parts/figure.ts';

const FILES = 50_000;
const ROUNDS = 101;
const MOST = 1.5;

/** How long a user waits for the entries of a very large folder. */
export async function measure(): Promise<Figure> {
  const folder = mkdtempSync(path.join(tmpdir(), 'marrovek-bench-'));
  try {
    for (let number = 0; number < FILES; number += 1) {
      writeFileSync(path.join(folder, `note ${number}.md`), `# Note ${number}\n\nA line of text.\n`);
    }
    const { length } = await listFolderChildren(folder);
    const ours: number[] = [];
    const bare: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      ours.push(await time(() => listFolderChildren(folder)));
      bare.push(await time(() => callSystem(folder, length)));
    }
    const [value, limit] = [median(ours), median(bare)];
    return {
      name: `Listing of a folder of ${FILES} files`,
      unit: 'ms',
      value,
      limit: { value: limit, of: 'the bare system calls' },
      wanted: { text: `a ratio of at most ${MOST}`, reached: value / limit <= MOST },
    };
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

async function time(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/**
 * What the answer needs of the system: the names that it is chosen from, and of each file in it its status and its few bytes. The main
 * process must not wait for a disk, so these calls don't either.
 */
async function callSystem(folder: string, count: number): Promise<void> {
  const names: string[] = [];
  for await (const { name } of await opendir(folder, { bufferSize: 2000 })) names.push(name);
  await Promise.all(names.slice(0, count).map((name) => readSmallFile(path.join(folder, name))));
}

function readSmallFile(file: string): Promise<void> {
  return new Promise((resolve, reject) => {
    lstat(file, (noStatus, { size }) => {
      open(file, (notOpen, descriptor) => {
        read(descriptor, Buffer.allocUnsafe(size), 0, size, 0, (notRead) => {
          close(descriptor, (notClosed) => {
            const failure = noStatus ?? notOpen ?? notRead ?? notClosed;
            if (failure) reject(failure);
            else resolve();
          });
        });
      });
    });
  });
}
