import { rm } from 'node:fs/promises';
import path from 'node:path';
import { operationFolder } from '../journals/operation-folder.ts';
import type { GitRepository } from '../repository-identity.ts';
import type { AutoCommitEntry } from './journal.ts';

/** From here the commit is made, so that the checkout's own index stays the user's. */
export function temporaryIndexPath(repository: GitRepository, entry: AutoCommitEntry): string {
  return path.join(operationFolder(repository.gitDir), `auto-commit-index.${entry.operation_id}`);
}

/** Only once git has read it for the last time. */
export async function removeTemporaryIndex(repository: GitRepository, entry: AutoCommitEntry): Promise<void> {
  const indexFile = temporaryIndexPath(repository, entry);
  await Promise.all([indexFile, `${indexFile}.lock`].map((file) => rm(file, { force: true })));
}

export const AUTO_COMMIT_MARK = 'Marrovek-Auto-Commit: ';

/** Tells the commit from those that somebody else makes. */
export function trailerOf(entry: AutoCommitEntry): string {
  return AUTO_COMMIT_MARK + entry.operation_id;
}
