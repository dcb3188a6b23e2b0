/*
 * Checks a list of dropped paths as a whole, then looks each one up on disk to report its name and
 * whether it is a file or a directory.
 */
import { stat } from 'node:fs/promises';
import path from 'node:path';
import type { TransferredEntry } from '#shared/files/resource-transfer-bridge.ts';

const MAX_DROPPED_RESOURCES = 32;

/** Says what was dropped from another application. The window gets no access to it. */
export async function inspectLocalResourceDrop(
  paths: unknown,
): Promise<{ readonly entries: readonly TransferredEntry[] }> {
  if (!Array.isArray(paths) || paths.length === 0 || paths.length > MAX_DROPPED_RESOURCES) {
    throw new TypeError('Between 1 and 32 dropped resource paths are required.');
  }
  if (!paths.every((entryPath) => typeof entryPath === 'string' && path.isAbsolute(entryPath))) {
    throw new TypeError('Dropped resource paths must be absolute.');
  }
  // Entries keep the order of the paths, and one path that cannot be read rejects the whole drop.
  return { entries: await Promise.all(paths.map(inspect)) };
}

async function inspect(entryPath: string): Promise<TransferredEntry> {
  // stat follows links, so a link has the type of its target but keeps its own path and name.
  const status = await stat(entryPath);
  if (!status.isFile() && !status.isDirectory()) {
    throw new Error('Dropped resources must be files or directories.');
  }
  const entryType = status.isDirectory() ? 'directory' : 'file';
  return { path: entryPath, name: path.basename(entryPath), entryType };
}
