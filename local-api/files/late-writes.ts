import { readlinkSync } from 'node:fs';
import { open, type FileHandle } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { codeOf } from '#shared/coded-error.ts';
import { isOpenForWriting } from './open-for-writing.ts';

/*
 * A save puts a new file in the place of the old one. A program that has the old one open, as logs are written, goes on
 * writing there, where nobody would ever find it: what it adds is brought to the new one, wherever that is moved. Only
 * Linux tells of such files.
 */

/** How the system calls the place of a file that lies nowhere any more. */
const REPLACED = / \(deleted\)$/;
/** Most programs are done within a moment; others go on for days. */
const [FIRST_PAUSE_MS, LONGEST_PAUSE_MS] = [10, 300];
/** At the end of what is known of a file. Where they have changed, a program has written it anew. */
const COMPARED_BYTES = 4096;

/** By the old files that somebody writes into, those that have taken their places. */
const successors = new Map<FileHandle, FileHandle>();

/**
 * Looks after the file that a save has just replaced, and that held `content` then. The new one must stay where it is until
 * this completes, which does not take long.
 */
export async function bringLateWrites(replaced: FileHandle, content: Uint8Array): Promise<void> {
  const place = placeOf(replaced);
  const filePath = place.replace(REPLACED, '');
  if (filePath === place) return;
  for (const [old, successor] of successors) {
    if (placeOf(successor) !== place) continue;
    const next = await open(filePath, 'a');
    const isFollowed = successors.get(old) === successor;
    if (isFollowed) successors.set(old, next);
    await (isFollowed ? successor : next).close();
  }
  // In this order: whoever has closed it by now has written before.
  const hasWriter = await isOpenForWriting(replaced);
  if (!hasWriter && (await replaced.stat()).size === content.length) return;
  const successor = await open(filePath, 'a');
  const old = await open(linkTo(replaced), 'r');
  successors.set(old, successor);
  void follow(old, content).catch(() => {}); // the disk may be gone
}

async function follow(old: FileHandle, content: Uint8Array): Promise<void> {
  let { length } = content;
  let end = content.subarray(-COMPARED_BYTES);
  try {
    let hasWriter = true;
    for (let pauseMs = FIRST_PAUSE_MS; hasWriter; pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS)) {
      hasWriter = await isOpenForWriting(old);
      const { size } = await old.stat();
      const buffer = Buffer.alloc(end.length + Math.max(size - length, 0));
      const { bytesRead } = await old.read(buffer, 0, buffer.length, length - end.length);
      const read = buffer.subarray(0, bytesRead);
      if (!read.subarray(0, end.length).equals(end)) return;
      const added = read.subarray(end.length);
      const brought = added.length > 0 ? await bring(successors.get(old)!, added) : 0;
      if (brought < added.length) hasWriter = true; // there may be room for the rest later
      length += brought;
      end = read.subarray(0, end.length + brought).subarray(-COMPARED_BYTES);
      if (hasWriter) await delay(pauseMs, undefined, { ref: false });
    }
  } finally {
    const successor = successors.get(old)!;
    successors.delete(old); // first: a save that looks for it meanwhile would meet a closed one
    await successor.close();
    await old.close();
  }
}

/** Answers how much of it the disk has taken. */
async function bring(successor: FileHandle, added: Uint8Array): Promise<number> {
  try {
    return (await successor.write(added)).bytesWritten;
  } catch (error) {
    if (['ENOSPC', 'EDQUOT'].includes(codeOf(error) ?? '')) return 0;
    throw error;
  }
}

const linkTo = ({ fd }: FileHandle): string => `/proc/self/fd/${fd}`;
const placeOf = (file: FileHandle): string => readlinkSync(linkTo(file));
