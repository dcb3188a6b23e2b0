import { chmod, lstat, readdir, rm } from 'node:fs/promises';
import path from 'node:path';

/** Lets nobody change the files by accident. */
export function sealTree(place: string): Promise<void> {
  return setRights(place, 0o500, 0o400);
}

/** Also one that was sealed, which can't be removed as it is. Does nothing when there is none. */
export async function removeTree(place: string): Promise<void> {
  await setRights(place, 0o700, 0o600);
  await rm(place, { recursive: true, force: true });
}

/** Follows no links. Drives without such rights refuse, which does no harm. */
async function setRights(place: string, forFolders: number, forFiles: number): Promise<void> {
  const status = await lstat(place).catch(() => null);
  if (status?.isFile()) await chmod(place, forFiles).catch(() => {});
  if (!status?.isDirectory()) return;
  await chmod(place, 0o700).catch(() => {});
  for (const name of await readdir(place)) await setRights(path.join(place, name), forFolders, forFiles);
  await chmod(place, forFolders).catch(() => {});
}
