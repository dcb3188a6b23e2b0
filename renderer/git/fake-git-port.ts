/*
 * Answers Git requests from a small record of file lists and counters in memory. Requests that
 * change something go through one helper, which logs the name, fails on demand, replaces the
 * record and returns a status derived from it. Asking for the status or a diff bypasses that
 * helper but is logged as well. A test steers it through the returned functions, which report
 * focus or edit the record and tell the workspace listener.
 */
import type { GitChangeAnswer } from '#shared/git/git-bridge.ts';
import type {
  GitResourceGroupId,
  GitResourceStatus,
  GitSourceControlResource,
  WorkspaceGitStatus,
} from '#shared/git/workspace-git-status.ts';
import type { GitPort } from './git-port.ts';

interface FakeRepository {
  readonly staged?: readonly string[];
  /** Changed files; those whose names begin with "new" are new. */
  readonly changed?: readonly string[];
  readonly conflicts?: readonly string[];
  readonly isMerging?: boolean;
  readonly ahead?: number;
  readonly behind?: number;
}

/** A repository that exists only as its status. `calls` tells what was asked of it, in order. */
export function createFakeGit(initial: FakeRepository) {
  // The defaults fill in what a test leaves out, so the edits below can spread and filter the
  // lists without checks.
  let repository: Required<FakeRepository> = {
    staged: [],
    changed: [],
    conflicts: [],
    isMerging: false,
    ahead: 0,
    behind: 0,
    ...initial,
  };
  const calls: string[] = [];
  /** The next request with this name fails. */
  const failures = new Map<string, string>();
  // Both do nothing until a listener is registered, and a later registration replaces the earlier
  // one.
  let invalidate = (): void => {};
  let tellFocus = (_focus: { readonly focused: boolean }): void => {};

  // Returns a request function and does not run it. Requests without parameters are stored as they
  // come, while those with parameters build one per call and run it with the trailing `()`.
  // Without an edit the record keeps its values.
  function answer(name: string, edit: (now: Required<FakeRepository>) => FakeRepository = (now) => now) {
    return async (): Promise<GitChangeAnswer> => {
      // Even the log entry waits for a microtask, so a test has to await the request before it
      // reads `calls`.
      await Promise.resolve();
      // Comes before the failure check, so a request that fails is logged too.
      calls.push(name);
      const failure = failures.get(name);
      // Removed before the throw, so a failure strikes once and the same request then succeeds.
      // The key must equal the logged name, such as "commit Fix" for a commit with the message
      // "Fix".
      failures.delete(name);
      if (failure !== undefined) throw new Error(failure);
      // The edit sees the record as it is after the wait, so overlapping requests build on each
      // other's results.
      repository = { ...repository, ...edit(repository) };
      return { status: describeStatus(repository), leftInStash: false };
    };
  }
  const without = (all: readonly string[], paths: readonly string[]) =>
    all.filter((path) => !paths.includes(path));
  const requests = {
    // With "a" and "b" changed, staging "a" leaves "b" as changed and puts "a" at the end of the
    // staged list.
    stageGitPaths: ({ paths }: { paths: readonly string[] }) =>
      answer('stage', ({ staged, changed }) => ({
        staged: [...staged, ...paths],
        changed: without(changed, paths),
      }))(),
    unstageGitPaths: ({ paths }: { paths: readonly string[] }) =>
      answer('unstage', ({ staged, changed }) => ({
        staged: without(staged, paths),
        changed: [...changed, ...paths],
      }))(),
    discardGitPaths: ({ paths }: { paths: readonly string[] }) =>
      answer('discard', ({ changed }) => ({ changed: without(changed, paths) }))(),
    stageAllGitChanges: answer('stage all', ({ staged, changed }) => ({
      staged: [...staged, ...changed],
      changed: [],
    })),
    unstageAllGitChanges: answer('unstage all', ({ staged, changed }) => ({
      staged: [],
      changed: [...staged, ...changed],
    })),
    // Uses the helper for its log entry and its failures, and drops the status it returns.
    getGitConflict: async () => {
      await answer('conflict')();
      return 'decided';
    },
    setGitAuthor: answer('author'),
    // The trim makes a commit without a message appear as "commit". The staged list is emptied and
    // `ahead` grows by one, so a push becomes possible while `behind` is 0.
    commitGit: ({ message = '' }: { message?: string }) =>
      answer(`commit ${message}`.trim(), ({ ahead }) => ({ staged: [], ahead: ahead + 1 }))(),
    fetchGit: answer('fetch'),
    pullGit: answer('pull', () => ({ behind: 0 })),
    pushGit: answer('push', () => ({ ahead: 0 })),
    checkoutGitBranch: answer('checkout'),
    stashAndCheckoutGitBranch: answer('stash and checkout', () => ({ changed: [] })),
    // Not logged, so background fetches do not show up among the calls a test compares.
    fetchGitWhenDue: async () => ({ ok: true }),
    getGitStatus: async () => {
      calls.push('status');
      return describeStatus(repository);
    },
    cancelGitStatus: async () => ({ ok: true }),
    cancelGitFileDiff: async () => ({ ok: true }),
    getGitFileDiff: async ({ path }: { path: string }) => {
      calls.push(`diff ${path}`);
      return { commit_id: '', files: [] };
    },
    startGitRepositoryWatch: async () => ({ subscriptionId: 'watch', rootPath: '/garden', repository: true }),
    stopGitRepositoryWatch: async () => ({ ok: true }),
    // Its listener is never called. Outside changes are told through `watchWorkspace` instead.
    onGitRepositoryInvalidated: () => () => {},
    onGitRepositoryWindowFocus(listener: typeof tellFocus) {
      tellFocus = listener;
      return () => {};
    },
    watchWorkspace(_rootPath: string, listener: () => void) {
      invalidate = listener;
      return { stop: () => {}, ready: Promise.resolve() };
    },
  };
  // The cast goes through `unknown`, so the compiler does not report requests that the port's type
  // has and this object lacks.
  return {
    port: requests as unknown as GitPort,
    calls,
    failures,
    /** As the window system tells of the keyboard. */
    setFocused: (focused: boolean) => tellFocus({ focused }),
    /** What a program does outside the application. */
    change(edit: FakeRepository): void {
      // Bypasses the log and the failures. The record changes before the listener is told, so a
      // status requested in response is already the new one.
      repository = { ...repository, ...edit };
      invalidate();
    },
  };
}

function describeStatus(repository: Required<FakeRepository>): WorkspaceGitStatus {
  const { staged, changed, conflicts, isMerging, ahead, behind } = repository;
  const list = (
    group: GitResourceGroupId,
    paths: readonly string[],
    status: GitResourceStatus,
  ): GitSourceControlResource[] =>
    paths.map((path) => ({
      id: `${group}:${path}`,
      group,
      path,
      oldPath: null,
      status,
      staged: group === 'index',
      conflict: group === 'merge',
      letter: status === 'untracked' ? 'U' : 'M',
    }));
  // Looks at the start of the whole path: "new.md" becomes untracked with the letter U, while
  // "docs/new.md" stays a modified file with M.
  const isNew = (path: string): boolean => path.startsWith('new');
  const groups = [
    { id: 'merge', label: '', resources: list('merge', conflicts, 'conflict') },
    { id: 'index', label: '', resources: list('index', staged, 'modified') },
    {
      id: 'workingTree',
      label: '',
      resources: list(
        'workingTree',
        changed.filter((path) => !isNew(path)),
        'modified',
      ),
    },
    { id: 'untracked', label: '', resources: list('untracked', changed.filter(isNew), 'untracked') },
  ] as const;
  // Pushing needs commits ahead and none behind. With 2 ahead and 1 behind only a pull is offered,
  // and after it, with 0 behind, only a push.
  const remote = {
    target: { remote: 'origin', branch: 'main' },
    ahead,
    behind,
    incomingPreview: [],
    outgoingPreview: [],
    canPull: behind > 0,
    canPush: ahead > 0 && behind === 0,
    canPublish: false,
    state: 'synced',
  };
  // The revision is the record itself as JSON, so it differs once a list or counter does and stays
  // the same after a request that alters nothing. A commit is allowed only with something staged
  // and no conflicts.
  return {
    revision: JSON.stringify(repository),
    isRepo: true,
    branch: 'main',
    headCommitId: String(ahead),
    totalCommits: 1,
    entries: groups.flatMap(({ resources }) => resources),
    stagedEntries: staged,
    stagedElsewhere: 0,
    stashed: 0,
    discarded: 0,
    hasSubmodules: false,
    effectiveHosting: {
      identity: { provider: 'github', label: 'garden', href: 'https://github.com/ada/garden' },
    },
    branches: [],
    remotes: [],
    syncTarget: remote.target,
    sourceControl: {
      groups,
      operation: isMerging ? { kind: 'merge' } : null,
      remote,
      actions: { canCommit: staged.length > 0 && conflicts.length === 0 },
    },
    didHitStatusLimit: false,
  } as unknown as WorkspaceGitStatus;
}
