import type { GitComparisonFileSummary, GitResourceStatus } from '#shared/git/workspace-git-status.ts';
import { throwIfGitStatusAborted, UNASKED } from '../ask-git.ts';
import { execGitStreaming } from '../git-command.ts';
import { gitStatusCodeToLabel } from './source-control-resource.ts';

export interface ChangedFile {
  readonly path: string;
  readonly oldPath: string | null;
  readonly status: GitResourceStatus;
}

const MAX_BYTES = 4 * 1024 * 1024;

/** What differs in the workspace between the two ends of a range; none when git cannot tell. */
export async function readChangedFiles(
  rootPath: string,
  range: string,
  signal: AbortSignal | undefined,
  wanted = Infinity,
): Promise<readonly ChangedFile[]> {
  const options = ['--name-status', '-z', '--relative', '--no-ext-diff', '--no-textconv'];
  try {
    const { stdout } = await withRenames((renames) =>
      execGitStreaming(rootPath, ['diff', ...options, renames, range, '--'], {
        ...UNASKED,
        signal,
        maxBytes: MAX_BYTES,
        recordLimit: wanted * 3, // a renamed file takes three
      }),
    );
    return parseNameStatus(stdout);
  } catch {
    throwIfGitStatusAborted(signal);
    return [];
  }
}

/**
 * A partial clone lacks the texts by which git finds files that were renamed and changed at once. Those that were only
 * renamed it finds without.
 */
export function withRenames<Result>(read: (renames: string) => Promise<Result>): Promise<Result> {
  return read('--find-renames').catch(() => read('--find-renames=100%'));
}

/** "M", "notes.md", "R100", "old.md", "new.md", each with its NUL. */
export function parseNameStatus(output: string): readonly ChangedFile[] {
  const files: ChangedFile[] = [];
  const records = output.split('\0').values();
  for (const code of records) {
    const letter = code.charAt(0);
    const oldPath = (/[RC]/.test(letter) && records.next().value) || null;
    const path = records.next().value;
    if (path) files.push({ path, oldPath, status: gitStatusCodeToLabel(letter) });
  }
  return files;
}

export function summarizeFiles(files: readonly ChangedFile[]): GitComparisonFileSummary {
  const count = (wanted: GitResourceStatus) => files.filter(({ status }) => status === wanted).length;
  return {
    total: files.length,
    added: count('added'),
    modified: count('modified'),
    deleted: count('deleted'),
    renamed: count('renamed'),
    copied: count('copied'),
    changed: count('changed'),
  };
}
