import type { GitOperationKind } from './workspace-git-status.ts';

/**
 * Whose version git calls "ours". A rebase and the stash put the user's work on top of what the others have, so there it
 * is theirs.
 */
export function isOursMine(kind: GitOperationKind | null): boolean {
  return kind === 'merge' || kind === 'cherry-pick' || kind === 'revert';
}
