/*
 * Settles the text of a commit: a caller's string wins once trimmed, and a blank one or any other
 * type falls back to a subject built from the staged paths.
 */
import { listWithGit } from '../ask-git.ts';

/** The message that the user has written, or one that names what is staged. */
export async function normalizeCommitMessage(rootPath: string, message: unknown): Promise<string> {
  const written = typeof message === 'string' ? message.trim() : '';
  return written || buildDefaultCommitMessage(rootPath);
}

async function buildDefaultCommitMessage(rootPath: string): Promise<string> {
  return describeStagedPaths(
    await listWithGit(rootPath, ['diff', '--cached', '--name-only', '-z']).catch(() => []),
  );
}

export function describeStagedPaths(paths: readonly string[]): string {
  const [path] = paths;
  if (path === undefined) return 'Update workspace';
  // `docs/readme.md` alone gives "Update readme.md", while three paths give "Update 3 files".
  return paths.length === 1 ? `Update ${path.split('/').at(-1)}` : `Update ${paths.length} files`;
}
