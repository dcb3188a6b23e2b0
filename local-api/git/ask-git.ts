import { execGit } from './git-command.ts';
import { createGitCancellation } from './git-failure.ts';

/** For reads in the background. */
export const UNASKED = { optionalLocks: false, isolated: true } as const;

/** What git answers, without the space around it; empty when it cannot tell. Only cancelling it fails. */
export async function askGit(
  rootPath: string,
  args: readonly string[],
  signal?: AbortSignal,
): Promise<string> {
  try {
    const { stdout } = await execGit(rootPath, args, { ...UNASKED, signal });
    return stdout.trim();
  } catch {
    throwIfGitStatusAborted(signal);
    return '';
  }
}

export function throwIfGitStatusAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw createGitCancellation('Git status request was cancelled.');
}
