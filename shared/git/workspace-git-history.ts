import type { GitBranch, GitResourceStatus } from './workspace-git-status.ts';

/** A file that a commit has changed. The counts are of lines; null for a binary file. */
export interface GitCommitChange {
  readonly path: string;
  /** Where a renamed or copied file comes from. */
  readonly oldPath: string | null;
  readonly status: GitResourceStatus;
  readonly additions: number | null;
  readonly deletions: number | null;
}

export interface GitHistoryCommit {
  readonly commit_id: string;
  /** The branch that was merged into comes first. */
  readonly parent_ids: readonly string[];
  readonly author_name: string;
  readonly author_email: string;
  readonly created_at: string | null;
  readonly message: string;
  readonly changes: readonly GitCommitChange[];
  /** What git draws left of the commit, such as "| *", and in the lines below it. */
  readonly graph_prefix: string;
  readonly graph_continuation_prefixes: readonly string[];
}

export interface GitBranchGraph {
  readonly isRepo: boolean;
  /** "detached" when no branch is checked out. */
  readonly branch: string | null;
  readonly headCommitId: string | null;
  readonly branches: readonly GitBranch[];
  /** Of the current branch, the newest first. */
  readonly commits: readonly GitHistoryCommit[];
  /** Of all branches and tags. */
  readonly allCommits: readonly GitHistoryCommit[];
}

export interface GitDiffLine {
  readonly kind: 'hunk' | 'add' | 'remove' | 'context';
  readonly text: string;
  readonly oldLine?: number;
  readonly newLine?: number;
}

export interface GitFileDiff {
  readonly path: string;
  readonly oldPath: string | null;
  readonly status: 'modified' | 'added' | 'deleted' | 'renamed';
  readonly binary: boolean;
  /** The first ones, when there are too many to show. The counts are of all. */
  readonly lines: readonly GitDiffLine[];
  readonly additions: number | null;
  readonly deletions: number | null;
  readonly truncated: boolean;
  readonly omittedLines: number;
}

export interface GitDiffDetail {
  readonly commit_id: string;
  readonly files: readonly GitFileDiff[];
}

export interface GitCommitDetail extends GitDiffDetail {
  /** What the message says below its title. */
  readonly body: string;
}
