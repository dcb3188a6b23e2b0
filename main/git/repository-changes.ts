import { GIT_MUTATION_TIMEOUT_MS } from '#local-api/git/git-command.ts';
import { recoverHalfStash } from '#local-api/git/stash/half-stash.ts';
import { recoverChangesAside } from '#local-api/git/stash/put-aside.ts';
import { repairIndex } from '#local-api/git/unfinished/repair-index.ts';
import { refreshGitIndex } from '#local-api/git/status/refresh-index.ts';
import {
  assertOwnCheckout,
  resolveGitRepositoryIdentity,
  type GitRepository,
} from '#local-api/git/repository-identity.ts';
import { getWorkspaceGitStatus } from '#local-api/git/status/workspace-git-status.ts';
import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import {
  repositoryLockKey,
  worktreeLockKey,
  type GitOperationCoordinator,
} from './git-operation-coordinator.ts';

/** What a change touches: one checkout, what all worktrees share, or both. */
export type LockDomain = 'worktree' | 'repository' | 'both';

/** Changes of repositories, one at a time for each. */
export interface RepositoryChanges {
  /** The signal tells that the application quits: whatever talks with a remote ends, the rest runs to its end. */
  run<Result>(
    rootPath: string,
    domain: LockDomain,
    change: (quitting: AbortSignal) => Promise<Result>,
  ): Promise<Result>;
  /** For what can wait for a better moment: null outside a repository, and while somebody else changes it. */
  tryRun<Result>(
    rootPath: string,
    change: (repository: GitRepository) => Promise<Result>,
  ): Promise<Result | null>;
  /** Nobody changes the checkout. A long push does not matter to those who look at it. */
  whenIdle(rootPath: string, signal: AbortSignal): Promise<void>;
  /** Waits like that, and sees to it that the next read is faster if this one was slow. */
  readStatus(rootPath: string, signal: AbortSignal): Promise<WorkspaceGitStatus>;
  /**
   * Once for each folder: the application, or the computer, may have ended in the middle of a change. Text that a pull has
   * put aside comes back as the repository's own filters want it, so only where the user has ever talked with a remote.
   */
  recover(rootPath: string, isTrusted: boolean): Promise<void>;
  /** Completes when no change is left halfway, or when one goes on without end. */
  quit(): Promise<void>;
}

const SLOW_READ_MS = 2_000;
/** A large project on a slow disk stays slow. */
const REFRESH_INTERVAL_MS = 10 * 60_000;

export function createRepositoryChanges(coordinator: GitOperationCoordinator): RepositoryChanges {
  let quitting = new AbortController();
  /** Changes of a folder are made in the order in which they were asked for, and a read sees those before it. */
  const arrivals = createKeyedQueue<string>();
  const recovered = new Set<string>();
  const lastRefreshes = new Map<string, number>();

  async function readKeys(rootPath: string) {
    const resolve = () => resolveGitRepositoryIdentity(rootPath);
    const identity = await arrivals.run(rootPath, resolve);
    const { gitDir, commonDir } = identity;
    return {
      identity,
      worktree: worktreeLockKey(gitDir ?? rootPath),
      repository: repositoryLockKey(commonDir ?? rootPath),
    };
  }

  async function run<Result>(
    rootPath: string,
    domain: LockDomain,
    change: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const { signal } = quitting;
    const { identity, worktree, repository } = await readKeys(rootPath);
    await assertOwnCheckout(identity);
    const keys = { worktree: [worktree], repository: [repository], both: [worktree, repository] }[domain];
    return coordinator.runAll(keys, () => {
      signal.throwIfAborted();
      return change(signal);
    });
  }

  async function tryRun<Result>(
    rootPath: string,
    change: (repository: GitRepository) => Promise<Result>,
  ): Promise<Result | null> {
    const repository = await resolveGitRepositoryIdentity(rootPath);
    if (!repository.repository) return null;
    const keys = [worktreeLockKey(repository.gitDir), repositoryLockKey(repository.commonDir)];
    return coordinator.tryRunAll(keys, () => change(repository));
  }

  async function recover(rootPath: string, isTrusted: boolean): Promise<void> {
    if (recovered.has(rootPath)) return;
    recovered.add(rootPath);
    const repository = await resolveGitRepositoryIdentity(rootPath);
    if (!repository.repository) return;
    const recovering = async () => {
      await repairIndex(repository);
      await recoverHalfStash(repository, isTrusted);
      if (isTrusted) await recoverChangesAside(repository);
    };
    await run(rootPath, 'both', recovering).catch((error: unknown) => {
      console.warn('Unable to bring back what a pull had put aside:', error); // it is in the stash
    });
  }

  async function whenIdle(rootPath: string, signal: AbortSignal): Promise<void> {
    await coordinator.whenIdle((await readKeys(rootPath)).worktree, { signal });
  }

  async function readStatus(rootPath: string, signal: AbortSignal): Promise<WorkspaceGitStatus> {
    await whenIdle(rootPath, signal);
    const start = performance.now();
    const status = await getWorkspaceGitStatus(rootPath, { signal });
    const isDue = start - (lastRefreshes.get(rootPath) ?? -Infinity) > REFRESH_INTERVAL_MS;
    if (status.isRepo && isDue && performance.now() - start > SLOW_READ_MS) {
      lastRefreshes.set(rootPath, start);
      void run(rootPath, 'worktree', () => refreshGitIndex(rootPath)).catch(() => {}); // it only saves time
    }
    return status;
  }

  return Object.freeze({
    run,
    tryRun,
    whenIdle,
    readStatus,
    recover,
    async quit() {
      quitting.abort();
      quitting = new AbortController(); // the application may stay after all
      await waitAtMost(coordinator.whenAllIdle(), GIT_MUTATION_TIMEOUT_MS, 'Git goes on.').catch(() => {
        // It ends with the application, whose next start brings back what was put aside.
      });
    },
  });
}
