import { readlink, stat } from 'node:fs/promises';
import type { GitFileDiff } from '#shared/git/workspace-git-history.ts';
import { explained } from '../../files/explained-failure.ts';
import { MAX_EDITOR_BYTES } from '#shared/files/file-size-limits.ts';
import { resolveExistingWorkspacePath, resolveWorkspacePath } from '../../files/path-policy.ts';
import { readRegularFile } from '../../files/regular-file.ts';
import { showLines } from './git-patch.ts';

/** A file that git does not know yet: all of it is new. */
export async function buildUntrackedFileDiff(rootPath: string, relativePath: string): Promise<GitFileDiff> {
  const link = await readlink(resolveWorkspacePath(rootPath, relativePath)).catch(() => null);
  if (link !== null) return describeNewFile(relativePath, [link]); // git keeps where it leads, and so do its diffs
  const filePath = await resolveExistingWorkspacePath(rootPath, relativePath);
  const failure = 'Unable to read untracked file';
  const status = await explained(failure, stat(filePath));
  const isText = status.isFile() && status.size <= MAX_EDITOR_BYTES;
  const bytes = isText ? await explained(failure, readRegularFile(filePath, MAX_EDITOR_BYTES)) : null;
  return describeNewFile(relativePath, bytes && !bytes.includes(0) ? splitLines(bytes.toString()) : null);
}

/** As git counts them: a line break ends a line, and begins no other. */
function splitLines(text: string): readonly string[] {
  const lines = text.split(/\r?\n/);
  return lines.at(-1) === '' ? lines.slice(0, -1) : lines;
}

/** Without texts, it is binary or too long. */
function describeNewFile(relativePath: string, texts: readonly string[] | null): GitFileDiff {
  return {
    path: relativePath,
    oldPath: null,
    status: 'added',
    binary: texts === null,
    ...showLines((texts ?? []).map((text, index) => ({ kind: 'add', text, newLine: index + 1 }))),
    additions: texts?.length ?? null,
    deletions: texts && 0,
  };
}
