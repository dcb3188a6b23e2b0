import { createHash } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { explained } from './explained-failure.ts';

export interface LocalWorkspaceIdentity {
  /** Absolute, every link resolved. */
  readonly canonicalPath: string;
  readonly fsIdentity: string;
  readonly workspaceInstanceId: string;
}

/** Tells folders apart by what the file system calls them, so that a renamed or moved folder stays the same one. */
export async function resolveLocalWorkspaceIdentity(folderPath: string): Promise<LocalWorkspaceIdentity> {
  const { canonicalPath, status } = await explained(
    'Unable to open folder',
    inspectFolder(path.resolve(folderPath)),
  );
  if (!status.isDirectory()) throw new Error('Selected path is not a folder.');
  const fsIdentity = createFileSystemIdentity(status, canonicalPath);
  return Object.freeze({
    canonicalPath,
    fsIdentity,
    workspaceInstanceId: createWorkspaceInstanceId(fsIdentity),
  });
}

interface FoundFolder {
  readonly canonicalPath: string;
  readonly status: BigIntStats;
}

const searches = new Map<string, Promise<FoundFolder>>();

/**
 * Follows all links to what lies at an absolute path. All who ask at the same time share one answer: a drive that no
 * longer answers keeps a thread for each call, and there would soon be none left for the other drives.
 */
export function inspectFolder(folderPath: string): Promise<FoundFolder> {
  const search = searches.get(folderPath) ?? inspect(folderPath).finally(() => searches.delete(folderPath));
  searches.set(folderPath, search);
  return search;
}

async function inspect(folderPath: string): Promise<FoundFolder> {
  const canonicalPath = await realpath(folderPath);
  // As whole numbers: some systems use all 64 bits, and neighbouring folders would round to one number.
  return { canonicalPath, status: await stat(canonicalPath, { bigint: true }) };
}

export function createFileSystemIdentity(
  { dev, ino }: Pick<BigIntStats, 'dev' | 'ino'>,
  canonicalPath: string,
): string {
  return ino > 0n ? `fs:${dev}:${ino}` : `path:${canonicalPath}`; // some network drives number nothing
}

export function createWorkspaceInstanceId(fsIdentity: string): string {
  return `wsi_${createHash('sha256').update(fsIdentity).digest('base64url').slice(0, 24)}`;
}
