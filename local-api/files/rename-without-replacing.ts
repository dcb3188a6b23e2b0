import { access, constants, lstat, mkdir, open, rename, rm, rmdir } from 'node:fs/promises';
import path from 'node:path';
import { loadSystemCalls } from './system-calls.ts';

/** Answers whether it renamed. */
type NativeRename = (from: string, to: string) => Promise<boolean>;

const AT_FDCWD = -100;
const RENAME_NOREPLACE = 1;

/** Renames a file or a folder onto a free name. Fails with the code `EEXIST`, and changes nothing, when it is taken. */
export async function renameWithoutReplacing(from: string, to: string): Promise<void> {
  nativeRename ??= loadNativeRename();
  const native = to.includes('\0') ? null : await nativeRename; // it would take the name to end there
  // Not every system and not every disk has the native call. Where it fails for another reason, the long way names it.
  if (!(await native?.(from, to))) await renameOntoClaim(from, to);
}

/** An ordinary rename replaces what is there, so the name is first taken by something of our own. */
export async function renameOntoClaim(from: string, to: string): Promise<void> {
  const isFolder = (await lstat(from)).isDirectory();
  await access(path.dirname(from), constants.W_OK); // else others would see that file, and might write into it
  await (isFolder ? mkdir(to) : claimFile(to));
  try {
    // Windows and many a drive in a cloud rename no folder onto another, not even onto an empty one.
    if (isFolder) await rmdir(to);
    await rename(from, to);
  } catch (error) {
    await (isFolder ? rmdir(to) : removeClaim(to)).catch(() => {});
    throw (error as NodeJS.ErrnoException).code === 'ENOTEMPTY'
      ? Object.assign(new Error(`EEXIST: file already exists, rename '${from}' -> '${to}'`), {
          code: 'EEXIST',
        })
      : error;
  }
}

/** Many a drive in a cloud stores an empty file late, and then in the place of the one that has got its name. */
async function claimFile(filePath: string): Promise<void> {
  const file = await open(filePath, 'wx');
  // A full disk still has room for the name. Some say only at the end that they are full.
  await file.write('\n').catch(() => {});
  await file.close().catch(() => {});
}

async function removeClaim(filePath: string): Promise<void> {
  if ((await lstat(filePath)).size <= 1) await rm(filePath);
}

let nativeRename: Promise<NativeRename | null> | undefined;

function loadNativeRename(): Promise<NativeRename | null> {
  return loadSystemCalls((library) => {
    const renameat2 = library.func(
      'int renameat2(int fromFolder, str from, int toFolder, str to, unsigned int flags)',
    );
    return (from, to) =>
      new Promise((resolve) => {
        renameat2.async(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE, (error: unknown, result: number) =>
          resolve(!error && result === 0),
        );
      });
  });
}
