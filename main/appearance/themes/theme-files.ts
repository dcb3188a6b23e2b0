import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { isSameOrInsidePath } from '#local-api/files/path-policy.ts';
import { readRegularFile } from '#local-api/files/regular-file.ts';

/** A file of a theme: where it is, and its path within the theme's folder, with forward slashes. */
export interface ThemeFile {
  readonly filePath: string;
  readonly relativePath: string;
}

/** Finds what a file of the theme names. Links may lead to other files of the theme, never out of its folder. */
export async function resolvePackageFile(
  packagePath: string,
  importerPath: string,
  specifier: string,
): Promise<ThemeFile> {
  const root = await realpath(packagePath);
  const named = path.resolve(root, path.dirname(importerPath), specifier);
  assertInside(root, named);
  const filePath = await realpath(named);
  assertInside(root, filePath);
  return { filePath, relativePath: path.relative(root, filePath).split(path.sep).join('/') };
}

/** The size is looked at first: a file that is too large never gets into memory. */
export async function readBounded(filePath: string, maxBytes: number, complaint: string): Promise<Buffer> {
  const info = await stat(filePath);
  if (!info.isFile() || info.size > maxBytes) throw new Error(complaint);
  return readRegularFile(filePath, maxBytes);
}

function assertInside(root: string, target: string): void {
  if (!isSameOrInsidePath(root, target)) throw new Error('Theme resource path escapes its package.');
}
