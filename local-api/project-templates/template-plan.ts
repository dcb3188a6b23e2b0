/*
 * Checks a list of files from which a folder will be made, and answers it with contents as bytes,
 * the folders it needs and a digest. Each path is first checked by itself and then, by a key
 * without case, against those before it; only when the whole list is read are files compared with
 * folders. The first fault throws, and nothing here touches the disk.
 */
import { createHash } from 'node:crypto';
import path from 'node:path';
import { isNameTooLong, isPortableName } from './portable-name.ts';

/** What a new folder will hold. It is data only: nothing in it can name a place elsewhere, or run. */
interface TemplatePlan {
  readonly files: readonly { readonly path: string; readonly content: string | Uint8Array }[];
  /** The file to show first. */
  readonly initialOpenPath: string | null;
}

export interface ValidatedTemplatePlan {
  readonly files: readonly { readonly path: string; readonly content: Uint8Array }[];
  /** Each behind the folder that holds it. */
  readonly directories: readonly string[];
  readonly initialOpenPath: string | null;
  /** Tells plans with other files or other contents apart. */
  readonly digest: string;
}

const MAX_FILES = 256;
const MAX_BYTES = 32 * 1024 * 1024;
const MAX_PATH_LENGTH = 1024; // UTF-16 code units
const MAX_SEGMENTS = 16;

/** Refuses a plan that some platform could not hold: there, "Notes" and "notes" may be one name. */
export function validateTemplatePlan({ files, initialOpenPath }: TemplatePlan): ValidatedTemplatePlan {
  if (files.length > MAX_FILES) throw new Error('Invalid template file count.');
  const fileKeys = new Set<string>();
  const directories = new Map<string, string>();
  let size = 0;
  const validated = files.map((file) => {
    const key = nameKey(requireRelativeTemplatePath(file.path));
    if (fileKeys.has(key)) throw new Error(`Conflicting template path: ${file.path}`);
    fileKeys.add(key);
    // Text becomes UTF-8 here, so the budget counts bytes: "é" takes two.
    const content = typeof file.content === 'string' ? Buffer.from(file.content) : file.content;
    size += content.length;
    if (size > MAX_BYTES) throw new Error('Template exceeds the local content budget.');
    for (const folder of foldersAbove(file.path)) {
      // Folders may repeat, but in one spelling: after "Docs/a.md", "docs/b.md" finds "Docs" under
      // the same key and is refused.
      const known = directories.get(nameKey(folder)) ?? folder;
      if (known !== folder) throw new Error(`Conflicting template directory: ${folder}`);
      directories.set(nameKey(folder), folder);
    }
    return { path: file.path, content };
  });
  // Waits for the last file, since "a" may come before or after "a/b.md": both orders leave the
  // key "a" in both collections.
  for (const [key, folder] of directories) {
    if (fileKeys.has(key)) throw new Error(`Conflicting template directory: ${folder}`);
  }
  if (initialOpenPath !== null && !files.some((file) => file.path === initialOpenPath)) {
    throw new Error('The template opening document must be a generated file.');
  }
  // Sorted by depth, "a" (1) comes before "a/b" (2), so folders can be made one after another.
  return {
    files: validated,
    directories: [...directories.values()].toSorted((a, b) => depthOf(a) - depthOf(b)),
    initialOpenPath,
    digest: digestPlan(validated, initialOpenPath),
  };
}

export function requireRelativeTemplatePath(value: string): string {
  if (value.length > MAX_PATH_LENGTH || value.includes('\\')) throw new Error('Invalid template path.');
  const segments = value.split('/');
  if (
    segments.length > MAX_SEGMENTS ||
    !segments.every((name) => isPortableName(name) && !isNameTooLong(name))
  ) {
    throw new Error(`Invalid template path: ${value}`);
  }
  return value;
}

function digestPlan(files: ValidatedTemplatePlan['files'], initialOpenPath: string | null): string {
  const digest = createHash('sha256').update(JSON.stringify({ initialOpenPath }));
  // Sorted, so that the order of the plan does not change the digest. No two paths are equal here,
  // so the comparison needs no zero.
  for (const file of files.toSorted((a, b) => (a.path < b.path ? -1 : 1))) {
    // The length tells where a content ends; without it, bytes could move from one file's content
    // into the next header unnoticed.
    digest.update(JSON.stringify([file.path, file.content.length])).update(file.content);
  }
  return digest.digest('hex');
}

/** "a" and "a/b" for "a/b/c.md". */
function foldersAbove(filePath: string): readonly string[] {
  const folder = path.posix.dirname(filePath);
  return folder === '.' ? [] : [...foldersAbove(folder), folder];
}

function depthOf(folder: string): number {
  return folder.split('/').length;
}

function nameKey(name: string): string {
  return name.normalize('NFC').toLowerCase();
}
