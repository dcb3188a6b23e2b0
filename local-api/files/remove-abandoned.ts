import { lstat, readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { isAlive } from '../programs/is-alive.ts';
import { getTemporaryNameOwner, isTemporaryName } from './temporary-path.ts';

/** On a shared drive, another machine may be writing: its processes can't be asked, but no file rests so long then. */
const FILE_MS = 60_000;
/** A folder may rest while a large one is copied or cloned into it. */
const FOLDER_MS = 60 * 60 * 1000;

/** Removes what processes that were killed have left half-written in a folder, as far as that is possible. */
export async function removeAbandoned(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  for (const name of names.filter(isTemporaryName)) {
    const left = path.join(folder, name);
    const status = await lstat(left).catch(() => null);
    if (!status || isAlive(getTemporaryNameOwner(name))) continue;
    if (Date.now() - status.mtimeMs < (status.isDirectory() ? FOLDER_MS : FILE_MS)) continue;
    await rm(left, { recursive: true, force: true }).catch(() => {}); // whoever looks next tries again
  }
}
