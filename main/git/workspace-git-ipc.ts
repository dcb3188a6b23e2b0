/*
 * Connects the requests of `gitBridge` to the git functions of the local API. A request that names
 * a folder has its `rootPath` authorized first, and the work then uses the root that comes back.
 * Changes run through `changes.run` under a lock domain and, save for the workspace config, are
 * answered with the status read afterwards; status, graph and diff reads run under a request id by
 * which the page can cancel them. Around a change the layers are, from the outside in: failure
 * box, lock, note of the remote's use, reconciling of replaced texts. The returned companion ends
 * what a gone page has left.
 */
import { getWorkspaceGitBranchGraph } from '#local-api/git/status/branch-graph.ts';
import { absorbReplacedTexts } from '#local-api/edit-review/edit-review.ts';
import { prepareGitChanges } from '#local-api/git/change-git.ts';
import { removeWorkspaceGitRemote } from '#local-api/git/cloud/remove-git-remote.ts';
import { setWorkspaceGitAuthor } from '#local-api/git/changes/commit-author.ts';
import { commitWorkspaceGit } from '#local-api/git/changes/commit-changes.ts';
import { readGitConflict, resolveGitConflict } from '#local-api/git/changes/conflicted-file.ts';
import { getWorkspaceGitCommitDetail } from '#local-api/git/diff/commit-detail.ts';
import { getWorkspaceGitFileDiff } from '#local-api/git/diff/file-diff.ts';
import {
  discardAllWorkspaceGitChanges,
  discardWorkspaceGitPaths,
} from '#local-api/git/changes/discard-changes.ts';
import { restoreDiscardedGitChanges } from '#local-api/git/changes/discarded-changes.ts';
import { fetchWorkspaceGit } from '#local-api/git/sync/fetch-remotes.ts';
import {
  abortWorkspaceGitOperation,
  continueWorkspaceGitOperation,
} from '#local-api/git/unfinished/git-operation.ts';
import { initializeWorkspaceGitRepository } from '#local-api/git/initialize-repository.ts';
import { pullWorkspaceGit } from '#local-api/git/sync/pull-changes.ts';
import {
  publishWorkspaceGitBranch,
  pushWorkspaceGit,
  pushWorkspaceGitCommitToRemote,
} from '#local-api/git/sync/push-changes.ts';
import {
  stageAllWorkspaceGitChanges,
  stageWorkspaceGitPaths,
  unstageAllWorkspaceGitChanges,
  unstageWorkspaceGitPaths,
} from '#local-api/git/changes/stage-changes.ts';
import { restoreWorkspaceGitStash, stashWorkspaceGitChanges } from '#local-api/git/stash/stash-changes.ts';
import {
  checkoutWorkspaceGitBranch,
  commitAndCheckoutWorkspaceGitBranch,
  createWorkspaceGitBranch,
  stashAndCheckoutWorkspaceGitBranch,
} from '#local-api/git/changes/switch-branch.ts';
import { syncWorkspaceGit } from '#local-api/git/sync/sync-changes.ts';
import {
  readMarrovekWorkspaceConfig,
  writeMarrovekWorkspaceConfig,
} from '#local-api/git/sync/workspace-config.ts';
import { getWorkspaceGitStatus } from '#local-api/git/status/workspace-git-status.ts';
import type { Page, RequestEvent } from '#runtime/port.ts';
import { gitBridge, type GitChangeAnswer } from '#shared/git/git-bridge.ts';
import type { GitDiffScope } from '#shared/git/git-revision.ts';
import type { AuthorizeWorkspaceRoot } from '../projects/sessions/sender-workspace-authorization.ts';
import { answerRequests } from '../page-bridge.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import type { WindowCompanion } from '../windows/application-windows.ts';
import { createCancellableReads } from './cancellable-reads.ts';
import type { GitDiffResourceBroker } from './git-diff-resource-broker.ts';
import type { GitErrorDialog } from './git-error-dialog.ts';
import type { GitMetadataWatch } from './git-metadata-watch.ts';
import type { LockDomain, RepositoryChanges } from './repository-changes.ts';
import type { RemoteNews } from './remote-news.ts';

interface WorkspaceGitServices {
  readonly authorizeWorkspaceRoot: AuthorizeWorkspaceRoot;
  readonly changes: RepositoryChanges;
  readonly resources: GitDiffResourceBroker;
  readonly watch: GitMetadataWatch;
  readonly news: RemoteNews;
  readonly showError: GitErrorDialog;
}

/**
 * `rootPath` stays `unknown` because it comes from the page, where no type is enforced. It becomes
 * a usable path by passing through `authorizeWorkspaceRoot`.
 */
type InFolder<Given> = Given & { readonly rootPath?: unknown };

/** What a window's page reads and changes of the repositories of its folders. */
export function registerWorkspaceGitIpcHandlers(
  ipc: TrustedIpcMain,
  { authorizeWorkspaceRoot, changes, resources, watch, news, showError }: WorkspaceGitServices,
): WindowCompanion {
  // Kept apart by kind, so that cancelling a status read does not touch a graph or diff read that
  // happens to have the same request id.
  const statusReads = createCancellableReads();
  const graphReads = createCancellableReads();
  const diffReads = createCancellableReads();

  // Turns a function of an authorized root into a request handler. If the authorization rejects,
  // `answer` is not called and the page gets that rejection.
  function inFolder<Given, Result>(answer: (rootPath: string, given: Given) => Promise<Result>) {
    return async (event: RequestEvent, given: InFolder<Given>) =>
      answer(await authorizeWorkspaceRoot(event, given.rootPath), given);
  }

  /** Answers with the state after the change. What the operation answers is whether text stays in the stash. */
  function changing<Given>(
    domain: LockDomain,
    change: (rootPath: string, given: Given, signal: AbortSignal) => Promise<boolean | void>,
  ) {
    // The status is read after `changes.run` has resolved, so it shows the finished change. If the
    // change itself rejects, that error goes to the page and no status is read.
    return inFolder(async (rootPath, given: Given): Promise<GitChangeAnswer> => {
      const leftInStash = await changes.run(rootPath, domain, (signal) => change(rootPath, given, signal));
      // The change was made, so nothing may report it as failed any more: the user would make it again.
      const status = await getWorkspaceGitStatus(rootPath).catch(() => null);
      // Changes may resolve with nothing, hence the comparison: `undefined` becomes `false`. A
      // change that worked but whose status could not be read is answered with a `null` status,
      // not with an error.
      return { status, leftInStash: leftInStash === true };
    });
  }

  /** What the user has git write into the files is nothing that an agent has done. */
  function replacing<Given>(
    change: (rootPath: string, given: Given, signal: AbortSignal) => Promise<boolean | void>,
  ) {
    // Has the same shape as the change it wraps, so it fits inside `changing` and `exchanging` and
    // runs while their lock is held.
    return async (rootPath: string, given: Given, signal: AbortSignal): Promise<boolean | void> => {
      try {
        // The `await` matters: with a bare `return` the `finally` block would run while git is
        // still writing. The block also runs after a failure, since an operation that stops
        // halfway may already have replaced some files.
        return await change(rootPath, given, signal);
      } finally {
        // Not awaited, so the answer does not wait for it. It has its own `catch`, because a
        // failure here must neither hide the result of the change nor end as an unhandled
        // rejection.
        absorbReplacedTexts(rootPath).catch((error: unknown) => {
          console.warn('Unable to reconcile edit review after git has replaced files:', error);
        });
      }
    };
  }

  /** A change that talks with a remote, which the user trusts from then on. */
  function exchanging<Given>(
    domain: LockDomain,
    change: (rootPath: string, given: Given, signal: AbortSignal) => Promise<boolean | void>,
  ) {
    // The use is noted under the lock and before the change starts; if noting it rejects, the
    // change is not attempted.
    return changing(domain, async (rootPath, given: Given, signal) => {
      await news.noteUse(rootPath); // also when the remote refuses, for want of its own news
      return change(rootPath, given, signal);
    });
  }

  /** Shows a failure in the system's own box, where the page has asked for that. */
  function tellingFailure<Given, Result>(
    operation: 'pull' | 'push',
    answer: (event: RequestEvent, given: Given) => Promise<Result>,
  ) {
    // Wraps the complete handler, so a rejected authorization or a failed status lock can show the
    // box too, not just an error from git.
    return async (event: RequestEvent, given: Given & { readonly showNativeErrorDialog?: unknown }) => {
      try {
        return await answer(event, given);
      } catch (error) {
        // The box is not awaited: the page gets its rejection at once, not when the user closes
        // the box. Any value other than `true` in the flag leaves the box out.
        if (given.showNativeErrorDialog === true) void showError(event.page, operation, error);
        throw error;
      }
    };
  }

  answerRequests(ipc, gitBridge, {
    async getGitStatus(event, { rootPath, requestId, knownRevision }) {
      const root = await authorizeWorkspaceRoot(event, rootPath);
      const read = (signal: AbortSignal) => changes.readStatus(root, signal);
      const status = await statusReads.run(event.page, requestId, read);
      // Comes before the revision check below, so a repository is noted for the watch even when
      // the page is told that nothing is new.
      if (status.isRepo) {
        prepareGitChanges();
        watch.noteRepository(root);
      }
      // `null` means that the page is up to date. If it sends `knownRevision` 'a' and the read
      // yields revision 'a', it gets `null`; with 'b' it gets the complete status.
      return status.revision === knownRevision ? null : status;
    },
    cancelGitStatus({ page }, { requestId }) {
      statusReads.cancel(page, requestId);
      return { ok: true };
    },
    async getGitBranchGraph(event, { rootPath, requestId }) {
      const root = await authorizeWorkspaceRoot(event, rootPath);
      return graphReads.run(event.page, requestId, async (signal) => {
        // The graph is read after running changes have settled, so it does not show one halfway.
        // The signal ends this wait; the graph function itself is not given it.
        await changes.whenIdle(root, signal);
        return getWorkspaceGitBranchGraph(root);
      });
    },
    cancelGitBranchGraph({ page }, { requestId }) {
      graphReads.cancel(page, requestId);
      return { ok: true };
    },
    getGitCommitDetail: inFolder(async (rootPath, { commitId }) =>
      getWorkspaceGitCommitDetail(rootPath, commitId, await news.isTrusted(rootPath)),
    ),

    async getGitFileDiff(event, { rootPath, path, scope, requestId, sessionId }) {
      const root = await authorizeWorkspaceRoot(event, rootPath);
      return diffReads.run(event.page, requestId, async (signal) => {
        await changes.whenIdle(root, signal);
        // Trust in the remote decides whether the diff may fetch. It is asked for anew with each
        // diff, because a pull or push in between can have changed it.
        const mayFetch = await news.isTrusted(root);
        const detail = await getWorkspaceGitFileDiff(root, path, scope as GitDiffScope, { signal, mayFetch });
        // A cancel can arrive when the diff is already computed. `cancelGitFileDiff` has then
        // revoked the session, and resources issued after that would stay behind. No `await`
        // stands between this check and `issueDetail`, so nothing can slip in.
        signal.throwIfAborted();
        // An unusable id is replaced, not refused: 'abc' has 3 characters, below the minimum of 8,
        // so a fresh id is made. That one has 17 + 36 = 53 characters and would pass `isSessionId`
        // itself.
        const session = isSessionId(sessionId) ? sessionId : `git-diff-session:${crypto.randomUUID()}`;
        return resources.issueDetail(detail, { pageId: event.page.id, sessionId: session });
      });
    },
    cancelGitFileDiff({ page }, { requestId, sessionId }) {
      // Cancel first, then revoke: the read is stopped from issuing more before what it has
      // already issued is taken back.
      diffReads.cancel(page, requestId);
      resources.revokeSession({ pageId: page.id, sessionId });
      return { ok: true };
    },
    // The owner is the id of the page that sent the event, not a value from the request, so a page
    // cannot ask in the name of another.
    readGitDiffResource: ({ page }, range) => resources.read(page.id, range),
    releaseGitDiffResources({ page }, { sessionId }) {
      resources.revokeSession({ pageId: page.id, sessionId });
      return { ok: true };
    },

    stageGitPaths: changing('worktree', (root, { paths }) => stageWorkspaceGitPaths(root, paths)),
    stageAllGitChanges: changing('worktree', stageAllWorkspaceGitChanges),
    unstageGitPaths: changing('worktree', (root, { paths }) => unstageWorkspaceGitPaths(root, paths)),
    unstageAllGitChanges: changing('worktree', unstageAllWorkspaceGitChanges),
    discardGitPaths: changing(
      'worktree',
      replacing((root, { paths }) => discardWorkspaceGitPaths(root, paths)),
    ),
    discardAllGitChanges: changing('worktree', replacing(discardAllWorkspaceGitChanges)),
    restoreDiscardedGitChanges: changing('both', replacing(restoreDiscardedGitChanges)),
    commitGit: changing('both', (root, { message, allowEmpty, authorName, authorEmail }) =>
      commitWorkspaceGit(root, message, { allowEmpty: allowEmpty === true, authorName, authorEmail }),
    ),
    setGitAuthor: changing('repository', setWorkspaceGitAuthor),
    stashGitChanges: changing('both', replacing(stashWorkspaceGitChanges)),
    restoreGitStash: changing('both', replacing(restoreWorkspaceGitStash)),
    getGitConflict: inFolder((root, { path }) => readGitConflict(root, path)),
    resolveGitConflict: changing('worktree', replacing(resolveGitConflict)),
    continueGitOperation: changing('both', replacing(continueWorkspaceGitOperation)),
    abortGitOperation: changing('both', replacing(abortWorkspaceGitOperation)),

    checkoutGitBranch: changing('both', replacing(checkoutWorkspaceGitBranch)),
    stashAndCheckoutGitBranch: changing('both', replacing(stashAndCheckoutWorkspaceGitBranch)),
    commitAndCheckoutGitBranch: changing('both', replacing(commitAndCheckoutWorkspaceGitBranch)),
    createGitBranch: changing('both', (root, { branchName }) => createWorkspaceGitBranch(root, branchName)),

    fetchGit: exchanging('repository', (root, { remoteName }, signal) =>
      fetchWorkspaceGit(root, { remoteName, signal }),
    ),
    fetchGitWhenDue: inFolder(async (rootPath, { isSoon }: { readonly isSoon?: unknown }) => {
      // Does not go through `exchanging`, so a fetch made on schedule is not noted here as the
      // user's own use of the remote.
      await news.fetchWhenDue(rootPath, isSoon === true);
      return { ok: true } as const;
    }),
    pullGit: tellingFailure(
      'pull',
      exchanging(
        'both',
        replacing((root, { isFetched }: { readonly isFetched?: unknown }, signal) =>
          pullWorkspaceGit(root, { signal, isFetched: isFetched === true }),
        ),
      ),
    ),
    pushGit: tellingFailure(
      'push',
      exchanging('repository', (root, _, signal) => pushWorkspaceGit(root, signal)),
    ),
    pushGitCommitToRemote: exchanging('repository', pushWorkspaceGitCommitToRemote),
    publishGitBranch: exchanging('repository', (root, { remoteName }, signal) =>
      publishWorkspaceGitBranch(root, remoteName, signal),
    ),
    syncGit: exchanging(
      'both',
      replacing((root, _, signal) => syncWorkspaceGit(root, signal)),
    ),

    initGitRepository: changing('both', initializeWorkspaceGitRepository),
    removeGitRemote: changing('repository', (root, { remoteName }) =>
      removeWorkspaceGitRemote(root, remoteName),
    ),
    readMarrovekConfig: inFolder(readMarrovekWorkspaceConfig),
    writeMarrovekConfig: inFolder((rootPath, { config }) =>
      changes.run(rootPath, 'worktree', () => writeMarrovekWorkspaceConfig(rootPath, config)),
    ),

    async startGitRepositoryWatch(event, { rootPath }) {
      const root = await authorizeWorkspaceRoot(event, rootPath);
      // Recovery is awaited before the watch begins, so the watch starts from a repository that
      // has been put in order.
      await changes.recover(root, await news.isTrusted(root));
      // The awaits above give the page time to go. This check stands directly before the start, so
      // no watch is begun for a frame that is known to be gone.
      if (event.frame.gone) throw new Error('The page that asked for the watch is gone.');
      return watch.start(event.page, root);
    },
    stopGitRepositoryWatch({ page }, { subscriptionId }) {
      // The page id goes along, so that a subscription is stopped on behalf of its owner and not
      // by its id alone.
      watch.stop(subscriptionId, page.id);
      return { ok: true };
    },
  });

  /** Nobody is left who waits for an answer. */
  function release({ page }: { readonly page: Page }): void {
    // Reads are cancelled before the resources are revoked, for the same reason as in
    // `cancelGitFileDiff`.
    for (const reads of [statusReads, graphReads, diffReads]) reads.cancelAll(page);
    resources.revokeOwner(page.id);
  }
  return { documentGone: release, pageDestroyed: release };
}

/**
 * Accepts 8 to 256 characters from letters, digits, underscore, dot, colon and hyphen. Without the
 * `m` flag `$` matches just the very end, so a trailing line break is refused as well.
 */
function isSessionId(value: unknown): value is string {
  return typeof value === 'string' && /^[\w.:-]{8,256}$/.test(value);
}
