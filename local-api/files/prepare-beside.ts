import { open, rm, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { temporaryPathBeside } from './temporary-path.ts';

/**
 * Lets `prepare` make a file or a folder under a hidden name beside `targetPath` and publish it by a rename: what is
 * half made never has a name that someone could take for the whole. After a failure nothing is left of it.
 * `prepare` also gets the folder that is being opened, null where the platform opens none.
 */
export async function prepareBeside<Result>(
  targetPath: string,
  prepare: (temporaryPath: string, folder: Promise<FileHandle | null>) => Promise<Result>,
): Promise<Result> {
  const temporaryPath = temporaryPathBeside(targetPath);
  const folder = open(path.dirname(targetPath), 'r').catch(() => null);
  try {
    return await prepare(temporaryPath, folder);
  } catch (error) {
    // The second is how Linux finds the folder when somebody has renamed it meanwhile.
    for (const place of [path.dirname(temporaryPath), `/proc/self/fd/${(await folder)?.fd}`]) {
      const left = path.join(place, path.basename(temporaryPath));
      await rm(left, { recursive: true, force: true }).catch(() => {});
    }
    throw error;
  } finally {
    void (await folder)?.close().catch(() => {}); // nobody waits for it
  }
}
