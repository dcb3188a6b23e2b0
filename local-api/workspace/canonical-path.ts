import { realpath } from 'node:fs/promises';
import path from 'node:path';

/** The one form in which folder paths are compared: absolute, links resolved; the absolute path when there is no such folder. */
export async function canonicalizeWorkspacePath(folderPath: string): Promise<string> {
  const absolute = path.resolve(folderPath);
  return realpath(absolute).catch(() => absolute);
}
