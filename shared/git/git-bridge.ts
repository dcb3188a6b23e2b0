import { request, subscription } from '../bridge-member.ts';
import type { AutoCommitPolicy, AutoCommitSnapshot } from './auto-commit.ts';
import type {
  GitDiffScope,
  GitIssuedRevisionPair,
  GitResourceChunk,
  GitResourceRange,
} from './git-revision.ts';
import type { MarrovekWorkspaceConfig } from './marrovek-workspace-config.ts';
import type { GitBranchGraph, GitCommitDetail, GitDiffDetail, GitFileDiff } from './workspace-git-history.ts';
import type { GitConflictState, GitConflictVersion, WorkspaceGitStatus } from './workspace-git-status.ts';

/** A folder of the window. */
interface Folder {
  rootPath: string;
}

/** A read with an id can be cancelled by it. A new one with the same id takes its place. */
interface Read extends Folder {
  requestId?: string;
}

/** Relative to the folder, as the status names them. */
interface Paths extends Folder {
  paths: readonly string[];
}

interface Branch extends Folder {
  /** "main", or "origin/main" with `remote`. */
  branchName: string;
  remote?: boolean;
}

interface Exchange extends Folder {
  /** The system also shows a failure, with git's own words. */
  showNativeErrorDialog?: boolean;
}

interface Done {
  readonly ok: true;
}

export interface GitChangeAnswer {
  /** After the change. Null when it could not be read then: the change was made all the same. */
  readonly status: WorkspaceGitStatus | null;
  /**
   * Some uncommitted text is in git's stash now, since it does not fit what the files hold. They may show marks of
   * conflicts.
   */
  readonly leftInStash: boolean;
}

/** A file that was picked from a list of changes. */
export interface GitSelectedFileDiff extends GitFileDiff {
  readonly mimeType: string | null;
  /** Null for a file that only its lines describe, such as source code. */
  readonly revisionPair: GitIssuedRevisionPair | null;
}

export interface GitSelectionDiff extends GitDiffDetail {
  readonly files: readonly GitSelectedFileDiff[];
}

/** Why the state of a repository may have changed. */
export type GitInvalidationReason =
  | 'repository-initialized'
  | 'git-metadata'
  | 'watcher-error'
  | 'watcher-recovered'
  | 'ref'
  | 'fetch'
  | 'merge'
  | 'config'
  | 'index'
  /** Until they have ended, the hooks of somebody's commit may change the files, and take that back. */
  | 'hooks-began'
  | 'hooks-ended'
  | 'working-tree';

export interface GitRepositoryWatch {
  readonly subscriptionId: string;
  /** The top of the repository, or the folder itself while it has none. */
  readonly rootPath: string;
  readonly repository: boolean;
}

export interface GitRepositoryInvalidation {
  readonly subscriptionId: string;
  readonly rootPath: string;
  readonly reason: GitInvalidationReason;
}

/** Source control of the window's folders. What fails does so with a message for people. */
export const gitBridge = {
  /** Null when the status is still the known one: it can be long, and is read whenever a file is saved. */
  getGitStatus: request<Read & { knownRevision?: string }, WorkspaceGitStatus | null>('workspace:git-status'),
  cancelGitStatus: request<{ requestId: string }, Done>('workspace:git-status-cancel'),
  getGitBranchGraph: request<Read, GitBranchGraph>('workspace:git-branch-graph'),
  cancelGitBranchGraph: request<{ requestId: string }, Done>('workspace:git-branch-graph-cancel'),
  getGitCommitDetail: request<Folder & { commitId: string }, GitCommitDetail>('workspace:git-commit-detail'),
  /** A new diff of the same session ends what the one before has given. */
  getGitFileDiff: request<
    Read & { path: string; scope?: GitDiffScope; sessionId?: string },
    GitSelectionDiff
  >('workspace:git-file-diff'),
  cancelGitFileDiff: request<{ requestId?: string; sessionId?: string }, Done>(
    'workspace:git-file-diff-cancel',
  ),
  readGitDiffResource: request<GitResourceRange, GitResourceChunk>('workspace:git-diff-resource-read'),
  releaseGitDiffResources: request<{ sessionId: string }, Done>('workspace:git-diff-resource-release'),

  stageGitPaths: request<Paths, GitChangeAnswer>('workspace:git-stage'),
  stageAllGitChanges: request<Folder, GitChangeAnswer>('workspace:git-stage-all'),
  unstageGitPaths: request<Paths, GitChangeAnswer>('workspace:git-unstage'),
  unstageAllGitChanges: request<Folder, GitChangeAnswer>('workspace:git-unstage-all'),
  /** New files are deleted, so the user has agreed before. */
  discardGitPaths: request<Paths, GitChangeAnswer>('workspace:git-discard'),
  /** Likewise. What is staged stays. */
  discardAllGitChanges: request<Folder, GitChangeAnswer>('workspace:git-discard-all'),
  /** Brings back what was discarded last and is not back yet. Conflicts show what has changed there since. */
  restoreDiscardedGitChanges: request<Folder, GitChangeAnswer>('workspace:git-discard-restore'),
  /** Commits what is staged; an empty message gets a default one. */
  commitGit: request<
    Folder & { message?: string; allowEmpty?: boolean; authorName?: string; authorEmail?: string },
    GitChangeAnswer
  >('workspace:git-commit'),
  /** Of this repository from now on, where git has not been told. */
  setGitAuthor: request<Folder & { authorName: string; authorEmail: string }, GitChangeAnswer>(
    'workspace:git-author',
  ),
  stashGitChanges: request<Folder, GitChangeAnswer>('workspace:git-stash'),
  /** Brings back what was stashed last, on this branch if there is any. It stays in the stash where it no longer fits. */
  restoreGitStash: request<Folder, GitChangeAnswer>('workspace:git-stash-restore'),
  getGitConflict: request<Folder & { path: string }, GitConflictState>('workspace:git-conflict'),
  resolveGitConflict: request<Folder & { path: string; version: GitConflictVersion }, GitChangeAnswer>(
    'workspace:git-conflict-resolve',
  ),
  continueGitOperation: request<Folder, GitChangeAnswer>('workspace:git-operation-continue'),
  abortGitOperation: request<Folder, GitChangeAnswer>('workspace:git-operation-abort'),

  checkoutGitBranch: request<Branch, GitChangeAnswer>('workspace:git-checkout-branch'),
  stashAndCheckoutGitBranch: request<Branch, GitChangeAnswer>('workspace:git-stash-checkout-branch'),
  commitAndCheckoutGitBranch: request<Branch, GitChangeAnswer>('workspace:git-commit-checkout-branch'),
  createGitBranch: request<Folder & { branchName: string }, GitChangeAnswer>('workspace:git-create-branch'),
  /** Of all remotes when none is named. */
  fetchGit: request<Folder & { remoteName?: string }, GitChangeAnswer>('workspace:git-fetch'),
  /**
   * For whenever the user may look at the repository: fetches if the last time is some minutes ago, with `isSoon` some
   * seconds, and if the user has used its remote through the application before. Never fails for want of a network; what
   * is new invalidates the repository.
   */
  fetchGitWhenDue: request<Folder & { isSoon?: boolean }, Done>('workspace:git-fetch-when-due'),
  /** With `isFetched` it works with what `fetchGit` has just brought, and waits for no network. */
  pullGit: request<Exchange & { isFetched?: boolean }, GitChangeAnswer>('workspace:git-pull'),
  pushGit: request<Exchange, GitChangeAnswer>('workspace:git-push'),
  pushGitCommitToRemote: request<
    Folder & {
      remoteName: string;
      destinationBranch: string;
      expectedHeadCommitId: string;
      expectedBranch: string;
    },
    GitChangeAnswer
  >('workspace:git-push-commit-to-remote'),
  publishGitBranch: request<Folder & { remoteName?: string }, GitChangeAnswer>(
    'workspace:git-publish-branch',
  ),
  syncGit: request<Folder, GitChangeAnswer>('workspace:git-sync'),

  initGitRepository: request<Folder, GitChangeAnswer>('workspace:git-init'),
  removeGitRemote: request<Folder & { remoteName?: string }, GitChangeAnswer>('workspace:git-remove-remote'),
  readMarrovekConfig: request<Folder, MarrovekWorkspaceConfig>('workspace:marrovek-config-read'),
  writeMarrovekConfig: request<Folder & { config: MarrovekWorkspaceConfig }, MarrovekWorkspaceConfig>(
    'workspace:marrovek-config-write',
  ),

  startGitRepositoryWatch: request<Folder, GitRepositoryWatch>('git-repository:watch-start'),
  stopGitRepositoryWatch: request<{ subscriptionId: string }, Done>('git-repository:watch-stop'),
  onGitRepositoryInvalidated: subscription<GitRepositoryInvalidation>('git-repository:invalidated'),
  onGitRepositoryWindowFocus: subscription<{ readonly focused: boolean }>('git-repository:window-focus'),
};

export const gitAutoCommitBridge = {
  /** Those of a folder, or of the application. */
  getGitAutoCommitSettings: request<Partial<Folder>, AutoCommitSnapshot>('git-auto-commit:get-settings'),
  setGitAutoCommitExperimentalOptIn: request<{ enabled: boolean }, AutoCommitSnapshot>(
    'git-auto-commit:set-experimental-opt-in',
  ),
  setGitAutoCommitWorkspacePolicy: request<Folder & Partial<AutoCommitPolicy>, AutoCommitSnapshot>(
    'git-auto-commit:set-workspace-policy',
  ),
  /** Something of it has changed in one of the window's folders, or the user has chosen something else elsewhere. */
  onGitAutoCommitStateChanged: subscription<AutoCommitSnapshot>('git-auto-commit:state'),
};
