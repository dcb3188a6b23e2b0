import { open, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import { renameWithoutReplacing } from './rename-without-replacing.ts';
import { temporaryPathBeside } from './temporary-path.ts';

interface ReplaceSteps {
  /** Runs while the disk is busy with the new bytes. */
  whileFlushing?(): void;
  /** Runs at the last moment and prevents the replacement by failing. */
  beforeReplacing?(): Promise<void>;
}

/**
 * Replaces the file in one step: a reader, or whoever looks after a crash, finds the old bytes or the new ones, never
 * a mixture.
 */
export async function replaceFile(
  filePath: string,
  content: Uint8Array,
  permissions: number,
  { whileFlushing, beforeReplacing }: ReplaceSteps = {},
): Promise<void> {
  await prepareBeside(
    filePath,
    (temporary) => writeFlushed(temporary, content, permissions, whileFlushing),
    async (temporary) => {
      await beforeReplacing?.();
      await rename(temporary, filePath);
    },
  );
}

/** Creates the file with all its bytes at once. Fails with the code `EEXIST` when the name is taken. */
export async function createFile(filePath: string, content: Uint8Array): Promise<void> {
  await prepareBeside(
    filePath,
    (temporary) => writeFlushed(temporary, content),
    (temporary) => renameWithoutReplacing(temporary, filePath),
  );
}

async function prepareBeside(
  filePath: string,
  write: (temporary: string) => Promise<void>,
  publish: (temporary: string) => Promise<void>,
): Promise<void> {
  const temporary = temporaryPathBeside(filePath);
  try {
    await write(temporary);
    await publish(temporary);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
  await flushFolder(path.dirname(filePath));
}

async function writeFlushed(
  filePath: string,
  content: Uint8Array,
  permissions?: number,
  whileFlushing?: () => void,
): Promise<void> {
  const file = await open(filePath, 'wx', permissions);
  try {
    // The process's mask may have narrowed them. Drives with a fixed owner refuse; that must not prevent a save.
    const permitted = permissions === undefined ? null : file.chmod(permissions).catch(() => {});
    await file.writeFile(content);
    await permitted;
    const flushed = file.sync();
    whileFlushing?.();
    await flushed;
  } finally {
    await file.close();
  }
}

/** Makes a rename in the folder survive a power failure, where the platform can do that. */
async function flushFolder(folder: string): Promise<void> {
  const handle = await open(folder, 'r').catch(() => null);
  await handle?.sync().catch(() => {});
  await handle?.close().catch(() => {});
}
