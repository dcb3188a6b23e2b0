import { readlinkSync, realpathSync } from 'node:fs';
import path from 'node:path';
import { allowMissing } from './allow-missing.ts';

/** Without links, also where the last parts don't exist yet: a link to nothing would be written through all the same. */
export function canonicalPath(file: string): string {
  const real = lookUp(() => realpathSync(file));
  const parent = path.dirname(file);
  if (real !== null || parent === file) return real ?? file;
  const folder = canonicalPath(parent);
  const place = path.join(folder, path.basename(file));
  const link = lookUp(() => readlinkSync(place));
  return link === null ? place : canonicalPath(path.resolve(folder, link));
}

function lookUp(read: () => string): string | null {
  try {
    return read();
  } catch (error) {
    return allowMissing(error as NodeJS.ErrnoException);
  }
}
