import { lstat, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { isSameOrInsidePath } from '#local-api/files/path-policy.ts';
import { readRegularFile } from '#local-api/files/regular-file.ts';

/** A file of a theme: where it is, and its path within the theme's folder, with forward slashes. */
export interface ThemeFile {
  readonly filePath: string;
  readonly relativePath: string;
}

/** What one theme is made of. */
export interface ThemeFiles {
  /** Finds what a file of the theme names. Links may lead to other files of the theme, never out of its folder. */
  find(specifier: string, importerPath?: string): Promise<ThemeFile>;
  has(name: string): Promise<boolean>;
  /** The text of a style sheet. All that one theme has may be only so long. */
  readCss(file: ThemeFile, complaint: string): Promise<string>;
  /** Whether a theme made of these files would come out the same today. */
  areUnchanged(): Promise<boolean>;
}

const MEBIBYTE = 1024 * 1024;
const MAX_CSS_BYTES = 2 * MEBIBYTE;
const MAX_THEME_CSS_BYTES = 4 * MEBIBYTE;
/** Pictures aside. A theme sets some hundred tokens, and the main process waits while they are compiled. */
const MAX_THEME_CSS_LENGTH = 64 * 1024;
const EMBEDDED_FILE = /data:[a-z/+.-]+(?:;[\w=-]+)*,[\w%/+=.~-]*/gi;

export function openThemeFiles(folderPath: string): ThemeFiles {
  const versions = new Map<string, string>();
  let cssBytes = 0;
  let cssLength = 0;

  async function note(filePath: string): Promise<void> {
    if (!versions.has(filePath)) versions.set(filePath, await readVersion(filePath));
  }

  async function has(name: string): Promise<boolean> {
    const filePath = path.join(folderPath, name);
    await note(filePath);
    return lstat(filePath).then(
      () => true,
      () => false,
    );
  }

  async function find(specifier: string, importerPath = ''): Promise<ThemeFile> {
    const root = await realpath(folderPath);
    const named = path.resolve(root, path.dirname(importerPath), specifier);
    assertInside(root, named);
    await note(named); // first: it may change while it is read
    const filePath = await realpath(named);
    assertInside(root, filePath);
    return { filePath, relativePath: path.relative(root, filePath).split(path.sep).join('/') };
  }

  async function readCss({ filePath }: ThemeFile, complaint: string): Promise<string> {
    const bytes = await readBounded(filePath, MAX_CSS_BYTES, complaint);
    const css = bytes.toString();
    cssBytes += bytes.length;
    cssLength += css.replaceAll(EMBEDDED_FILE, '').length;
    if (cssBytes > MAX_THEME_CSS_BYTES || cssLength > MAX_THEME_CSS_LENGTH) {
      throw new Error('Theme exceeds the aggregate CSS size limit.');
    }
    return css;
  }

  async function areUnchanged(): Promise<boolean> {
    const current = await Promise.all([...versions.keys()].map(readVersion));
    return [...versions.values()].every((version, index) => version === current[index]);
  }

  return Object.freeze({ has, find, readCss, areUnchanged });
}

/** The size is looked at first: a file that is too large never gets into memory. */
export async function readBounded(filePath: string, maxBytes: number, complaint: string): Promise<Buffer> {
  const info = await stat(filePath);
  if (!info.isFile() || info.size > maxBytes) throw new Error(complaint);
  return readRegularFile(filePath, maxBytes);
}

async function readVersion(filePath: string): Promise<string> {
  return stat(filePath).then(
    ({ ino, size, mtimeMs, ctimeMs }) => [ino, size, mtimeMs, ctimeMs].join(':'),
    () => 'missing',
  );
}

function assertInside(root: string, target: string): void {
  if (!isSameOrInsidePath(root, target)) throw new Error('Theme resource path escapes its package.');
}
