import type { FileHandle } from 'node:fs/promises';
import { loadSystemCalls } from './system-calls.ts';

type ControlFile = (file: number, command: number, type: 'int', value: number) => number;

interface SystemCalls {
  readonly controlFile: ControlFile;
  readonly getError: () => number;
}

const [SET_SIGNAL, SET_LEASE] = [10, 1024];
const [READ_LEASE, NO_LEASE] = [0, 2];
const WOULD_BLOCK = 11;
/** Nobody minds it; the usual one would end the process. */
const URGENT_SIGNAL = 23;

let systemCalls: Promise<SystemCalls | null> | undefined;

/**
 * Whether somebody can write into the file, which is itself open for reading. Linux gives readers a lease on a file only
 * while nobody can. False where it does not tell, as of the files of other users.
 */
export async function isOpenForWriting({ fd }: FileHandle): Promise<boolean> {
  const calls = await (systemCalls ??= loadSystemCalls((library, getError) => ({
    controlFile: library.func('int fcntl(int file, int command, ...)'),
    getError,
  })));
  if (!calls) return false;
  const { controlFile, getError } = calls;
  controlFile(fd, SET_SIGNAL, 'int', URGENT_SIGNAL); // comes when somebody wants to write in the moment of the lease
  if (controlFile(fd, SET_LEASE, 'int', READ_LEASE) < 0) return getError() === WOULD_BLOCK;
  controlFile(fd, SET_LEASE, 'int', NO_LEASE);
  return false;
}
