import { setTimeout as delay } from 'node:timers/promises';
import { withoutFolderPrograms } from './folder-programs.ts';
import { execGit, GIT_MUTATION_TIMEOUT_MS, type GitOptions, type GitOutput } from './git-command.ts';
import { readUserEnvironment } from './git-environment.ts';
import { getGitErrorOutput } from './git-failure.ts';
import { removeDeadLock } from './git-processes.ts';

/** How long a change waits for the user's terminal or an agent to finish theirs. */
const LOCK_PATIENCE_MS = 2_000;
const LOCK_RETRY_MS = 100;
/** Without a word from the other side. */
const GIT_NETWORK_TIMEOUT_MS = 60_000;

/** Nobody expects a window that asks for a password. */
export const NO_QUESTIONS = { GIT_ASKPASS: '', SSH_ASKPASS_REQUIRE: 'never' };

/**
 * Hooks and filters look for programs where the user's terminal finds them. Reading that can take seconds, so it begins
 * before the user asks for a change.
 */
export function prepareGitChanges(): void {
  readUserEnvironment().catch(() => {}); // the change tells why
}

export interface ChangeOptions extends Pick<GitOptions, 'endsWhenSilent' | 'indexFile'> {
  readonly paths?: readonly string[];
  /** For texts, which can be longer than a command line. */
  readonly input?: string;
  /** False for a command of several steps, of which a lock may stop any: it cannot simply be repeated. */
  readonly isOneStep?: boolean;
  /** It tidies up after an earlier change, perhaps as soon as the folder is open: nothing that the folder names runs. */
  readonly isUnasked?: boolean;
}

/** Changes a repository as the user has asked, with all the hooks and filters that it has. */
export async function changeGit(
  rootPath: string,
  args: readonly string[],
  { isOneStep = true, isUnasked = false, ...options }: ChangeOptions = {},
): Promise<GitOutput> {
  const filters = isUnasked ? await withoutFolderPrograms(rootPath, undefined) : [];
  const run = {
    ...options,
    isolated: isUnasked,
    timeout: GIT_MUTATION_TIMEOUT_MS,
    environment: await readUserEnvironment(),
  };
  const patience = performance.now() + LOCK_PATIENCE_MS;
  for (;;) {
    try {
      return await execGit(rootPath, [...filters, ...args], run);
    } catch (error) {
      // Git takes the locks before it changes anything, so nothing has happened yet.
      const lock = findLock(error);
      if (lock === null || performance.now() > patience) throw error;
      const mayRepeat = isOneStep && /(?:index|config)\.lock$/.test(lock);
      if (!(await removeDeadLock(rootPath, lock)) && !mayRepeat) throw error;
      await delay(LOCK_RETRY_MS);
    }
  }
}

/** The lock of somebody else that has stopped a command: its path, or its name among git's own files. */
export function findLock(error: unknown): string | null {
  const output = getGitErrorOutput(error);
  if (/could not lock config file .+: File exists/.test(output)) return 'config.lock';
  return /Unable to create '(.+\.lock)': File exists/.exec(output)?.[1] ?? null;
}

/** Talks with a remote for as long as it takes, if only something goes on. */
export async function exchangeWithRemote(
  rootPath: string,
  args: readonly string[],
  {
    signal,
    isUnasked = false,
  }: { readonly signal?: AbortSignal | undefined; readonly isUnasked?: boolean } = {},
): Promise<GitOutput> {
  const [command = '', ...rest] = args;
  return execGit(rootPath, [command, '--progress', ...rest], {
    timeout: GIT_NETWORK_TIMEOUT_MS,
    endsWhenSilent: true,
    signal,
    isolated: isUnasked,
    mayFetch: true,
    environment: {
      ...(await readUserEnvironment()),
      GIT_LFS_FORCE_PROGRESS: '1',
      ...(isUnasked && NO_QUESTIONS),
    },
  });
}
