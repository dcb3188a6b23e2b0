import path from 'node:path';
import { isKernelFolder } from '../files/kernel-folders.ts';
import { joinRelativePath, resolveExistingWorkspacePath } from '../files/path-policy.ts';
import { readEntries } from '../files/quick-reads.ts';
import { readRegularFile } from '../files/regular-file.ts';
import { isTemporaryName } from '../files/temporary-path.ts';
import { serializeWorkspaceWrite } from '../files/versioned-write.ts';

export interface ReviewText {
  /** Relative to the workspace root. */
  readonly path: string;
  readonly text: string;
}

/** What has been found in one look through folders. */
export interface ReviewTally {
  files: number;
  bytes: number;
  /** Also of what turned out to be no text; a folder or an empty file counts like a block of the disk. */
  bytesRead: number;
}

const MAX_SNAPSHOT_FILES = 2500;
const MAX_SNAPSHOT_TOTAL_BYTES = 16 * 1024 * 1024;
const MAX_SNAPSHOT_FILE_BYTES = 1024 * 1024;
/** A folder can hold a hundred thousand folders, and hardly a text in them. */
const MAX_BYTES_READ = 64 * 1024 * 1024;
const BLOCK_BYTES = 4096;

/** What programs make or fetch, and nobody looks through. */
const ignoredPathSegments: ReadonlySet<string> = new Set([
  '.git',
  '.hg',
  '.svn',
  '.next',
  '.turbo',
  '.cache',
  '.venv',
  '__pycache__',
  'build',
  'dist',
  'node_modules',
]);

export function isReviewed(relativePath: string): boolean {
  return relativePath.split('/').every(isReviewedName);
}

function isReviewedName(name: string): boolean {
  // A name with a backslash exists on some systems, but no workspace path can say it.
  return !ignoredPathSegments.has(name.toLowerCase()) && !isTemporaryName(name) && !name.includes('\\');
}

export function createReviewTally(): ReviewTally {
  return { files: 0, bytes: 0, bytesRead: 0 };
}

/** Whether a look through folders ends here, perhaps before it has seen everything. */
export function isFull({ files, bytes, bytesRead }: ReviewTally): boolean {
  return files >= MAX_SNAPSHOT_FILES || bytes >= MAX_SNAPSHOT_TOTAL_BYTES || bytesRead >= MAX_BYTES_READ;
}

/** The text of a file; null when there is none, or it is too long for a review. */
export async function readReviewText(rootPath: string, relativePath: string): Promise<string | null> {
  const filePath = await resolveExistingWorkspacePath(rootPath, relativePath).catch(() => null);
  return filePath === null ? null : readText(filePath, createReviewTally());
}

/** The texts of a folder with all that lies below it, or of a single file. Links are not followed. */
export async function* readReviewTexts(
  rootPath: string,
  relativePath: string,
  tally: ReviewTally,
): AsyncGenerator<ReviewText> {
  const entryPath = await resolveExistingWorkspacePath(rootPath, relativePath).catch(() => null);
  if (entryPath === null || isFull(tally)) return;
  const text = await readText(entryPath, tally);
  if (text === null) yield* readFolder(entryPath, relativePath, tally);
  else yield count({ path: relativePath, text }, tally);
}

async function* readFolder(
  folderPath: string,
  relativePath: string,
  tally: ReviewTally,
): AsyncGenerator<ReviewText> {
  tally.bytesRead += BLOCK_BYTES;
  for (const entry of await readEntries(folderPath)) {
    if (isFull(tally)) return;
    if (!isReviewedName(entry.name)) continue;
    const entryPath = path.join(folderPath, entry.name);
    const relativeEntryPath = joinRelativePath(relativePath, entry.name);
    if (entry.isDirectory() && !isKernelFolder(entryPath)) {
      yield* readFolder(entryPath, relativeEntryPath, tally);
    }
    if (!entry.isFile()) continue;
    const text = await readText(entryPath, tally);
    if (text !== null) yield count({ path: relativeEntryPath, text }, tally);
  }
}

function count(found: ReviewText, tally: ReviewTally): ReviewText {
  tally.files += 1;
  tally.bytes += found.text.length;
  return found;
}

async function readText(filePath: string, tally: ReviewTally): Promise<string | null> {
  const read = () => readRegularFile(filePath, MAX_SNAPSHOT_FILE_BYTES);
  const bytes = await serializeWorkspaceWrite(filePath, read).catch(() => null);
  tally.bytesRead += Math.max(bytes?.length ?? 0, BLOCK_BYTES);
  return bytes === null || bytes.includes(0) ? null : bytes.toString('utf8');
}
