import type { GitCommitChange, GitFileDiff } from '#shared/git/workspace-git-history.ts';

/** What a list of commits knows of a file, while its lines are missing. */
export function describeUnreadChange(change: GitCommitChange): GitFileDiff {
  const { status } = change;
  const isKnown = status === 'added' || status === 'deleted' || status === 'renamed';
  return {
    ...change,
    status: isKnown ? status : 'modified',
    binary: false,
    lines: [],
    truncated: false,
    omittedLines: 0,
  };
}
