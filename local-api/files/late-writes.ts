import { readlinkSync } from 'node:fs';
import { open, type FileHandle } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { codeOf } from '#shared/coded-error.ts';
import { MAX_EDITOR_BYTES } from '#shared/files/file-size-limits.ts';
import { joinTexts, mergeTexts } from '#shared/files/merge-texts.ts';
import { decodeText } from './decode-text.ts';
import { getFileMark, type FileMark } from './file-mark.ts';
import { isOpenForWriting } from './open-for-writing.ts';

/*
 * A save puts a new file in the place of the old one. A program that has the old one open, as logs are written, goes on
 * writing there, where nobody would ever find it. What it adds is brought to the new one, wherever that is moved; what it
 * writes anew, once it has closed the file: before, nobody knows whether that is all. Only Linux tells of such files.
 */

/** How the system calls the place of a file that lies nowhere any more. */
const REPLACED = / \(deleted\)$/;
/** Most programs are done within a moment; others go on for days. */
const [FIRST_PAUSE_MS, LONGEST_PAUSE_MS] = [10, 300];
/** Of a longer file only the end is known: what is added there is brought, but not what is written anew. */
const [MAX_KNOWN_BYTES, KNOWN_END_BYTES] = [MAX_EDITOR_BYTES, 4096];

/** Changes the text of a file in one step. Answers false when another program has written it meanwhile. */
export type ChangeText = (filePath: string, change: (text: string) => string) => Promise<boolean>;

/** By the old files that somebody writes into, those that have taken their places. */
const successors = new Map<FileHandle, FileHandle>();

/**
 * Looks after the file that a save has just replaced, and that held `content` then. The new one must stay where it is until
 * this completes, which does not take long.
 */
export async function bringLateWrites(
  replaced: FileHandle,
  content: Uint8Array,
  changeText: ChangeText,
): Promise<void> {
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
  void follow(old, content, changeText).catch(() => {}); // the disk may be gone
}

async function follow(old: FileHandle, content: Uint8Array, changeText: ChangeText): Promise<void> {
  let { length } = content;
  let known = endOf(Buffer.from(content.buffer, content.byteOffset, content.length));
  let seen: FileMark | null = null;
  try {
    let goesOn = true;
    for (let pauseMs = FIRST_PAUSE_MS; goesOn; pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS)) {
      const hasWriter = await isOpenForWriting(old);
      goesOn = hasWriter;
      const status = await old.stat({ bigint: true });
      const mark = getFileMark(status);
      if (!hasWriter || mark !== seen) {
        seen = mark;
        const written = await readFrom(old, length - known.length, Number(status.size));
        if (known.equals(written.subarray(0, known.length))) {
          const brought = await bring(successors.get(old)!, written.subarray(known.length));
          const isAll = known.length + brought === written.length;
          if (!isAll) [seen, goesOn] = [null, true]; // there may be room for the rest later
          length += brought;
          known = endOf(written.subarray(0, known.length + brought));
        } else if (known.length < length) {
          return;
        } else if (!hasWriter) {
          const isCutOff = written.equals(known.subarray(0, written.length)); // the program has died while writing
          goesOn = !isCutOff && !(await bringAnew(successors.get(old)!, known, written, changeText));
        }
      }
      if (goesOn) await delay(pauseMs, undefined, { ref: false });
    }
  } finally {
    const successor = successors.get(old)!;
    successors.delete(old); // first: a save that looks for it meanwhile would meet a closed one
    await successor.close();
    await old.close();
  }
}

async function readFrom(file: FileHandle, start: number, end: number): Promise<Buffer> {
  const buffer = Buffer.alloc(Math.max(end - start, 0));
  const { bytesRead } = await file.read(buffer, 0, buffer.length, start);
  return buffer.subarray(0, bytesRead);
}

function endOf(bytes: Buffer): Buffer {
  return bytes.length > MAX_KNOWN_BYTES ? bytes.subarray(-KNOWN_END_BYTES) : bytes;
}

/** Answers how much of it the disk has taken. */
async function bring(successor: FileHandle, added: Uint8Array): Promise<number> {
  if (added.length === 0) return 0;
  try {
    return (await successor.write(added)).bytesWritten;
  } catch (error) {
    if (['ENOSPC', 'EDQUOT'].includes(codeOf(error) ?? '')) return 0;
    throw error;
  }
}

/** Answers false when another program has written the new file meanwhile. What has been typed into it since stays. */
function bringAnew(
  successor: FileHandle,
  known: Uint8Array,
  written: Uint8Array,
  changeText: ChangeText,
): Promise<boolean> {
  const [before, after] = [decodeText(known), decodeText(written)];
  if (before === null || after === null) throw new Error('Only texts can be put together.');
  return changeText(
    placeOf(successor),
    (text) => mergeTexts(before, text, after) ?? joinTexts(before, text, after),
  );
}

const linkTo = ({ fd }: FileHandle): string => `/proc/self/fd/${fd}`;
const placeOf = (file: FileHandle): string => readlinkSync(linkTo(file));
