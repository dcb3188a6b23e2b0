import { readlinkSync, watch, type BigIntStats } from 'node:fs';
import { appendFile, open, readdir, readlink, stat, type FileHandle } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import type { KeyedQueue } from '#shared/keyed-queue.ts';
import { getFileMark, type FileMark } from './file-mark.ts';

/*
 * A save puts a new file in the place of the old one. A program that keeps the old one open, as logs are written, goes on
 * writing there, where nobody would ever find it: what it adds is brought to the new one. Only Linux tells of such files.
 */

interface Replaced {
  /** What the old file held. */
  readonly content: Uint8Array;
  readonly successor: FileMark;
}

/** How the system calls the place of a file that lies nowhere any more. */
const REPLACED = / \(deleted\)$/;
/** The system tells at once when nobody has a file open any more. */
const RELEASE_MS = 200;
const LOOK_MS = 300;
/** At the end of what is known of a file. Where they have changed, a program has written it anew. */
const COMPARED_BYTES = 4096;

/** By the paths of files, what the latest save has put there. */
const successors = new Map<string, FileMark>();

/** `inOrder` runs its work between the saves of a file. Closes the old one. */
export async function bringLateWrites(
  replaced: FileHandle,
  { content, successor }: Replaced,
  inOrder: KeyedQueue<string>['run'],
): Promise<void> {
  await using old = replaced;
  const place = readlinkSync(`/proc/self/fd/${old.fd}`); // at once: the next in order asks for the successor
  const filePath = place.replace(REPLACED, '');
  if (filePath === place) return;
  successors.set(filePath, successor);
  const status = await old.stat({ bigint: true });
  if (await isReleased(old)) return;

  let { length } = content;
  let end = content.subarray(-COMPARED_BYTES);

  /** Null when the program has written all of it anew. */
  async function takeAdded(file: FileHandle): Promise<Uint8Array | null> {
    const { size } = await file.stat();
    const read = Buffer.alloc(end.length + Math.max(size - length, 0));
    await file.read(read, 0, read.length, length - end.length);
    if (!read.subarray(0, end.length).equals(end)) return null;
    const added = read.subarray(end.length);
    length += added.length;
    end = read.subarray(-COMPARED_BYTES);
    return added;
  }

  for (;;) {
    const holder = await findHolder(place, status);
    if (holder === null) return;
    await using file = await open(holder, 'r');
    for (let isHeld = true; isHeld;) {
      await delay(LOOK_MS, undefined, { ref: false });
      isHeld = (await readlink(holder).catch(() => null)) === place;
      const added = await takeAdded(file);
      if (added === null) return;
      if (added.length > 0 && !(await inOrder(filePath, () => addToSuccessor(filePath, added)))) return;
    }
  }
}

/** False when somebody else has put another file there. */
async function addToSuccessor(filePath: string, added: Uint8Array): Promise<boolean> {
  const current = getFileMark(await stat(filePath, { bigint: true }));
  if (fileIdOf(current) !== fileIdOf(successors.get(filePath)!)) return false;
  await appendFile(filePath, added);
  return true;
}

/** Whether nobody else has the file open. Closes it. */
async function isReleased(file: FileHandle): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const watcher = watch(`/proc/self/fd/${file.fd}`, { persistent: false }, (kind) => {
    if (kind === 'rename') resolve(true);
  });
  watcher.on('error', () => resolve(false));
  const timer = setTimeout(resolve, RELEASE_MS, false).unref();
  await file.close();
  const isLast = await promise;
  clearTimeout(timer);
  watcher.close();
  return isLast;
}

/** Where another process of this user has the file open; null when none has. */
async function findHolder(place: string, { dev, ino }: BigIntStats): Promise<string | null> {
  for (const name of await readdir('/proc')) {
    if (!/^\d+$/.test(name) || Number(name) === process.pid) continue;
    const folder = `/proc/${name}/fd`;
    // Those of other users can't be read, and some have just ended.
    for (const number of await readdir(folder).catch(() => [])) {
      const handle = `${folder}/${number}`;
      if ((await readlink(handle).catch(() => null)) !== place) continue;
      const status = await stat(handle, { bigint: true }).catch(() => null);
      if (status?.ino === ino && status.dev === dev) return handle;
    }
  }
  return null;
}

/** The same for as long as the file exists, whatever it holds. */
const fileIdOf = (mark: FileMark): string => mark.split(':', 2).join(':');
