import { isUtf8 } from 'node:buffer';
import { isReadableName } from '#shared/git/readable-name.ts';
import { execGitBuffer, execGitStreaming, GIT_MUTATION_TIMEOUT_MS } from './git-command.ts';
import { createGitCancellation, type GitFailure } from './git-failure.ts';

/** For reads in the background. */
export const UNASKED = { optionalLocks: false, isolated: true } as const;

/** The names of all files of a huge project fit. */
const MAX_LIST_BYTES = 256 * 1024 * 1024;
/** A disk may have to wake up first, and a repository may be huge. */
const PATIENT = { timeout: GIT_MUTATION_TIMEOUT_MS, maxBytes: MAX_LIST_BYTES };

/**
 * What git answers, without the line breaks at its end; empty when it says that it cannot tell, or is not installed. Fails
 * when no answer comes, which is no "no": somebody's text may depend on it.
 */
export async function askGit(
  rootPath: string,
  args: readonly string[],
  signal?: AbortSignal,
): Promise<string> {
  try {
    const output = await execGitBuffer(rootPath, args, { ...UNASKED, ...PATIENT, signal });
    return output.toString().replace(/\n+$/, '');
  } catch (error) {
    throwIfGitStatusAborted(signal);
    const { code, killed }: Partial<GitFailure> = Object(error);
    if (killed || (typeof code !== 'number' && code !== 'ENOENT')) throw error;
    return '';
  }
}

/** The commit of the checkout; empty before the first one. */
export function findHead(rootPath: string, signal?: AbortSignal): Promise<string> {
  return askGit(rootPath, ['rev-parse', '--verify', '--quiet', 'HEAD'], signal);
}

/** What other commits are compared with: before the first commit, a tree without files. */
export async function findHeadOrEmptyTree(rootPath: string, signal?: AbortSignal): Promise<string> {
  const head = await findHead(rootPath, signal);
  return head || askGit(rootPath, ['hash-object', '-t', 'tree', '/dev/null'], signal);
}

/**
 * What git lists with "-z", since names can hold anything else, also space at their ends. Those in an old encoding are left
 * out: nobody could name them to git again. Fails when it cannot tell.
 */
export async function listWithGit(rootPath: string, args: readonly string[]): Promise<readonly string[]> {
  const output = await execGitBuffer(rootPath, args, { ...UNASKED, ...PATIENT });
  const names = output.toString().split('\0').filter(Boolean);
  return isUtf8(output) ? names : names.filter(isReadableName);
}

/**
 * Whether git lists anything, with "-z". Fails when it cannot tell: for whoever commits, conflicts and changes that seem not
 * to be there would be worse.
 */
export async function doesGitList(rootPath: string, args: readonly string[]): Promise<boolean> {
  const limits = { timeout: GIT_MUTATION_TIMEOUT_MS, recordLimit: 0 };
  const { stdout, didHitLimit } = await execGitStreaming(rootPath, args, { ...UNASKED, ...limits });
  return didHitLimit || stdout !== '';
}

export function throwIfGitStatusAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw createGitCancellation('Git status request was cancelled.');
}
