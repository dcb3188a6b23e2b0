import type { FileHandle } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { loadSystemCalls } from './system-calls.ts';

interface SystemCalls {
  readonly lockFile: (file: number, operation: number) => number;
  readonly getError: () => number;
}

const [TRY_TO_LOCK, UNLOCK] = [6, 8];
const WOULD_BLOCK = 11;
const RETRY_MS = 2;
/** On a busy computer a turn takes up to a quarter of a second. Others may lock a folder for hours, as scripts do. */
const MAX_WAIT_MS = 1_000;

let systemCalls: Promise<SystemCalls | null> | undefined;

/** Runs `act` while no other MarroVek on this computer does so in the same folder, where Linux can tell. */
export async function inTurn<Result>(folder: FileHandle | null, act: () => Promise<Result>): Promise<Result> {
  const calls = await (systemCalls ??= loadSystemCalls((library, getError) => ({
    lockFile: library.func('int flock(int file, int operation)'),
    getError,
  })));
  if (!folder || !calls) return act();
  const latest = Date.now() + MAX_WAIT_MS;
  const isTaken = () => calls.lockFile(folder.fd, TRY_TO_LOCK) < 0 && calls.getError() === WOULD_BLOCK;
  while (isTaken() && Date.now() < latest) await wait(RETRY_MS);
  try {
    return await act();
  } finally {
    calls.lockFile(folder.fd, UNLOCK);
  }
}
