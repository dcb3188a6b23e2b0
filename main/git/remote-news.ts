import { readFile, stat } from 'node:fs/promises';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import { fetchWorkspaceGit } from '#local-api/git/sync/fetch-remotes.ts';
import { resolveGitRepositoryIdentity } from '#local-api/git/repository-identity.ts';
import { isRecent } from '#shared/is-recent.ts';
import { repositoryLockKey, type GitOperationCoordinator } from './git-operation-coordinator.ts';

/**
 * Asks remotes for news while the user looks at a repository, without being asked. The configuration of a folder can
 * name programs that talking with a remote runs, so this happens only where the user has talked with one before.
 */
export interface RemoteNews {
  noteUse(rootPath: string): Promise<void>;
  /** The user has talked with a remote of the repository. */
  isTrusted(rootPath: string): Promise<boolean>;
  /**
   * Does nothing when it has just been done, or while others talk with the remote. Whoever turns to source control hears
   * sooner of what others have just done. Never fails.
   */
  fetchWhenDue(rootPath: string, isSoon?: boolean): Promise<void>;
}

const FETCH_INTERVAL_MS = 5 * 60_000;
const SOON_MS = 10_000;
const MAX_REPOSITORIES = 1000;

export function createRemoteNews(filePath: string, coordinator: GitOperationCoordinator): RemoteNews {
  const lastFetches = new Map<string, number>();
  let used = readUsed();

  async function readUsed(): Promise<readonly string[]> {
    try {
      const list: unknown = JSON.parse(await readFile(filePath, 'utf8'));
      return Array.isArray(list) ? list.filter((one) => typeof one === 'string') : [];
    } catch {
      return []; // then the user talks with the remote once more
    }
  }

  async function noteUse(rootPath: string): Promise<void> {
    const repository = await findRepository(rootPath);
    const known = await used;
    if (repository === null || known.includes(repository.name)) return;
    const list = [repository.name, ...known].slice(0, MAX_REPOSITORIES);
    used = Promise.resolve(list);
    await writeDurableFile(filePath, JSON.stringify(list)).catch((error: unknown) => {
      console.warn('Unable to remember the use of a remote:', error);
    });
  }

  async function fetchWhenDue(rootPath: string, isSoon = false): Promise<void> {
    const repository = await findRepository(rootPath);
    if (repository === null || !(await used).includes(repository.name)) return;
    const interval = isSoon ? SOON_MS : FETCH_INTERVAL_MS;
    if (isRecent(lastFetches.get(repository.name) ?? 0, interval)) return;
    lastFetches.set(repository.name, Date.now());
    await coordinator.tryRunAll([repositoryLockKey(repository.commonDir)], async (wanted) => {
      // There may be no network, and the user has not asked: a commit must not wait for the end of that.
      await fetchWorkspaceGit(rootPath, { isUnasked: true, signal: wanted }).catch(() => {});
      if (wanted.aborted) lastFetches.delete(repository.name);
    });
  }

  async function isTrusted(rootPath: string): Promise<boolean> {
    const repository = await findRepository(rootPath);
    return repository !== null && (await used).includes(repository.name);
  }

  return Object.freeze({ noteUse, isTrusted, fetchWhenDue });
}

/** Another repository that takes the same place later, such as one that was downloaded again, has another name. */
async function findRepository(
  rootPath: string,
): Promise<{ readonly name: string; readonly commonDir: string } | null> {
  const { commonDir } = await resolveGitRepositoryIdentity(rootPath);
  const status = commonDir && (await stat(commonDir, { bigint: true }).catch(() => null));
  return status ? { name: `${commonDir}:${status.ino}:${status.birthtimeNs}`, commonDir } : null;
}
