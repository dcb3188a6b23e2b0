/*
 * Keeps the branch graph, the selected commit and its details in one store, and reads the graph
 * only while the history is open. `open`, `refresh` and `follow` all end in `readAgain`, which
 * decides whether a read is due. It needs a status from `follow` first: without one, nothing is
 * read. Answers that come after a newer read or another selection are dropped.
 */
import { describeError } from '#shared/describe-error.ts';
import type { GitBranchGraph, GitCommitDetail } from '#shared/git/workspace-git-history.ts';
import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import type { GitPort } from './git-port.ts';
import { createStateStore } from '#ui/core/state-store.ts';

interface RepositoryHistoryState {
  readonly isOpen: boolean;
  readonly graph: GitBranchGraph | null;
  readonly loading: boolean;
  readonly error: string | null;
  readonly selectedCommitId: string | null;
  readonly detail: GitCommitDetail | null;
  readonly detailLoading: boolean;
  readonly detailError: string | null;
}

type HistoryPort = Pick<GitPort, 'getGitBranchGraph' | 'getGitCommitDetail'>;

const NO_DETAIL = { detail: null, detailLoading: false, detailError: null };

/** The commits of the repository, read while somebody looks at them. */
export function createRepositoryHistory(rootPath: string, port: HistoryPort) {
  const store = createStateStore<RepositoryHistoryState>({
    isOpen: false,
    graph: null,
    loading: false,
    error: null,
    selectedCommitId: null,
    ...NO_DETAIL,
  });
  /** Tells which commits there were when the history was read. */
  let readAt: string | null = null;
  // Kept up to date while the history is closed too, so that `open` can compare it at once.
  let latest: WorkspaceGitStatus | null = null;
  let reads = 0;

  async function readAgain(): Promise<void> {
    const { isOpen } = store.getState();
    const state = latest && describeCommits(latest);
    // A status in which only files have changed describes the same commits and causes no read.
    if (!isOpen || state === null || state === readAt) return;
    // Set before the wait, so that a second status with the same commits does not start a second
    // read meanwhile.
    readAt = state;
    reads += 1;
    const generation = reads;
    store.set({ loading: true });
    try {
      const graph = await port.getGitBranchGraph({ rootPath });
      // If read 2 starts while read 1 is running, the answer to 1 is ignored and `loading` stays
      // true until 2 has ended.
      if (generation === reads) store.set({ graph, loading: false, error: null });
    } catch (error) {
      if (generation !== reads) return;
      // Without this, a failed read would count as done, and the same commits would not be tried
      // again.
      readAt = null;
      store.set({ loading: false, error: describeError(error) });
    }
  }

  async function selectCommit(commitId: string): Promise<void> {
    store.set({ selectedCommitId: commitId, ...NO_DETAIL, detailLoading: true });
    // Closing or leaving sets the selection to null, so a late answer is dropped then as well.
    const isShown = (): boolean => store.getState().selectedCommitId === commitId;
    try {
      const detail = await port.getGitCommitDetail({ rootPath, commitId });
      if (isShown()) store.set({ detail, detailLoading: false });
    } catch (error) {
      if (isShown()) store.set({ detailLoading: false, detailError: describeError(error) });
    }
  }

  return Object.freeze({
    getState: store.getState,
    subscribe: store.subscribe,
    open(): void {
      store.set({ isOpen: true });
      void readAgain();
    },
    /** Also when no commit has come. */
    refresh(): void {
      // Forgetting the last state gets past the comparison in `readAgain`. While closed this reads
      // nothing yet, but the next `open` will.
      readAt = null;
      void readAgain();
    },
    // The graph and `readAt` stay, so opening again with the same commits shows the graph without
    // a read.
    close: () => store.set({ isOpen: false, selectedCommitId: null, ...NO_DETAIL }),
    selectCommit: (commitId: string) => void selectCommit(commitId),
    leaveCommit: () => store.set({ selectedCommitId: null, ...NO_DETAIL }),
    follow(status: WorkspaceGitStatus): void {
      latest = status;
      void readAgain();
    },
  });
}

function describeCommits({ headCommitId, branches }: WorkspaceGitStatus): string {
  return [headCommitId, ...branches.map(({ name, lastCommitId }) => `${name} ${lastCommitId}`)].join('\n');
}
