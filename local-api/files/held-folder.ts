import { constants, type Dirent } from 'node:fs';
import { lstat, open, readdir, readlink, rm, rmdir, unlink, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { mapWithLimit } from '#shared/map-with-limit.ts';
import { foldPath } from './path-policy.ts';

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
  const held = `/proc/self/fd/${folder.fd}`;
  try {
    if (!(await liesAt(folder, parent))) {
      throw Object.assign(new Error(`ENOENT: no such folder, open '${parent}'`), { code: 'ENOENT' });
    }
    return await act(path.join(held, path.basename(realPath)));
  } catch (error) {
    if (error instanceof Error) error.message = error.message.replaceAll(held, parent); // people read it
    throw error;
  } finally {
    await folder.close();
  }
}

/** True where the system doesn't tell. On a memory stick, Linux spells each name like whoever has used it first. */
export async function liesAt({ fd }: FileHandle, place: string): Promise<boolean> {
  if (process.platform !== 'linux') return true;
  return foldPath(await readlink(`/proc/self/fd/${fd}`)) === foldPath(place);
}

/** For when another program puts something into a folder that is being emptied. */
const MAX_RETRIES = 3;
/** A disk takes several at once, which makes a large folder go many times as fast. */
const MAX_PARALLEL = 32;

/** Removes an entry with all it holds. A folder in it that becomes a link meanwhile is not followed. */
export async function removeHeld(heldPath: string): Promise<void> {
  if (process.platform !== 'linux') return rm(heldPath, { recursive: true, maxRetries: MAX_RETRIES });
  return (await lstat(heldPath)).isDirectory() ? removeFolder(heldPath, MAX_RETRIES) : unlink(heldPath);
}

/** Goes by the bytes of the names: those from old archives are often no valid text. */
async function removeFolder(heldPath: string | Buffer, retries: number): Promise<void> {
  const folder = await open(heldPath, OPEN_FOLDER);
  try {
    const held = Buffer.from(`/proc/self/fd/${folder.fd}/`);
    const entries = await readdir(held, { encoding: 'buffer', withFileTypes: true });
    const isFolder = (entry: Dirent<Buffer>) => entry.isDirectory();
    const placeOf = ({ name }: Dirent<Buffer>) => Buffer.concat([held, name]);
    const files = entries.filter((entry) => !isFolder(entry));
    await mapWithLimit(files, MAX_PARALLEL, (file) => unlink(placeOf(file)).catch(ignoreChange));
    for (const inner of entries.filter(isFolder)) {
      // oxlint-disable-next-line no-await-in-loop -- each level holds one open folder, not one for each entry
      await removeFolder(placeOf(inner), retries).catch(ignoreChange);
    }
  } finally {
    await folder.close();
  }
  await rmdir(heldPath).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOTEMPTY' || retries === 0) throw error;
    return removeFolder(heldPath, retries - 1);
  });
}

/** Something else has taken the entry's place, or nothing; a folder that is not empty yet is looked through again. */
function ignoreChange(error: NodeJS.ErrnoException): void {
  if (!['ENOENT', 'ENOTDIR', 'EISDIR', 'ELOOP'].includes(error.code!)) throw error;
}
