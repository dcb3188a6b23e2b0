import type { FileHandle } from 'node:fs/promises';
import { createTurns } from '#shared/turns.ts';
import { loadSystemCalls } from './system-calls.ts';

type AskDrive = (file: number) => Promise<void>;

const [EMPTY_PATH, FORCE_SYNC] = [0x1000, 0x2000];
const BASIC_STATS = 0x7ff;
/** Nobody reads it; the system only needs a place for its answer. */
const ANSWER = Buffer.alloc(256);

/** Only a few hundred system calls may wait at once, and others have to make theirs, too: those that save, for one. */
const inTurn = createTurns(64);

let systemCalls: Promise<AskDrive | null> | undefined;

/**
 * For a second or more, Linux believes what a drive in a network has said of a file. What others have written since would
 * end where the old text did. After this, the file's status is what the drive says now.
 */
export async function askDriveAnew({ fd }: FileHandle): Promise<void> {
  const ask = await (systemCalls ??= loadSystemCalls((library) => {
    const statx = library.func('int statx(int folder, str path, int flags, unsigned int mask, void *answer)');
    return (file) =>
      new Promise((resolve) => {
        statx.async(file, '', EMPTY_PATH | FORCE_SYNC, BASIC_STATS, ANSWER, () => resolve());
      });
  }));
  if (ask) await inTurn(() => ask(fd));
}
