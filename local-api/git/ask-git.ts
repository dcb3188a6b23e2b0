import { isUtf8 } from 'node:buffer';
import { isReadableName } from '#shared/git/readable-name.ts';
import { execGit, execGitBuffer, execGitStreaming, GIT_MUTATION_TIMEOUT_MS } from './git-command.ts';
import { createGitCancellation } from './git-failure.ts';

/** For reads in the background. */
export const UNASKED = { optionalLocks: false, isolated: true } as const;

/** What git answers, without the line breaks at its end; empty when it cannot tell. Only cancelling it fails. */
export async function askGit(
  rootPath: string,
  args: readonly string[],
  signal?: AbortSignal,
): Promise<string> {
  try {
    const { stdout } = await execGit(rootPath, args, { ...UNASKED, signal });
    return stdout.replace(/\n+$/, '');
  } catch {
    throwIfGitStatusAborted(signal);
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

/** The names of all files of a huge project fit. */
const MAX_LIST_BYTES = 256 * 1024 * 1024;

/**
 * What git lists with "-z", since names can hold anything else, also space at their ends. Those in an old encoding are left
 * out: nobody could name them to git again. Fails when it cannot tell.
 */
export async function listWithGit(rootPath: string, args: readonly string[]): Promise<readonly string[]> {
  const limits = { timeout: GIT_MUTATION_TIMEOUT_MS, maxBytes: MAX_LIST_BYTES };
  const output = await execGitBuffer(rootPath, args, { ...UNASKED, ...limits });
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
