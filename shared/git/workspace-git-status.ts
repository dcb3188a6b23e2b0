/** One changed path. All paths are relative to the workspace. */
export interface GitStatusEntry {
  readonly path: string;
  /** Where a renamed or copied file comes from. */
  readonly oldPath: string | null;
  /** Git's letter for what the next commit would change; null for nothing. */
  readonly staged: string | null;
  /** Git's letter for what has changed since then. */
  readonly unstaged: string | null;
  readonly status: 'untracked' | 'added' | 'deleted' | 'renamed' | 'modified' | 'changed' | 'conflict';
  readonly conflict?: true;
  /** It is a repository of its own, of which the commit that is checked out has changed. */
  readonly submodule?: true;
}

export interface GitBranch {
  /** "main", or "origin/main" for what is known of a remote's branch. */
  readonly name: string;
  readonly current: boolean;
  readonly remote: boolean;
  readonly upstream: string | null;
  /** Commits that the upstream lacks. */
  readonly ahead: number;
  /** Commits that only the upstream has. */
  readonly behind: number;
  readonly lastCommitId: string | null;
  readonly lastCommitMessage: string | null;
  readonly lastCommitDate: string | null;
  readonly lastCommitAuthorName: string | null;
}

export interface GitRemote {
  readonly name: string;
  readonly fetchUrl: string | null;
  readonly pushUrl: string | null;
}

export type GitResourceStatus = GitStatusEntry['status'] | 'copied';

export type GitResourceGroupId = 'merge' | 'index' | 'workingTree' | 'untracked';

/** A row of a list of changes. */
export interface GitSourceControlResource {
  readonly id: string;
  readonly group: GitResourceGroupId;
  readonly path: string;
  readonly oldPath: string | null;
  readonly status: GitResourceStatus;
  readonly staged: boolean;
  readonly conflict: boolean;
  /** Of a conflict: the other side has changed the file. */
  readonly deletedBy?: 'me' | 'others';
  readonly submodule?: true;
  readonly letter: string;
}

/** Numbers of files. */
export interface GitComparisonFileSummary {
  readonly total: number;
  readonly added: number;
  readonly modified: number;
  readonly deleted: number;
  readonly renamed: number;
  readonly copied: number;
  readonly changed: number;
}

/** The branch of a remote with which the project is kept in step. */
export interface GitSyncTarget {
  readonly remote: string | null;
  readonly branch: string | null;
  readonly ref: string | null;
  /** Commits come from it, but the current branch goes to the server under its own name. */
  readonly pullOnly: boolean;
  /** The remote had the branch when it was last asked. */
  readonly exists: boolean;
  readonly ahead: number;
  readonly behind: number;
  readonly incomingFileSummary: GitComparisonFileSummary;
  readonly incomingPreview: readonly GitSourceControlResource[];
  readonly outgoingPreview: readonly GitSourceControlResource[];
}

/** How the service that hosts a repository is shown. */
export interface GitHostingIdentity {
  readonly provider: 'github' | 'marrovek-cloud';
  readonly label: string;
  /** Its page for people. */
  readonly href: string | null;
}

export interface GitEffectiveHosting {
  readonly kind: 'marrovek-cloud' | 'github' | 'generic-git' | 'local-only';
  readonly remoteName: string | null;
  readonly branchName: string | null;
  readonly ref: string | null;
  /** False only without a repository. */
  readonly ready: boolean;
  readonly reason: 'configured' | 'remote-detected' | 'upstream-detected' | 'local-only' | 'no-repository';
  readonly identity: GitHostingIdentity | null;
}

/**
 * How far a file with a conflict is resolved: marks stand around both versions, or one of them was left by chance, or one
 * side has deleted what the other has changed.
 */
export type GitConflictState = 'marked' | 'undecided' | 'decided' | 'deleted-by-me' | 'deleted-by-others';
export type GitConflictVersion = 'mine' | 'theirs';

export type GitOperationKind = 'rebase' | 'merge' | 'cherry-pick' | 'revert' | 'am';

/** What git has begun in a checkout and not finished. */
export interface GitOperationState {
  readonly kind: GitOperationKind;
  /** Of a rebase, which leaves its branch meanwhile. */
  readonly branch: string | null;
  /** Changes that were not committed come back at its end. */
  readonly hasChangesAside: boolean;
}

interface GitSourceControlRemoteSummary {
  readonly target: GitSyncTarget | null;
  readonly currentBranch: string | null;
  readonly upstream: string | null;
  readonly ahead: number;
  readonly behind: number;
  readonly incomingFileSummary: GitComparisonFileSummary;
  readonly incomingPreview: readonly GitSourceControlResource[];
  readonly outgoingPreview: readonly GitSourceControlResource[];
  readonly canPull: boolean;
  readonly canPush: boolean;
  readonly canSync: boolean;
  readonly canPublish: boolean;
  readonly state:
    | 'no-repository'
    | 'no-branch'
    | 'no-remote'
    | 'publish'
    | 'diverged'
    | 'incoming'
    | 'outgoing'
    | 'synced';
}

/** What the source-control view shows, and which of its actions would work. */
export interface GitSourceControlSnapshot {
  readonly input: { readonly placeholder: string; readonly defaultMessage: string };
  readonly groups: readonly {
    readonly id: GitResourceGroupId;
    readonly label: string;
    readonly resources: readonly GitSourceControlResource[];
  }[];
  readonly operation:
    | (GitOperationState & { readonly canContinue: boolean; readonly canAbort: boolean })
    | null;
  readonly remote: GitSourceControlRemoteSummary;
  readonly actions: {
    readonly canStageAll: boolean;
    readonly canUnstageAll: boolean;
    readonly canDiscardAll: boolean;
    readonly canCommit: boolean;
    readonly canContinue: boolean;
    readonly canAbort: boolean;
  };
}

/** The state of a project's repository at one moment. */
export interface WorkspaceGitStatus {
  /** The same as long as all the rest is. */
  readonly revision: string;
  readonly isRepo: boolean;
  /** "detached" when no branch is checked out. */
  readonly branch: string | null;
  readonly headCommitId: string | null;
  readonly totalCommits: number;
  readonly entries: readonly GitStatusEntry[];
  readonly stagedEntries: readonly GitStatusEntry[];
  readonly unstagedEntries: readonly GitStatusEntry[];
  readonly untrackedEntries: readonly GitStatusEntry[];
  /** Staged files of the repository outside the folder: the next commit takes them too. */
  readonly stagedElsewhere: number;
  /** How often changes were put aside and not brought back yet. */
  readonly stashed: number;
  /** How often changes were discarded lately and not brought back yet. */
  readonly discarded: number;
  /** What has changed in them is not looked into: their configuration could name programs. */
  readonly hasSubmodules: boolean;
  readonly branches: readonly GitBranch[];
  readonly remotes: readonly (GitRemote & { readonly branches: readonly string[] })[];
  readonly syncTarget: GitSyncTarget | null;
  readonly effectiveHosting: GitEffectiveHosting;
  readonly sourceControl: GitSourceControlSnapshot;
  /** The history is read apart, so both stay empty here. */
  readonly commits: readonly never[];
  readonly allCommits: readonly never[];
  readonly statusLimit: number;
  /** There are more changes than `entries` holds. */
  readonly didHitStatusLimit: boolean;
}
