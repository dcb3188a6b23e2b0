/*
 * Remembers which page last saved which file, and with what version, so that the page can be left
 * out when that change is reported. `note` stores a save for two seconds under the file's
 * normalized path. `findCurrent` then reads the asked files again and names the page only where
 * the content on disk still has the saved version.
 */
import { MAX_LOCAL_FILE_BYTES } from '#shared/files/file-size-limits.ts';
import { normalizeEntryPath, resolveExistingWorkspacePath } from '#local-api/files/path-policy.ts';
import { readRegularFile } from '#local-api/files/regular-file.ts';
import { getWorkspaceFileVersion } from '#local-api/files/versioned-write.ts';

/** What windows have saved in a folder a moment ago: a window is not told of its own saves. */
export interface OwnSaves {
  note(path: string, save: { readonly senderId: number; readonly version: string }): void;
  /** Those of the paths whose file still holds what a window has saved there, with that window's page. */
  findCurrent(paths: readonly string[]): Promise<ReadonlyMap<string, number>>;
}

interface SavedFile {
  readonly senderId: number;
  readonly version: string;
  readonly expiresAt: number;
}

const WORKSPACE_INTERNAL_WRITE_TTL_MS = 2000;

export function createOwnSaves(rootPath: string): OwnSaves {
  const savedFiles = new Map<string, SavedFile>();

  function forgetExpired(): void {
    const now = performance.now();
    for (const [path, { expiresAt }] of savedFiles) if (expiresAt < now) savedFiles.delete(path);
  }

  async function isCurrent(path: string, { version }: SavedFile): Promise<boolean> {
    try {
      const filePath = await resolveExistingWorkspacePath(rootPath, path);
      return getWorkspaceFileVersion(await readRegularFile(filePath, MAX_LOCAL_FILE_BYTES)) === version;
    } catch {
      // A file that cannot be found or read counts as no longer the saver's, so the saver is told
      // of the change like all others.
      return false;
    }
  }

  return Object.freeze({
    note(path: string, save: { readonly senderId: number; readonly version: string }) {
      forgetExpired();
      const expiresAt = performance.now() + WORKSPACE_INTERNAL_WRITE_TTL_MS;
      // A later save of the same file replaces the earlier one. A page may say `./plan.md`, while
      // `findCurrent` looks paths up just as it gets them, so the key has to be normalized here.
      savedFiles.set(normalizeEntryPath(path), { ...save, expiresAt });
    },
    async findCurrent(paths: readonly string[]) {
      forgetExpired();
      const current = new Map<string, number>();
      for (const path of savedFiles.size === 0 ? [] : paths) {
        const saved = savedFiles.get(path);
        if (!saved) continue;
        // While the file is read, `note` may store a newer save for this path. An outdated entry
        // is deleted only if it is still the one that was checked, or the newer save would be
        // lost.
        if (await isCurrent(path, saved)) current.set(path, saved.senderId);
        else if (savedFiles.get(path) === saved) savedFiles.delete(path);
      }
      return current;
    },
  });
}
