import { constants } from 'node:fs';
import { lstat, open, readdir, readlink, rm, rmdir, unlink } from 'node:fs/promises';
import path from 'node:path';

const OPEN_FOLDER = constants.O_RDONLY | constants.O_DIRECTORY | constants.O_NOFOLLOW;

/**
 * Lets `act` reach an entry through its open folder, so that nothing which takes that folder's place meanwhile is read or
 * changed instead. `realPath` must hold no links. Only Linux has such a way; elsewhere `act` gets the path itself.
 */
export async function inHeldFolder<Result>(
  realPath: string,
  act: (heldPath: string) => Promise<Result>,
): Promise<Result> {
  if (process.platform !== 'linux') return act(realPath);
  const parent = path.dirname(realPath);
  const folder = await open(parent, OPEN_FOLDER);
  try {
    const held = `/proc/self/fd/${folder.fd}`;
    if ((await readlink(held)) !== parent) {
      throw Object.assign(new Error(`ENOENT: no such folder, open '${parent}'`), { code: 'ENOENT' });
    }
    return await act(path.join(held, path.basename(realPath)));
  } finally {
    await folder.close();
  }
}

/** For when another program puts something into a folder that is being emptied. */
const MAX_RETRIES = 3;

/** Removes an entry with all it holds. A folder in it that becomes a link meanwhile is not followed. */
export async function removeHeld(heldPath: string, retries = MAX_RETRIES): Promise<void> {
  if (process.platform !== 'linux') return rm(heldPath, { recursive: true, maxRetries: MAX_RETRIES });
  if (!(await lstat(heldPath)).isDirectory()) return unlink(heldPath);
  const folder = await open(heldPath, OPEN_FOLDER);
  try {
    const held = `/proc/self/fd/${folder.fd}`;
    // oxlint-disable-next-line no-await-in-loop -- each level holds one open folder, not one for each entry
    for (const name of await readdir(held)) await removeHeld(path.join(held, name));
  } finally {
    await folder.close();
  }
  await rmdir(heldPath).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOTEMPTY' || retries === 0) throw error;
    return removeHeld(heldPath, retries - 1);
  });
}
