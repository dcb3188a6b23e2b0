import type { Dirent, Stats } from 'node:fs';
import { lstat, opendir, stat } from 'node:fs/promises';
import path from 'node:path';
import { decodeText } from '../files/decode-text.ts';
import { explained } from '../files/explained-failure.ts';
import { classifyLocalFile, getMimeType, isLocalFilePreviewable } from '../files/file-format-policy.ts';
import { formatFileSize } from '../files/format-file-size.ts';
import { joinRelativePath, normalizeEntryPath, resolveExistingWorkspacePath } from '../files/path-policy.ts';
import { readBeginning, readStatus } from '../files/quick-reads.ts';
import { removeAbandoned } from '../files/remove-abandoned.ts';
import { isTemporaryName } from '../files/temporary-path.ts';
import { serializeWorkspaceWrite } from '../files/versioned-write.ts';
import type { WorkspaceNode } from '#shared/files/workspace-file-records.ts';

interface FoundEntry {
  readonly name: string;
  readonly absolutePath: string;
  readonly status: Stats;
}
type Preview = Pick<WorkspaceNode, 'preview' | 'content'>;

/** Unless more are asked for. Only these have a preview, so no listing opens more files at a time. */
const MAX_ENTRIES_PER_FOLDER = 500;
/** Of so many names the first are found before anybody notices. */
const MAX_NAMES_PER_FOLDER = 100_000;
const NAMES_PER_CALL = 2000;
/** A larger file has no preview. */
const MAX_PREVIEW_BYTES = 4096;
const MAX_PREVIEW_CHARACTERS = 1600;
const MAX_PREVIEW_LINES = 8;

const NO_PREVIEW: Preview = { preview: null, content: null };
const byName = new Intl.Collator(undefined, { sensitivity: 'base' });

/** The entries of a folder, folders first. Of a very large one these are the first, and the last of them says so. */
export async function listFolderChildren(
  rootPath: string,
  folderPath?: unknown,
  mostEntries: unknown = MAX_ENTRIES_PER_FOLDER,
): Promise<readonly WorkspaceNode[]> {
  const folder = await resolveExistingWorkspacePath(rootPath, folderPath);
  const status = await explained('Unable to read folder metadata', stat(folder));
  if (!status.isDirectory()) throw new Error('Selected path is not a folder.');

  const parentPath = normalizeEntryPath(folderPath);
  const most = Math.max(MAX_ENTRIES_PER_FOLDER, Math.min(Number(mostEntries) || 0, MAX_NAMES_PER_FOLDER));
  const find = () => findEntries(folder, most);
  // Some drives don't tell what an entry is. Node then looks at each, and fails when one has just gone.
  const { entries, moreFollow } = await explained('Unable to read folder', find().catch(find));
  const beginnings = await Promise.all(entries.slice(0, MAX_ENTRIES_PER_FOLDER).map(readSmallText));
  const nodes = entries.map((entry, index) => ({
    ...describeEntry(joinRelativePath(parentPath, entry.name), entry),
    ...createPreview(beginnings[index] ?? null),
  }));
  const sorted = nodes.toSorted((one, other) =>
    compareEntries(one, one.type === 'folder', other, other.type === 'folder'),
  );
  return moreFollow ? [...sorted.slice(0, -1), { ...sorted.at(-1)!, moreFollow }] : sorted;
}

function compareEntries(
  one: { readonly name: string },
  isFolder: boolean,
  other: { readonly name: string },
  isOtherFolder: boolean,
): number {
  return Number(isOtherFolder) - Number(isFolder) || byName.compare(one.name, other.name);
}

/** One entry without its neighbours and its text; null when there is certainly none. */
export async function resolveWorkspaceNode(
  rootPath: string,
  relativePath: unknown,
): Promise<WorkspaceNode | null> {
  const entryPath = normalizeEntryPath(relativePath);
  if (!entryPath) throw new Error('Workspace root is not a document.');
  let absolutePath: string;
  try {
    absolutePath = await resolveExistingWorkspacePath(rootPath, entryPath);
  } catch (error) {
    if (!isMissing(Object(error))) throw error;
    await resolveExistingWorkspacePath(rootPath); // a drive that is gone says nothing about its entries
    return null;
  }
  const status = await explained('Unable to read workspace entry metadata', lstat(absolutePath));
  const namedPath = takeNamesOnDisk(entryPath, absolutePath);
  return describeEntry(namedPath, { name: path.posix.basename(namedPath), absolutePath, status });
}

/**
 * Where letter case does not count, one file has many spellings, and must not be opened as several documents. An entry
 * that was reached through a link keeps the path that leads there.
 */
function takeNamesOnDisk(entryPath: string, absolutePath: string): string {
  const onDisk = absolutePath.slice(-entryPath.length).replaceAll('\\', '/');
  return onDisk.toLowerCase() === entryPath.toLowerCase() ? onDisk : entryPath;
}

function isMissing({ cause }: { readonly cause?: { readonly code?: string } }): boolean {
  return cause?.code === 'ENOENT' || cause?.code === 'ENOTDIR';
}

/** What a folder holds, without a look at any of it. */
export async function findNames(
  folder: string,
  most: number,
): Promise<{ readonly names: readonly Dirent[]; readonly moreFollow: boolean }> {
  const names: Dirent[] = [];
  const unreadable = new Set<string>();
  let hasTemporary = false;
  for await (const entry of await opendir(folder, { bufferSize: NAMES_PER_CALL })) {
    // A backslash separates in every path: the entry could not be named, and its path would name another one.
    if (entry.isSymbolicLink() || entry.name.includes('\\')) continue;
    if (isTemporaryName(entry.name)) {
      hasTemporary = true;
      continue;
    }
    // Names from old archives are often no valid text, and then read alike. Each may stand in a list only once.
    if (unreadable.has(entry.name)) continue;
    if (entry.name.includes('\uFFFD')) unreadable.add(entry.name);
    names.push(entry);
    if (names.length === MAX_NAMES_PER_FOLDER) break;
  }
  if (hasTemporary) void removeAbandoned(folder);
  const moreFollow = names.length > most;
  return { names: moreFollow ? takeFirstEntries(names, most) : names, moreFollow };
}

async function findEntries(
  folder: string,
  most: number,
): Promise<{ readonly entries: readonly FoundEntry[]; readonly moreFollow: boolean }> {
  const { names, moreFollow } = await findNames(folder, most);
  const named = names.map(({ name }) => ({ name, absolutePath: path.join(folder, name) }));
  const statuses = await Promise.all(named.map(({ absolutePath }) => readStatus(absolutePath)));
  const entries = named.flatMap((entry, index) => {
    const status = statuses[index];
    return status && !status.isSymbolicLink() ? [{ ...entry, status }] : []; // some may have vanished meanwhile
  });
  return { entries, moreFollow: moreFollow && entries.length > 0 };
}

/** Sorts a part at a time, and of each part only what comes before the last one taken, which takes a third of the time. */
function takeFirstEntries(names: readonly Dirent[], most: number): readonly Dirent[] {
  const compare = (one: Dirent, other: Dirent) =>
    compareEntries(one, one.isDirectory(), other, other.isDirectory());
  let first: Dirent[] = [];
  for (let start = 0; start < names.length; start += most) {
    const last = first.at(-1);
    const part = names.slice(start, start + most);
    first.push(...(last ? part.filter((entry) => compare(entry, last) < 0) : part));
    first = first.toSorted(compare).slice(0, most);
  }
  return first;
}

function describeEntry(relativePath: string, { name, absolutePath, status }: FoundEntry): WorkspaceNode {
  const isFolder = status.isDirectory();
  const seconds = Math.floor(status.mtimeMs / 1000);
  return {
    id: relativePath,
    name,
    path: relativePath,
    type: isFolder ? 'folder' : classifyLocalFile(absolutePath),
    mimeType: isFolder ? null : getMimeType(absolutePath),
    size: isFolder ? null : formatFileSize(status.size),
    modified: Number.isFinite(seconds) ? String(seconds) : null,
    preview: null,
    content: null,
    children: null,
  };
}

async function readSmallText({ absolutePath, status }: FoundEntry): Promise<Uint8Array | null> {
  const isSmall = status.isFile() && status.size <= MAX_PREVIEW_BYTES;
  if (!isSmall || !isLocalFilePreviewable(absolutePath)) return null;
  return serializeWorkspaceWrite(absolutePath, () => readBeginning(absolutePath, status.size));
}

function createPreview(beginning: Uint8Array | null): Preview {
  const text = beginning && decodeText(beginning);
  if (!text) return NO_PREVIEW;
  const content = text.slice(0, MAX_PREVIEW_CHARACTERS);
  const lines = content.split('\n').map((line) => line.trim());
  const preview = lines.filter(Boolean).slice(0, MAX_PREVIEW_LINES).join('\n');
  return { preview: preview || null, content };
}
