import { recoverChangesAside } from '#local-api/git/put-aside.ts';
import { resolveGitRepositoryIdentity } from '#local-api/git/repository-identity.ts';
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
  /** Nobody changes the checkout. A long push does not matter to those who look at it. */
  whenIdle(rootPath: string, signal: AbortSignal): Promise<void>;
  /** Once for each folder: the application may have been killed in the middle of a pull. */
  recover(rootPath: string): Promise<void>;
  /** Completes when no change is left halfway. */
  quit(): Promise<void>;
}

export function createRepositoryChanges(coordinator: GitOperationCoordinator): RepositoryChanges {
  const quitting = new AbortController();
  const recovered = new Set<string>();

  async function readKeys(rootPath: string): Promise<{ worktree: string; repository: string }> {
    const { gitDir, commonDir } = await resolveGitRepositoryIdentity(rootPath);
    return {
      worktree: worktreeLockKey(gitDir ?? rootPath),
      repository: repositoryLockKey(commonDir ?? rootPath),
    };
  }

  async function run<Result>(
    rootPath: string,
    domain: LockDomain,
    change: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const { worktree, repository } = await readKeys(rootPath);
    const keys = { worktree: [worktree], repository: [repository], both: [worktree, repository] }[domain];
    return coordinator.runAll(keys, () => {
      quitting.signal.throwIfAborted();
      return change(quitting.signal);
    });
  }

  async function recover(rootPath: string): Promise<void> {
    if (recovered.has(rootPath)) return;
    recovered.add(rootPath);
    const repository = await resolveGitRepositoryIdentity(rootPath);
    if (!repository.repository) return;
    await run(rootPath, 'both', () => recoverChangesAside(repository)).catch((error: unknown) => {
      console.warn('Unable to bring back what a pull had put aside:', error); // it is in the stash
    });
  }

  return Object.freeze({
    run,
    whenIdle: async (rootPath: string, signal: AbortSignal) =>
      coordinator.whenIdle((await readKeys(rootPath)).worktree, { signal }),
    recover,
    quit() {
      quitting.abort();
      return coordinator.whenAllIdle();
    },
  });
}
