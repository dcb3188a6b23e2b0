/*
 * Feeds hand-made statuses through summarizeGitBubble and its result on to describeGitBubble, so
 * each row checks the number on the badge and the label together.
 */
import { expect, test } from 'vitest';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import { describeGitBubble, summarizeGitBubble } from './git-bubble.ts';

/**
 * Returns the bare message key plus the inserted label, so "more" with first set to "conflicts"
 * reads "more conflicts".
 */
const t = ((id: string, values?: { first?: string }) =>
  [id.replace('shell.gitBubble.', ''), values?.first].filter(Boolean).join(' ')) as MessageFormatter;

function statusWith(counts: {
  readonly conflicts?: number;
  readonly staged?: number;
  readonly unstaged?: number;
  readonly untracked?: number;
  readonly ahead?: number;
  readonly behind?: number;
}): WorkspaceGitStatus {
  // Conflicts are counted by the status of an entry, the other lists by their length alone, so the
  // same filler serves all four.
  const list = (count = 0) => Array.from({ length: count }, () => ({ status: 'conflict' }));
  return {
    entries: list(counts.conflicts),
    stagedEntries: list(counts.staged),
    unstagedEntries: list(counts.unstaged),
    untrackedEntries: list(counts.untracked),
    sourceControl: { remote: { ahead: counts.ahead ?? 0, behind: counts.behind ?? 0 } },
  } as unknown as WorkspaceGitStatus;
}

// Columns are the name, the status, the separately known incoming count, the expected total and
// the expected label. An ahead of -1 must count as 0 instead of lowering the total.
test.each([
  ['nothing read', null, 0, 0, 'changed'],
  ['nothing read but what the remote has', null, 2, 2, 'incoming'],
  ['changed and new files', statusWith({ unstaged: 2, untracked: 1 }), 0, 3, 'unstaged'],
  ['the larger count of incoming commits', statusWith({ behind: 2 }), 5, 5, 'incoming'],
  ['an unknown number of commits', statusWith({ ahead: -1 }), 0, 0, 'changed'],
  ['conflicts first', statusWith({ conflicts: 1, staged: 1 }), 0, 2, 'more conflicts'],
])('the git button counts %s', (_what, status, incoming, changeCount, label) => {
  const summary = summarizeGitBubble(status, incoming, false);
  expect(summary).toMatchObject({ changeCount, active: changeCount > 0, snapshotReady: status !== null });
  expect(describeGitBubble(summary, t)).toBe(label);
});
