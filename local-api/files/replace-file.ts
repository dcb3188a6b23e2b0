import { readlinkSync, type Stats } from 'node:fs';
import { open, realpath, rename, stat, statfs, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { takeAttributes } from './file-attributes.ts';
import { getFileMark, type FileMark } from './file-mark.ts';
import { prepareBeside } from './prepare-beside.ts';
import { renameWithoutReplacing } from './rename-without-replacing.ts';
import { inTurn } from './turns-in-folder.ts';

interface ReplaceSteps {
  /** Only the superuser can leave a file to another user; everybody can leave it to the group that shares it. */
  readonly owner?: Pick<Stats, 'uid' | 'gid'>;
  /** Runs while the disk is busy with the new bytes. */
  whileFlushing?(): void;
  /** Runs at the last moment, perhaps twice, and prevents the replacement by failing. */
  beforeReplacing?(): Promise<void>;
  /**
   * What to look for on Linux in the moment of the replacement. It fails with the code `ENOENT` when somebody moves the
   * old file away: there would be two of it. It fails with the code `WORKSPACE_VERSION_CONFLICT` when somebody writes
   * into the old file, and puts it back: it would be gone with those words.
   */
  readonly notices?: 'moves' | 'moves and writes';
  /**
   * Gets the old file, still open, where something was to be noticed. `putBack` is what it held when that was put back:
   * whoever writes into it goes on there, and so does who has found the new one meanwhile, which comes here as well.
   */
  afterReplacing?(old: FileHandle, putBack?: Uint8Array): Promise<void>;
}

const UNCHANGED = -1;

export function versionConflict(): Error {
  const conflict = new Error('File changed outside MarroVek; resolve the conflict before saving your edits.');
  return Object.assign(conflict, { code: 'WORKSPACE_VERSION_CONFLICT' });
}

/**
 * Replaces the file in one step: a reader, or whoever looks after a crash, finds the old bytes or the new ones, never
 * a mixture.
 */
export async function replaceFile(
  filePath: string,
  content: Uint8Array,
  permissions: number,
  steps: ReplaceSteps = {},
): Promise<FileMark> {
  return prepareBeside(filePath, async (temporary, folder) => {
    const opening =
      steps.notices && process.platform === 'linux' ? open(filePath, 'r').catch(() => null) : null;
    const placeBefore = opening?.then(placeOf);
    try {
      const mark = await writeFlushed(temporary, content, permissions, steps, opening);
      const old = await opening;
      const isKept = old && (await keepsReplacedFiles(filePath));
      const before = steps.notices === 'moves and writes' && isKept ? await old.stat({ bigint: true }) : null;
      const replace = async () => {
        await steps.beforeReplacing?.();
        const isGone = before && (await old!.stat({ bigint: true })).nlink < before.nlink;
        if (isGone) await steps.beforeReplacing?.(); // another one may lie there since
        // A syncing program moves it away as well, and puts another one there, which must not get lost.
        const hasMoved = (await placeBefore) !== placeOf(old);
        if (hasMoved && (await isElsewhere(old, filePath))) throw movedAway(filePath);
        await rename(temporary, filePath);
      };
      await (steps.beforeReplacing ? inTurn(await folder, replace) : replace());
      const flushed = flushFolder(await folder);
      if (await isElsewhere(old, filePath)) {
        await takeBack(filePath, temporary, mark);
        throw movedAway(filePath);
      }
      await flushed;
      const isWritten = before && getFileMark(before) !== getFileMark(await old!.stat({ bigint: true }));
      const putBack = isWritten ? await old!.readFile() : undefined;
      if (putBack) {
        await using found = await open(filePath, 'r').catch(() => null);
        await writeFlushed(temporary, putBack, permissions, steps, opening);
        await rename(temporary, filePath);
        if (found) await steps.afterReplacing?.(found, content);
      }
      if (isKept) await steps.afterReplacing?.(old, putBack);
      if (putBack) throw versionConflict();
      return mark;
    } finally {
      void (await opening)?.close().catch(() => {}); // nobody waits for it
    }
  });
}

/** How Linux calls a drive that a program shows, as those in a cloud. */
const SHOWN_BY_PROGRAM = 0x65735546;

/** Such a program may know a file by its name alone: whoever has the old one open then reads and writes the new one. */
async function keepsReplacedFiles(filePath: string): Promise<boolean> {
  return (await statfs(path.dirname(filePath))).type !== SHOWN_BY_PROGRAM;
}

/** Only Linux tells where an open file lies. */
function placeOf(file: FileHandle | null): string | null {
  try {
    return file && readlinkSync(`/proc/self/fd/${file.fd}`);
  } catch {
    return null;
  }
}

/** A file that was replaced lies nowhere, or hidden on a network drive. */
async function isElsewhere(file: FileHandle | null, filePath: string): Promise<boolean> {
  const place = placeOf(file);
  if (place === null || / \(deleted\)$|\/\.[^/]*$/.test(place)) return false;
  const folder = await realpath(path.dirname(filePath)).catch(() => path.dirname(filePath));
  return place !== path.join(folder, path.basename(filePath));
}

function movedAway(filePath: string): Error {
  return Object.assign(new Error(`ENOENT: no such file, replace '${filePath}'`), { code: 'ENOENT' });
}

/** What another program has put there meanwhile stays. */
async function takeBack(filePath: string, temporary: string, mark: FileMark): Promise<void> {
  await rename(filePath, temporary);
  const isOurs = getFileMark(await stat(temporary, { bigint: true })) === mark;
  if (!isOurs) await renameWithoutReplacing(temporary, filePath);
}

/** Creates the file with all its bytes at once. Fails with the code `EEXIST` when the name is taken. */
export async function createFile(filePath: string, content: Uint8Array, permissions?: number): Promise<void> {
  await prepareBeside(filePath, async (temporary, folder) => {
    await writeFlushed(temporary, content, permissions);
    await renameWithoutReplacing(temporary, filePath);
    await flushFolder(await folder);
  });
}

async function writeFlushed(
  filePath: string,
  content: Uint8Array,
  permissions?: number,
  { owner, whileFlushing }: ReplaceSteps = {},
  replaced: Promise<FileHandle | null> | null = null,
): Promise<FileMark> {
  const file = await open(filePath, 'wx', permissions);
  const attributes = replaced?.then((old) => old && takeAttributes(file, old)).catch(() => {});
  try {
    // The process's mask may have narrowed them. Drives with a fixed owner refuse; that must not prevent a save.
    const permitted = Promise.allSettled([
      owner && file.chown(owner.uid, owner.gid).catch(() => file.chown(UNCHANGED, owner.gid)),
      permissions !== undefined && file.chmod(permissions),
    ]);
    await file.writeFile(content);
    await permitted;
    const flushed = Promise.all([file.stat({ bigint: true }), file.sync()]);
    whileFlushing?.();
    const [status] = await flushed;
    return getFileMark(status);
  } finally {
    await attributes;
    await file.close();
  }
}

/** Makes a rename in the folder survive a power failure, where the platform can do that. */
async function flushFolder(folder: FileHandle | null): Promise<void> {
  await folder?.sync().catch(() => {});
}
