import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';

/** Written when a build is complete: what it was made from. Absent while one runs and after one that failed. */
export const BUILD_RECORD = 'out/sources.txt';

/** Folders from which nothing gets into the application. */
const OTHER_FOLDERS = new Set(['node_modules', 'out', 'dist', 'e2e', 'bench']);

/** A digest of the names, sizes and times of all files that a build may read; quick enough for every start. */
export function describeSources() {
  const digest = createHash('sha1');
  addFolder('.');
  return digest.digest('hex');

  /** @param {string} folder */
  function addFolder(folder) {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      if (entry.name.startsWith('.') || /\.test\.tsx?$|\.md$/.test(entry.name)) continue;
      const place = path.join(folder, entry.name);
      if (entry.isDirectory()) {
        if (!OTHER_FOLDERS.has(place)) addFolder(place);
      } else if (entry.isFile()) {
        const { size, mtimeMs } = statSync(place);
        digest.update(`${place}\n${size} ${mtimeMs}\n`);
      }
    }
  }
}

/** What the present build was made from; null when there is none. */
export function readBuildRecord() {
  try {
    return readFileSync(BUILD_RECORD, 'utf8');
  } catch {
    return null;
  }
}

export function buildIsCurrent() {
  return existsSync('dist') && readBuildRecord() === describeSources();
}
