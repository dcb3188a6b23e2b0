import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { allowMissing } from '../files/allow-missing.ts';
import { readRegularFile } from '../files/regular-file.ts';
import { createFile } from '../files/replace-file.ts';
import type { GitRepository } from './repository-identity.ts';

/**
 * Remembers the one operation of several steps that is under way in a checkout, so that whoever comes after a crash can
 * finish it. Each kind of operation has a journal of its own.
 */
export interface GitOperationJournal<Entry> {
  /** Null when no operation is under way. Fails when nobody can tell. */
  read(repository: GitRepository): Promise<Entry | null>;
  /** Is on the disk before it completes. Fails when another operation is under way. */
  create(repository: GitRepository, entry: Entry): Promise<void>;
  clear(repository: GitRepository): Promise<void>;
}

const MAX_BYTES = 128 * 1024;

/** Git itself never looks at this folder, and each worktree has one. */
export function operationFolder({ gitDir }: GitRepository): string {
  return path.join(gitDir, 'marrovek');
}

/** `parse` fails for what is no entry. */
export function createGitOperationJournal<Entry>(
  fileName: string,
  parse: (value: unknown) => Entry,
): GitOperationJournal<Entry> {
  const pathOf = (repository: GitRepository) => path.join(operationFolder(repository), fileName);
  return Object.freeze({
    async read(repository: GitRepository) {
      const bytes = await readRegularFile(pathOf(repository), MAX_BYTES).catch(allowMissing);
      return bytes && parse(JSON.parse(bytes.toString()));
    },
    async create(repository: GitRepository, entry: Entry) {
      await mkdir(operationFolder(repository), { recursive: true, mode: 0o700 });
      await createFile(pathOf(repository), Buffer.from(`${JSON.stringify(entry, null, 2)}\n`));
    },
    clear: (repository: GitRepository) => rm(pathOf(repository), { force: true }),
  });
}
