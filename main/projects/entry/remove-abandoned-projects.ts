import { lstat, readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { isTemporaryName } from '#local-api/files/temporary-path.ts';

/** Much longer than it may take to make a project. */
const ABANDONED_MS = 60 * 60 * 1000;

/** Whoever kills the application while it makes a project, or clones one, leaves a hidden folder behind. */
export async function removeAbandonedProjects(parentPath: string): Promise<void> {
  for (const name of await readdir(parentPath)) {
    if (!/^\.marrovek-(?:clone|template)-/.test(name) || !isTemporaryName(name)) continue;
    const stagingPath = path.join(parentPath, name);
    const { mtimeMs } = await lstat(stagingPath);
    if (Date.now() - mtimeMs > ABANDONED_MS) await rm(stagingPath, { recursive: true });
  }
}
