/** What may have changed, which tells others how much they have to read again. */
type GitRefreshCause = 'working-tree' | 'index' | 'refs' | 'ui-configuration' | 'repository';

type GitRefreshSource = 'external' | 'manual' | 'mutation' | 'focus' | 'retry';

export interface GitRefreshReason {
  readonly cause: GitRefreshCause;
  readonly source: GitRefreshSource;
  /** Names the operation or the occasion. */
  readonly detail: string;
  /** Of a retry: how many there have been in a row. */
  readonly attempt?: number;
}

const CAUSES: Readonly<Record<string, GitRefreshCause>> = {
  'working-tree': 'working-tree',
  discard: 'working-tree',
  index: 'index',
  stage: 'index',
  unstage: 'index',
  ref: 'refs',
  fetch: 'refs',
  commit: 'refs',
  checkout: 'refs',
  pull: 'refs',
  push: 'refs',
  publish: 'refs',
  'stash-checkout': 'refs',
  'commit-checkout': 'refs',
  configuration: 'ui-configuration',
};

/** `operation` is a change that we make, or the reason that the watch of the repository gives. */
export function createGitInvalidationReason(
  operation: string,
  source: GitRefreshSource = 'external',
): GitRefreshReason {
  return { cause: CAUSES[operation] ?? 'repository', source, detail: operation };
}
