import { open, rename, type FileHandle } from 'node:fs/promises';
import { prepareBeside } from './prepare-beside.ts';
import { renameWithoutReplacing } from './rename-without-replacing.ts';

interface ReplaceSteps {
  /** The system's number for the group that shares the file. */
  readonly group?: number;
  /** Runs while the disk is busy with the new bytes. */
  whileFlushing?(): void;
  /** Runs at the last moment and prevents the replacement by failing. */
  beforeReplacing?(): Promise<void>;
}

const UNCHANGED = -1;

/**
 * Replaces the file in one step: a reader, or whoever looks after a crash, finds the old bytes or the new ones, never
 * a mixture.
 */
export async function replaceFile(
  filePath: string,
  content: Uint8Array,
  permissions: number,
  steps: ReplaceSteps = {},
): Promise<void> {
  await prepareBeside(filePath, async (temporary, folder) => {
    await writeFlushed(temporary, content, permissions, steps);
    await steps.beforeReplacing?.();
    await rename(temporary, filePath);
    await flushFolder(await folder);
  });
}

/** Creates the file with all its bytes at once. Fails with the code `EEXIST` when the name is taken. */
export async function createFile(filePath: string, content: Uint8Array): Promise<void> {
  await prepareBeside(filePath, async (temporary, folder) => {
    await writeFlushed(temporary, content);
    await renameWithoutReplacing(temporary, filePath);
    await flushFolder(await folder);
  });
}

async function writeFlushed(
  filePath: string,
  content: Uint8Array,
  permissions?: number,
  { group = UNCHANGED, whileFlushing }: ReplaceSteps = {},
): Promise<void> {
  const file = await open(filePath, 'wx', permissions);
  try {
    // The process's mask may have narrowed them. Drives with a fixed owner refuse; that must not prevent a save.
    const permitted =
      permissions === undefined
        ? null
        : Promise.allSettled([file.chown(UNCHANGED, group), file.chmod(permissions)]);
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
async function flushFolder(folder: FileHandle | null): Promise<void> {
  await folder?.sync().catch(() => {});
}
