import type { BigIntStats } from 'node:fs';
import { chmod, lstat, mkdir, open, readdir, rm, utimes, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { codedError } from '#shared/coded-error.ts';
import { mapWithLimit } from '#shared/map-with-limit.ts';
import { copyAttributes } from './file-attributes.ts';
import { explained } from './explained-failure.ts';
import { prepareBeside } from './prepare-beside.ts';
import { findData } from './find-data.ts';
import { liesAt } from './held-folder.ts';
import { openRegularFile } from './regular-file.ts';
import { isTemporaryName } from './temporary-path.ts';

/**
 * A copy is faithful: it refuses links, pipes, sockets and devices, and keeps all permissions. An import takes what
 * it can get: it leaves those out, and its owner may change everything, also what came from a read-only disk.
 */
type Manner = 'copy' | 'import';

/** What a copy of a file or folder will hold. */
interface WorkspaceTree {
  readonly manner: Manner;
  readonly source: Buffer;
  /** Each behind the folder that holds it. */
  readonly folders: { readonly below: Below; readonly status: BigIntStats }[];
  readonly files: Below[];
}

/**
 * The rest of a path behind that of the tree: empty for the tree itself, else beginning with a separator. In bytes, as
 * the names from old archives are often no valid text.
 */
type Below = Buffer;

/** The disk is asked for more while earlier answers are on their way. */
const FILES_AT_ONCE = 16;
const CHUNK_BYTES = 1024 * 1024;
/** The unit in which a disk tells how much room a file takes. */
const BLOCK_BYTES = 512n;
const MAX_READS_OF_CHANGING_FILE = 3;

const SOURCE_CHANGED = 'Copy source changed while it was being copied.';

/** Lists a file or a folder with all it holds. Fails when a copy may not hold some of it. */
export async function listWorkspaceTree(manner: Manner, sourcePath: string): Promise<WorkspaceTree> {
  const tree: WorkspaceTree = { manner, source: Buffer.from(sourcePath), folders: [], files: [] };
  await addEntry(tree, Buffer.alloc(0));
  return tree;
}

async function addEntry(tree: WorkspaceTree, below: Below): Promise<void> {
  const entry = Buffer.concat([tree.source, below]);
  const status = await explained('Unable to inspect copy source', lstat(entry, { bigint: true }));
  if (!status.isDirectory()) {
    if (isCopied(tree.manner, status)) tree.files.push(below);
    return;
  }
  tree.folders.push({ below, status });
  for (const child of await readdir(entry, { encoding: 'buffer', withFileTypes: true })) {
    if (isTemporaryName(child.name.toString())) continue; // half-written; perhaps a copy of this very folder
    const childBelow = Buffer.concat([below, Buffer.from(path.sep), child.name]);
    if (child.isDirectory()) await addEntry(tree, childBelow);
    else if (isCopied(tree.manner, child)) tree.files.push(childBelow);
  }
}

/** Copies the tree completely under a hidden name beside `targetPath` and only then lets `publish` rename it. */
export function copyWorkspaceTree<T>(
  tree: WorkspaceTree,
  targetPath: string,
  publish: (copyPath: string) => Promise<T>,
): Promise<T> {
  return prepareBeside(targetPath, async (copyPath) => {
    const copy = Buffer.from(copyPath);
    try {
      await copyEntries(tree, copy);
      return await publish(copyPath);
    } catch (error) {
      // Nothing can be removed from a read-only folder.
      for (const { below } of tree.folders) await chmod(Buffer.concat([copy, below]), 0o700).catch(() => {});
      throw error;
    }
  });
}

async function copyEntries({ manner, source, folders, files }: WorkspaceTree, copy: Buffer): Promise<void> {
  for (const { below, status } of folders) {
    await mkdir(Buffer.concat([copy, below]), permissionsFor('import', status));
  }
  await mapWithLimit(files, FILES_AT_ONCE, (below) =>
    copyFile(manner, Buffer.concat([source, below]), Buffer.concat([copy, below])),
  );
  // New children change a folder's times, and a read-only folder takes none. So folders come last, inner ones first.
  for (const { below, status } of folders.toReversed()) {
    // A link in its place would have let in files from elsewhere.
    const original = Buffer.concat([source, below]);
    if (!(await lstat(original)).isDirectory()) throw new Error(SOURCE_CHANGED);
    const folder = Buffer.concat([copy, below]);
    await copyFolderAttributes(original, folder).catch(() => {}); // not every platform opens folders
    await chmod(folder, permissionsFor(manner, status)).catch(() => {}); // drives with a fixed owner refuse
    await utimes(folder, status.atime, status.mtime).catch(() => {});
  }
}

async function copyFolderAttributes(original: Buffer, folder: Buffer): Promise<void> {
  await using from = await open(original, 'r');
  await using to = await open(folder, 'r');
  await copyAttributes(from, to);
}

function isCopied(manner: Manner, entry: Pick<BigIntStats, 'isFile' | 'isSymbolicLink'>): boolean {
  if (entry.isFile() || manner === 'import') return entry.isFile();
  if (entry.isSymbolicLink()) throw codedError('LINK_IN_FOLDER', 'Symbolic links cannot be copied.');
  throw new Error('Only files and folders can be copied.');
}

async function copyFile(manner: Manner, source: Buffer, target: Buffer): Promise<void> {
  for (let reads = 1; !(await copyUnchangedFile(manner, source, target)); reads += 1) {
    if (reads === MAX_READS_OF_CHANGING_FILE) throw new Error(SOURCE_CHANGED);
    await rm(target, { force: true });
  }
}

/** Answers false when another program wrote into the file meanwhile: the copy may then mix its old and new bytes. */
async function copyUnchangedFile(manner: Manner, source: Buffer, target: Buffer): Promise<boolean> {
  const from = await openRegularFile(source);
  try {
    // A folder on the way that is a link for a moment would let in a file from elsewhere.
    if (!(await liesAt(from, source.toString()))) return false;
    const before = await from.stat({ bigint: true });
    const permissions = permissionsFor(manner, before);
    const to = await open(target, 'wx', permissions);
    try {
      await copyBytes(from, to, before);
      await copyAttributes(from, to).catch(() => {});
      await to.chmod(permissions).catch(() => {});
      await to.utimes(before.atime, before.mtime).catch(() => {});
    } finally {
      await to.close();
    }
    const after = await from.stat({ bigint: true });
    return after.mtimeNs === before.mtimeNs && after.size === before.size;
  } finally {
    await from.close();
  }
}

/** What is a hole in the original stays one: a file of 1 TB may hold next to nothing, and its zeros would fill the disk. */
async function copyBytes(from: FileHandle, to: FileHandle, { size, blocks }: BigIntStats): Promise<void> {
  const hasHoles = blocks * BLOCK_BYTES < size;
  const chunk = Buffer.allocUnsafe(Math.min(Number(size) + 1, CHUNK_BYTES));
  let position = 0;
  for (;;) {
    if (hasHoles) position = (await findData(from, position)) ?? Number(size);
    const { bytesRead } = await from.read(chunk, 0, chunk.length, position);
    if (bytesRead === 0) break;
    for (let written = 0; written < bytesRead;) {
      const { bytesWritten } = await to.write(chunk, written, bytesRead - written, position);
      written += bytesWritten;
      position += bytesWritten;
    }
  }
  if (hasHoles) await to.truncate(position);
}

function permissionsFor(manner: Manner, status: BigIntStats): number {
  const permissions = Number(status.mode & 0o777n);
  if (manner === 'copy') return permissions;
  return permissions | (status.isDirectory() ? 0o700 : 0o600);
}
