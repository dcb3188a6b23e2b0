/*
 * Derives the counts, titles and disabled flags for pulling and pushing from one git status. A
 * null status gives zeros and disables both, since `canPull` and `canPush` are then undefined.
 */
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';

/** How the project stands to the branch with which it is kept in step. */
export interface GitSyncState {
  /** Commits that only we have. */
  readonly ahead: number;
  /** Commits that only the others have. */
  readonly behind: number;
  readonly pullTitle: string;
  readonly pullDisabled: boolean;
  readonly pushLabel: string;
  readonly pushTitle: string;
  readonly pushDisabled: boolean;
}

export function getGitSyncState(status: WorkspaceGitStatus | null, t: MessageFormatter): GitSyncState {
  const remote = status?.sourceControl.remote;
  const { remote: remoteName, branch, pullOnly } = remote?.target ?? {};
  // Remote `origin` and branch `main` give `origin/main`. If either is missing, the upstream is
  // named, or nothing. The isolation keeps the name's writing direction from disturbing the
  // sentence around it.
  const name = (at: string | null | undefined): string =>
    bidiIsolate(remoteName && at ? `${remoteName}/${at}` : (remote?.upstream ?? ''));
  // A target that is only pulled from is not where commits go, so the push title names the current
  // branch.
  const pushTarget = name(pullOnly ? remote?.currentBranch : branch);
  const isDiverged = remote?.state === 'diverged';
  return {
    ahead: Math.max(0, remote?.ahead ?? 0),
    behind: Math.max(0, remote?.behind ?? 0),
    pullTitle: t('source-control.sync.pullTitle', { target: name(branch) }),
    pullDisabled: !remote?.canPull,
    pushLabel: t('source-control.sync.push'),
    pushTitle: t(isDiverged ? 'source-control.sync.pullBeforePush' : 'source-control.sync.pushTitle', {
      target: pushTarget,
    }),
    pushDisabled: !remote?.canPush,
  };
}
