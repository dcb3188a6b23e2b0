import path from 'node:path';
import { findTextEncoding } from '../files/decode-text.ts';
import { classifyLocalFile } from '../files/file-format-policy.ts';
import { MAX_EDITOR_BYTES } from '#shared/files/file-size-limits.ts';
import {
  normalizeEntryPath,
  parentOfRelativePath,
  resolveExistingWorkspacePath,
} from '../files/path-policy.ts';
import { readBeginning, readStatus } from '../files/quick-reads.ts';
import { failureOf } from '#shared/coded-error.ts';
import { decodeForeignText } from '#shared/files/foreign-text.ts';
import type { FolderOutline } from '#shared/files/workspace-file-records.ts';
import { findNames } from './workspace-nodes.ts';

/*
 * For whoever goes through a whole project: what many folders and files hold, in a few answers. Each answers the first of
 * what was asked for, as far as it has room, and always something.
 */

const PARALLEL_FOLDERS = 8;
const PARALLEL_FILES = 8;
/** The page takes longer than a frame to read a longer answer. */
const MAX_ANSWER_LENGTH = 256 * 1024;

/** Ends with the folder that brings the entries to `most`; of one that holds more, these are its first. */
export async function listFolders(
  rootPath: string,
  folderPaths: readonly unknown[],
  most: number,
): Promise<readonly FolderOutline[]> {
  const outlines: FolderOutline[] = [];
  let count = 0;
  for (let start = 0; start < folderPaths.length && count < most; start += PARALLEL_FOLDERS) {
    const folders = folderPaths.slice(start, start + PARALLEL_FOLDERS);
    // oxlint-disable-next-line no-await-in-loop -- the next ones may not be needed
    for (const outline of await Promise.all(folders.map((folder) => outlineFolder(rootPath, folder, most)))) {
      if (count >= most) break;
      outlines.push(outline);
      count += outline.entries.length;
    }
  }
  return outlines;
}

async function outlineFolder(rootPath: string, folderPath: unknown, most: number): Promise<FolderOutline> {
  try {
    const { names, moreFollow } = await findNames(
      await resolveExistingWorkspacePath(rootPath, folderPath),
      most,
    );
    const entries = names.map((entry) => ({
      name: entry.name,
      type: entry.isDirectory() ? 'folder' : classifyLocalFile(entry.name),
    }));
    return { entries, moreFollow };
  } catch (error) {
    return { entries: [], moreFollow: false, failure: failureOf(error) };
  }
}

/** Null for what is too long, holds no text or can't be read. */
export async function readTexts(
  rootPath: string,
  filePaths: readonly unknown[],
): Promise<readonly (string | null)[]> {
  const folders = new Map<string, Promise<string | null>>();
  function findFolder(folderPath: string): Promise<string | null> {
    const known =
      folders.get(folderPath) ?? resolveExistingWorkspacePath(rootPath, folderPath).catch(() => null);
    folders.set(folderPath, known);
    return known;
  }
  async function read(given: unknown): Promise<string | null> {
    const filePath = normalizeEntryPath(given);
    const folder = await findFolder(parentOfRelativePath(filePath));
    return folder === null ? null : readText(path.join(folder, path.posix.basename(filePath)));
  }

  const texts: (string | null)[] = [];
  const waiting = filePaths.entries();
  let length = 0;
  async function work(): Promise<void> {
    for (const [index, filePath] of waiting) {
      const text = await read(filePath);
      texts[index] = text;
      length += text?.length ?? 0;
      if (length > MAX_ANSWER_LENGTH) return;
    }
  }
  await Promise.all(Array.from({ length: PARALLEL_FILES }, work));
  return texts;
}

async function readText(filePath: string): Promise<string | null> {
  const status = await readStatus(filePath);
  if (!status?.isFile() || status.size > MAX_EDITOR_BYTES) return null;
  const bytes = await readBeginning(filePath, status.size);
  const encoding = bytes && findTextEncoding(bytes);
  return encoding && decodeForeignText(bytes, encoding);
}
