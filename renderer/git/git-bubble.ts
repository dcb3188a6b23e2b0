/*
 * Condenses a repository status into counts, and turns those counts into one short label. A status
 * that has not been read yet gives zero for everything but the incoming commits, which the caller
 * can know from elsewhere.
 */
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';

/** What the badge and the tooltip of the git button are made from. */
export interface GitBubbleSummary {
  readonly snapshotReady: boolean;
  readonly conflicts: number;
  readonly unstaged: number;
  readonly staged: number;
  readonly committed: number;
  readonly remoteIncoming: number;
  readonly changeCount: number;
  readonly active: boolean;
  readonly operationActive: boolean;
}

export function summarizeGitBubble(
  status: WorkspaceGitStatus | null,
  incomingCount: number,
  operationActive: boolean,
): GitBubbleSummary {
  const remote = status?.sourceControl.remote;
  // An entry that is also in the staged or unstaged list counts again there, so the total is a sum
  // of the lists and not a number of distinct files.
  const conflicts = status?.entries.filter((entry) => entry.status === 'conflict').length ?? 0;
  const unstaged = status ? status.unstagedEntries.length + status.untrackedEntries.length : 0;
  const staged = status?.stagedEntries.length ?? 0;
  const committed = Math.max(0, remote?.ahead ?? 0);
  // Two sources for the same commits, so the larger one is taken and not the sum: 5 and 2 give 5.
  const remoteIncoming = Math.max(incomingCount, remote?.behind ?? 0);
  const changeCount = unstaged + staged + committed + conflicts + remoteIncoming;
  return {
    snapshotReady: status !== null,
    conflicts,
    unstaged,
    staged,
    committed,
    remoteIncoming,
    changeCount,
    active: changeCount > 0,
    operationActive,
  };
}

export function describeGitBubble(summary: GitBubbleSummary, t: MessageFormatter): string {
  // The order is the priority: the first count above zero names the label, and any further one
  // only turns it into the "more" form.
  const labels = [
    summary.conflicts > 0 && t('shell.gitBubble.conflicts'),
    summary.remoteIncoming > 0 && t('shell.gitBubble.incoming'),
    summary.committed > 0 && t('shell.gitBubble.committed'),
    summary.staged > 0 && t('shell.gitBubble.staged'),
    summary.unstaged > 0 && t('shell.gitBubble.unstaged'),
  ].filter((label) => label !== false);
  const [first] = labels;
  if (first === undefined) return t('shell.gitBubble.changed');
  return labels.length === 1 ? first : t('shell.gitBubble.more', { first });
}
