import { lstat, realpath } from 'node:fs/promises';
import path from 'node:path';
import type { AutoCommitOutcome } from '#shared/git/auto-commit.ts';
import type { GitRepository } from '../repository-identity.ts';
import { listUntrackedFiles } from '../changes/untracked-files.ts';
import { isSensitivePath } from './sensitive-path.ts';

const MAX_FILES = 100;
const MAX_TOTAL_BYTES = 10 * 1024 * 1024;

/**
 * The files of the folder that git does not know yet, by their paths from the top of the checkout; or why somebody
 * should look at them first.
 */
export async function findNewFiles({
  workspaceRoot,
  topLevel,
}: GitRepository): Promise<readonly string[] | AutoCommitOutcome> {
  const { files } = await listUntrackedFiles(workspaceRoot);
  const folder = path.relative(topLevel, await realpath(workspaceRoot)).replaceAll(path.sep, '/');
  const isInsideRepository = createNestedRepositoryCheck(topLevel);
  const newFiles: string[] = [];
  for (const name of files) {
    const file = path.posix.join(folder, name);
    if (await isInsideRepository(path.posix.dirname(file))) continue;
    newFiles.push(file);
    if (newFiles.length > MAX_FILES) return { commitId: null, reason: 'too-many-new-files' };
  }

  let totalBytes = 0;
  for (const file of newFiles) {
    if (isSensitivePath(file)) return { commitId: null, reason: 'sensitive-file', path: file };
    const status = await lstat(path.join(topLevel, file)).catch(() => null);
    if (!status) return { commitId: null, reason: 'content-changed' };
    if (!status.isFile()) return { commitId: null, reason: 'unsupported-file', path: file };
    totalBytes += status.size;
  }
  if (totalBytes > MAX_TOTAL_BYTES) return { commitId: null, reason: 'too-many-new-files' };
  return newFiles.length > 0 ? newFiles : { commitId: null, reason: 'no-new-files' };
}

/** Git passes over repositories in the folder, but not over a worktree whose repository has gone. */
function createNestedRepositoryCheck(topLevel: string): (folder: string) => Promise<boolean> {
  const known = new Map<string, Promise<boolean>>([['.', Promise.resolve(false)]]);
  function isInside(folder: string): Promise<boolean> {
    const answer =
      known.get(folder) ??
      lstat(path.join(topLevel, folder, '.git')).then(
        () => true,
        () => isInside(path.posix.dirname(folder)),
      );
    known.set(folder, answer);
    return answer;
  }
  return isInside;
}
