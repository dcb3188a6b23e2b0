import { describeError } from '#shared/describe-error.ts';
import type { GitChangeAnswer } from '#shared/git/git-bridge.ts';
import type {
  GitConflictState,
  GitConflictVersion,
  WorkspaceGitStatus,
} from '#shared/git/workspace-git-status.ts';
import type { FolderDocuments } from './folder-documents.ts';
import { followRepository } from './follow-repository.ts';
import { classifyGitOperationError, type GitOperationErrorRecord } from './git-failures.ts';
import type { GitPort } from './git-port.ts';
import { createGitRefreshScheduler } from './git-refresh-scheduler.ts';
import { createGitInvalidationReason } from './refresh-reason.ts';
import { addFormerPaths } from './resource-paths.ts';
import { createStateStore } from '#ui/core/state-store.ts';

/** What runs at the moment. The views know by it which of their buttons is busy. */
export type GitOperation =
  | 'init'
  | 'stage'
  | 'unstage'
  | 'discard'
  | 'restore-discarded'
  | 'commit'
  | 'stage-commit'
  | 'stash'
  | 'restore-stash'
  | 'continue'
  | 'abort'
  | 'checkout'
  | 'commit-switch'
  | 'create-branch'
  | 'pull'
  | 'push'
  | 'publish';

/** Staging is over before a button could go grey. Several files are staged one after the other. */
export function isLongOperation(operation: GitOperation | null): boolean {
  return operation !== null && operation !== 'stage' && operation !== 'unstage';
}

export interface BranchChoice {
  readonly branchName: string;
  readonly remote: boolean;
}

export interface CommitAuthor {
  readonly authorName: string;
  readonly authorEmail: string;
}

export interface GitControllerState {
  /** Null until it has been read. */
  readonly status: WorkspaceGitStatus | null;
  readonly loading: boolean;
  readonly statusError: string | null;
  readonly operation: GitOperation | null;
  readonly failure: GitOperationErrorRecord | null;
  /** Text that was put aside did not fit what came, and waits in the stash. */
  readonly leftInStash: boolean;
  /** The documents take no input meanwhile. */
  readonly isChangingFiles: boolean;
  /** What the next commit is called. */
  readonly message: string;
  /** The branch that local changes keep the user from. */
  readonly blockedSwitch: BranchChoice | null;
}

export interface GitControllerOptions {
  readonly rootPath: string;
  /** Of the next commit, as far as it has been written. */
  readonly message?: string | undefined;
  readonly port: GitPort;
  readonly documents: FolderDocuments;
  /** Who makes the commits, where git has not been told. */
  readonly author: { readonly get: () => CommitAuthor | null; readonly set: (author: CommitAuthor) => void };
  /** Hears of every read, also when nothing is listed that was not before: the files may hold another text. */
  readonly onRead?: (status: WorkspaceGitStatus) => void;
}

type Change = (rootPath: string) => Promise<GitChangeAnswer>;

export type GitController = ReturnType<typeof createGitController>;

/** Source control of one folder: reads its status whenever that may have changed, and makes one change at a time. */
export function createGitController({
  rootPath,
  message: writtenMessage = '',
  port,
  documents,
  author,
  onRead,
}: GitControllerOptions) {
  const store = createStateStore<GitControllerState>({
    status: null,
    loading: true,
    statusError: null,
    operation: null,
    failure: null,
    leftInStash: false,
    isChangingFiles: false,
    message: writtenMessage,
    blockedSwitch: null,
  });
  const reader = crypto.randomUUID();
  const scheduler = createGitRefreshScheduler<WorkspaceGitStatus>({
    debounceMs: 100, // the watches wait for the end of a burst too
    isVisible: () => document.visibilityState === 'visible',
    async readStatus(generation, folder, signal) {
      const requestId = `${reader}:${generation}`;
      signal.addEventListener('abort', () => void port.cancelGitStatus({ requestId }).catch(() => {}));
      const known = store.getState().status;
      const request = { rootPath: folder, requestId, ...(known && { knownRevision: known.revision }) };
      return (await port.getGitStatus(request)) ?? known!;
    },
    onSnapshot(status) {
      const known = store.getState().status;
      // The window draws nothing anew while somebody types into a file that is listed already.
      store.set({ status: known?.revision === status.revision ? known : status, statusError: null });
      onRead?.(status);
    },
    onError: (error) => store.set({ statusError: describeError(error) }),
    onLoadingChange: (loading) => store.set({ loading }),
  });

  let waiting = 0;
  let lastChange: Promise<unknown> = Promise.resolve();

  /** False when it was not made. */
  async function change(operation: GitOperation, make: Change, reason: string = operation): Promise<boolean> {
    if (isLongOperation(store.getState().operation)) return false;
    waiting += 1;
    store.set({ operation, failure: null, leftInStash: false });
    const result = lastChange.then(() => run(operation, make, reason));
    lastChange = result;
    const isMade = await result;
    waiting -= 1;
    if (waiting === 0) store.set({ operation: null });
    return isMade;
  }

  /** Never fails. After a failure the list is read again, so that it shows how far the change has come. */
  async function run(operation: GitOperation, make: Change, reason: string): Promise<boolean> {
    const token = scheduler.getState();
    const invalidation = createGitInvalidationReason(reason, 'mutation');
    try {
      await documents.save();
      const { status, leftInStash } = await make(rootPath).catch(async (error: unknown) => {
        const known = author.get();
        if (!known || classifyGitOperationError(error, operation).code !== 'author-unknown') throw error;
        await port.setGitAuthor({ rootPath, ...known });
        return make(rootPath); // git asks before it changes anything, or takes it back
      });
      store.set({ leftInStash });
      if (status) scheduler.applyMutationSnapshot(status, token, invalidation);
      else scheduler.refreshNow(invalidation);
      return true;
    } catch (error) {
      tellFailure(error, operation);
      scheduler.refreshNow(invalidation);
      return false;
    }
  }

  function tellFailure(error: unknown, operation: GitOperation): void {
    const classified = classifyGitOperationError(error, operation);
    store.set({ failure: { ...classified, raw: describeError(error), operation, workspacePath: rootPath } });
  }

  /** For what writes the project's files: nobody types into them meanwhile. */
  const withFrozenDocuments =
    (make: Change): Change =>
    async (folder) => {
      const release = await documents.freeze();
      store.set({ isChangingFiles: true });
      try {
        return await make(folder);
      } finally {
        await release();
        store.set({ isChangingFiles: false });
      }
    };
  /** For what runs hooks: they may take long, and one can type on. */
  const withFilesLeftAlone =
    (make: Change): Change =>
    async (folder) => {
      const resume = documents.leaveFilesAlone();
      return make(folder).finally(resume);
    };
  const changeFiles = (operation: GitOperation, make: Change, reason?: string): Promise<boolean> =>
    change(operation, withFrozenDocuments(make), reason);

  /** Then git itself has staged what others have changed, and would forget it. */
  const isUnfinished = (): boolean => Boolean(store.getState().status?.sourceControl.operation);

  const withFormer = (paths: readonly string[], alsoStaged: boolean): readonly string[] =>
    addFormerPaths(paths, store.getState().status?.entries ?? [], alsoStaged);

  async function commit(operation: 'commit' | 'stage-commit'): Promise<boolean> {
    const { message, status } = store.getState();
    const stagesAll = operation === 'stage-commit';
    const hadStaged = status !== null && status.stagedEntries.length > 0;
    async function make(folder: string): Promise<GitChangeAnswer> {
      if (stagesAll) await port.stageAllGitChanges({ rootPath: folder });
      try {
        return await port.commitGit({ rootPath: folder, message });
      } catch (error) {
        // Else the next commit would take the text that has just been refused, not the one that was mended since.
        if (stagesAll && !hadStaged) await port.unstageAllGitChanges({ rootPath: folder }).catch(() => {});
        throw error;
      }
    }
    const isMade = await change(operation, withFilesLeftAlone(make), 'commit');
    if (isMade && store.getState().message === message) store.set({ message: '' });
    return isMade;
  }

  async function checkout(branch: BranchChoice): Promise<boolean> {
    const isMade = await changeFiles('checkout', (folder) =>
      port.checkoutGitBranch({ rootPath: folder, ...branch }),
    );
    if (store.getState().failure?.code !== 'checkout-overwrite') return isMade;
    store.set({ blockedSwitch: branch, failure: null });
    return false;
  }

  /** Takes local changes out of the way first. */
  async function switchBlocked(operation: 'stash' | 'commit-switch'): Promise<boolean> {
    const branch = store.getState().blockedSwitch;
    if (!branch) return false;
    const [make, reason] =
      operation === 'stash'
        ? ([port.stashAndCheckoutGitBranch, 'stash-checkout'] as const)
        : ([port.commitAndCheckoutGitBranch, 'commit-checkout'] as const);
    const isMade = await changeFiles(operation, (folder) => make({ rootPath: folder, ...branch }), reason);
    if (isMade) store.set({ blockedSwitch: null });
    return isMade;
  }

  const pull = (): Promise<boolean> =>
    change('pull', async (folder) => {
      const remoteName = store.getState().status?.syncTarget?.remote;
      if (remoteName) await port.fetchGit({ rootPath: folder, remoteName }); // takes longest, and one can type
      const isFetched = Boolean(remoteName);
      return withFrozenDocuments(() => port.pullGit({ rootPath: folder, isFetched }))(folder);
    });

  const continueOperation = (): Promise<boolean> =>
    changeFiles('continue', (folder) => port.continueGitOperation({ rootPath: folder }));

  async function push(operation: 'push' | 'publish'): Promise<boolean> {
    const make = operation === 'push' ? port.pushGit : port.publishGitBranch;
    const isMade = await change(operation, (folder) => make({ rootPath: folder }));
    if (store.getState().failure?.code === 'push-rejected') {
      await port.fetchGit({ rootPath }).catch(() => {}); // shows what has to be pulled first
      scheduler.refreshNow(createGitInvalidationReason('fetch'));
    }
    return isMade;
  }

  const lookForCommitsOfOthers = (isSoon = false): void => {
    port.fetchGitWhenDue({ rootPath, isSoon }).catch(() => {}); // nobody has asked for it
  };

  /** Reads the repository until the returned function is called. */
  function start(): () => void {
    scheduler.setRootPath(rootPath);
    scheduler.refreshNow();
    let resume = (): void => {};
    const stopFollowing = followRepository(rootPath, port, (reason) => {
      const isOurs = isLongOperation(store.getState().operation); // it has seen to the documents
      if (reason.detail === 'hooks-began' && !isOurs) resume = documents.leaveFilesAlone();
      if (reason.detail === 'hooks-ended') resume();
      scheduler.invalidate({ reason });
    });
    const stopFocus = port.onGitRepositoryWindowFocus(({ focused }) => {
      scheduler.setFocused(focused);
      if (focused) lookForCommitsOfOthers();
    });
    return () => {
      stopFollowing();
      resume();
      stopFocus();
      scheduler.dispose();
    };
  }

  return Object.freeze({
    getState: store.getState,
    subscribe: store.subscribe,
    start,
    refresh: () => scheduler.refreshNow(),
    /** The window system does not always tell of the keyboard; the page knows when it has it. */
    noticeFocus: () => scheduler.setFocused(true),
    lookForCommitsOfOthers,
    setMessage: (message: string) => store.set({ message }),
    clearFailure: () => store.set({ failure: null }),
    cancelSwitch: () => store.set({ blockedSwitch: null, failure: null }),

    initialize: () => change('init', (folder) => port.initGitRepository({ rootPath: folder })),
    stagePaths: (paths: readonly string[]) =>
      change('stage', (folder) => port.stageGitPaths({ rootPath: folder, paths: withFormer(paths, false) })),
    /** Null when nobody can tell, which is shown like any other failure. */
    async readConflict(path: string): Promise<GitConflictState | null> {
      try {
        await documents.save();
        return await port.getGitConflict({ rootPath, path });
      } catch (error) {
        tellFailure(error, 'stage');
        return null;
      }
    },
    resolveConflict: (path: string, version: GitConflictVersion) =>
      changeFiles('stage', (folder) => port.resolveGitConflict({ rootPath: folder, path, version })),
    unstagePaths: (paths: readonly string[]) =>
      change('unstage', (folder) => port.unstageGitPaths({ rootPath: folder, paths })),
    discardPaths: (paths: readonly string[], alsoStaged = false) =>
      changeFiles('discard', async (folder) => {
        const unstages = alsoStaged && !isUnfinished();
        const all = withFormer(paths, unstages);
        if (unstages) await port.unstageGitPaths({ rootPath: folder, paths: all });
        return port.discardGitPaths({ rootPath: folder, paths: all });
      }),
    discardAll: (alsoStaged = false) =>
      changeFiles('discard', async (folder) => {
        if (alsoStaged && !isUnfinished()) await port.unstageAllGitChanges({ rootPath: folder });
        return port.discardAllGitChanges({ rootPath: folder });
      }),
    restoreDiscarded: () =>
      changeFiles('restore-discarded', (folder) => port.restoreDiscardedGitChanges({ rootPath: folder })),
    restoreStash: () => changeFiles('restore-stash', (folder) => port.restoreGitStash({ rootPath: folder })),
    stash: () => changeFiles('stash', (folder) => port.stashGitChanges({ rootPath: folder })),

    commitStaged: () => commit('commit'),
    stageAndCommit: () => commit('stage-commit'),
    /** Goes on with what has failed for want of an author. */
    commitAs(authorOfCommits: CommitAuthor): Promise<boolean> {
      author.set(authorOfCommits);
      const operation = store.getState().failure?.operation;
      if (operation === 'pull') return pull();
      if (operation === 'continue') return continueOperation();
      if (operation === 'commit-switch') return switchBlocked('commit-switch');
      return commit(operation === 'stage-commit' ? 'stage-commit' : 'commit');
    },
    continueOperation,
    abortOperation: () => changeFiles('abort', (folder) => port.abortGitOperation({ rootPath: folder })),

    checkout,
    stashAndSwitch: () => switchBlocked('stash'),
    commitAndSwitch: () => switchBlocked('commit-switch'),
    createBranch: (branchName: string) =>
      change('create-branch', (folder) => port.createGitBranch({ rootPath: folder, branchName })),
    pull,
    push: () => push('push'),
    publish: () => push('publish'),
  });
}
