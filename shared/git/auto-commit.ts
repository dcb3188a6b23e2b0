/** Why new files have not been committed. */
export type AutoCommitObstacle =
  | 'no-new-files'
  /** The user's own work in the repository is not finished. */
  | 'operation-in-progress'
  | 'user-staged-changes'
  /** The user has to do something first. */
  | 'named-branch-required'
  | 'author-identity-required'
  | 'commit-signing-required'
  | 'too-many-new-files'
  | 'sensitive-file'
  | 'unsupported-file'
  /** Something moved meanwhile; the next run may find a better moment. */
  | 'busy'
  | 'content-changed'
  | 'documents-not-saved'
  /** A hook has refused it, most likely. */
  | 'commit-rejected'
  | 'failed';

export type AutoCommitOutcome =
  | { readonly commitId: string; readonly pathCount: number }
  | {
      readonly commitId: null;
      readonly reason: AutoCommitObstacle;
      /** The file that stands in the way. */
      readonly path?: string;
    };

/** What the user has chosen for one checkout. */
export interface AutoCommitPolicy {
  readonly enabled: boolean;
  /** Between two automatic commits at least. */
  readonly minimumIntervalMs: number;
}

/** "off" also where something else than the policy keeps the mode from working. */
export interface AutoCommitProgress {
  readonly state: 'off' | 'idle' | 'waiting' | 'running';
  /** While it waits, in milliseconds. Activity until then postpones it. */
  readonly nextRunAt: number | null;
}

export interface AutoCommitSnapshot extends AutoCommitProgress {
  /** Null when the answer is about no folder. */
  readonly rootPath: string | null;
  /** Without it the mode commits nothing in any project. */
  readonly experimentalOptIn: boolean;
  readonly repository: boolean;
  readonly policy: AutoCommitPolicy;
  /** How the last run has ended since the folder was opened. */
  readonly lastResult: (AutoCommitOutcome & { readonly occurredAt: number }) | null;
}
