import { lstat, statfs } from 'node:fs/promises';
import path from 'node:path';
import { codedError } from '#shared/coded-error.ts';
import { mapWithLimit } from '#shared/map-with-limit.ts';
import { askGit, listWithGit, UNASKED } from './ask-git.ts';
import { execGit, GIT_MUTATION_TIMEOUT_MS } from './git-command.ts';

interface Writing {
  /** The commit that the files will be as; without one, they will be as they are staged. */
  readonly target?: string;
  /** Of all files that differ, only these. */
  readonly among?: readonly string[];
  /** Finds those that git stores before it writes any. */
  readonly findStored?: () => Promise<readonly string[]>;
}

/** With so much room, nobody has to wait for the sum. */
const PLENTY_BYTES = 2 * 1024 ** 3;
/** For what git notes of each change. */
const NOTES_BYTES = 256 * 1024;
/** ":100644 100644 <id> <id> M", before the path. The first id is that of the target. */
const DIFFERENCE = /^:\d+ \d+ (\w+) /;

/**
 * Fails when the files don't fit that git is about to write. It takes the present ones away first, and on a full disk it
 * would leave them missing or cut off.
 */
export async function assertRoomFor(
  rootPath: string,
  { target, among, findStored = async () => [] }: Writing,
): Promise<void> {
  const disk = await statfs(rootPath);
  const free = disk.bavail * disk.bsize;
  if (free > PLENTY_BYTES || disk.blocks === 0) return; // some network drives don't tell
  const args = ['diff', '--raw', '--no-abbrev', '--no-renames', '--ignore-submodules', '--relative', '-z'];
  const differences = listWithGit(rootPath, target === undefined ? args : [...args, target]);
  const records = await differences.catch(() => []); // whoever writes tells why
  const wanted = among && new Set(among);
  const written = records.flatMap((record, index) => {
    const id = DIFFERENCE.exec(record)?.[1];
    return id && (wanted?.has(records[index + 1]!) ?? true) ? id : [];
  });
  const index = await askGit(rootPath, ['rev-parse', '--git-path', 'index']);
  const files = [index, index, ...(await findStored())]; // the index is written anew beside itself, more than once
  const sizes = await Promise.all([
    readSizesOfVersions(rootPath, written),
    readSizesOfFiles(rootPath, files),
  ]);
  const needed = sizes.flat().reduce((sum, size) => sum + size, NOTES_BYTES);
  if (needed > free) throw codedError('ENOSPC', 'ENOSPC: no space left on device for what git would write');
}

async function readSizesOfVersions(rootPath: string, ids: readonly string[]): Promise<readonly number[]> {
  const options = { ...UNASKED, input: ids.join('\n'), timeout: GIT_MUTATION_TIMEOUT_MS };
  const reading = execGit(rootPath, ['cat-file', '--batch-check=%(objectsize)'], options);
  const { stdout } = await reading.catch(() => ({ stdout: '' })); // a partial clone may not have them yet
  return stdout.split('\n').map((size) => Number(size) || 0); // there is none of a new file
}

function readSizesOfFiles(rootPath: string, files: readonly string[]): Promise<readonly number[]> {
  return mapWithLimit(files, 32, async (file) => {
    const status = await lstat(path.resolve(rootPath, file)).catch(() => null);
    return status?.size ?? 0; // it may have been deleted
  });
}
