/*
 * Turns the state read from a repository into what the source control view shows: groups of files,
 * the commit box, a running operation, the remote and the actions that are possible. Each status
 * entry first becomes one or two resources, and groups and action flags are both derived from that
 * one list, so they cannot disagree. The remote is judged separately, from the branch, the sync
 * target and the counts of commits. Nothing here calls git.
 */
import { isOursMine } from '#shared/git/ours-is-mine.ts';
import type {
  GitBranch,
  GitOperationKind,
  GitOperationState,
  GitSourceControlResource,
  GitSourceControlSnapshot,
  GitStatusEntry,
  GitSyncTarget,
} from '#shared/git/workspace-git-status.ts';
import { describeStagedPaths } from '../changes/commit-message.ts';
import { DETACHED } from './git-branches.ts';
import { buildGitSourceControlResource, gitStatusCodeToLabel, NO_FILES } from './source-control-resource.ts';

interface RepositoryState {
  readonly entries: readonly GitStatusEntry[];
  readonly branchName: string | null;
  readonly currentBranch: GitBranch | null;
  readonly headCommitId: string | null;
  readonly syncTarget: GitSyncTarget | null;
  readonly repositoryOperation: GitOperationState | null;
}

/** In the order of the view; those with `always` are shown empty as well. */
const GIT_RESOURCE_GROUPS = [
  { id: 'merge', label: 'Merge Changes' },
  { id: 'index', label: 'Staged Changes', always: true },
  { id: 'workingTree', label: 'Changes', always: true },
  { id: 'untracked', label: 'Untracked Changes' },
] as const;

export function buildGitSourceControlSnapshot(state: RepositoryState): GitSourceControlSnapshot {
  const { branchName, repositoryOperation } = state;
  const all = state.entries.flatMap((entry) => buildResources(entry, repositoryOperation?.kind ?? null));
  const groups = GIT_RESOURCE_GROUPS.map((group) => ({
    id: group.id,
    label: group.label,
    always: 'always' in group,
    resources: all.filter((resource) => resource.group === group.id),
  }));
  const staged = all.filter((resource) => resource.staged);
  const hasConflicts = all.some((resource) => resource.conflict);
  // Whatever is not staged counts, so untracked files and conflicts make this true as well.
  const hasChanges = all.length > staged.length;
  // Stays null when nothing is under way. `canCommit` below requires that, so a merge whose
  // conflicts are solved can be continued but not committed.
  const operation = repositoryOperation && {
    ...repositoryOperation,
    canContinue: !hasConflicts,
    canAbort: true,
  };
  const place = branchName === null || branchName === DETACHED ? '' : ` on ${branchName}`;
  return {
    input: {
      placeholder: `Message (⌘↩ to commit${place})`,
      defaultMessage: describeStagedPaths(staged.map(({ path }) => path)),
    },
    groups: groups
      .filter(({ always, resources }) => always || resources.length > 0)
      .map(({ id, label, resources }) => ({ id, label, resources })),
    operation,
    remote: buildRemoteSummary(state),
    actions: {
      canStageAll: hasChanges,
      canUnstageAll: staged.length > 0,
      canDiscardAll: hasChanges,
      canCommit: staged.length > 0 && !hasConflicts && !operation,
      canContinue: operation?.canContinue ?? false,
      canAbort: operation?.canAbort ?? false,
    },
  };
}

/** A file that was staged and then changed again is in two groups. */
function buildResources(entry: GitStatusEntry, kind: GitOperationKind | null): GitSourceControlResource[] {
  const { staged, unstaged, status } = entry;
  if (status === 'conflict') {
    const resource = buildGitSourceControlResource('merge', entry, 'conflict');
    // "DU": ours has deleted it, theirs has not. "UD" is the other way round.
    const isDeletedOnce = (staged === 'D') !== (unstaged === 'D');
    if (!isDeletedOnce) return [resource];
    // With "DU" the left side is true, and the answer is "me" if ours is mine for this operation,
    // otherwise "others". With "UD" it is reversed: ours being mine then gives "others".
    return [{ ...resource, deletedBy: isOursMine(kind) === (staged === 'D') ? 'me' : 'others' }];
  }
  if (status === 'untracked') return [buildGitSourceControlResource('untracked', entry, 'untracked')];
  // "MM" yields a row in both groups, "R." only one in the index.
  return [
    ...(staged ? [buildGitSourceControlResource('index', entry, gitStatusCodeToLabel(staged))] : []),
    ...(unstaged
      ? [buildGitSourceControlResource('workingTree', entry, gitStatusCodeToLabel(unstaged))]
      : []),
  ];
}

function buildRemoteSummary(state: RepositoryState): GitSourceControlSnapshot['remote'] {
  const { branchName, currentBranch, headCommitId, syncTarget: target } = state;
  // The counts of the sync target win over those that git lists for the branch itself.
  const { ahead, behind } = target ?? currentBranch ?? { ahead: 0, behind: 0 };
  const isIdle = state.repositoryOperation === null;
  const hasBranch = branchName !== null && branchName !== DETACHED;
  const hasTarget = Boolean(target?.remote && target.branch);
  const exists = target?.exists ?? false;
  // Where one can only pull, commits of one's own have no place yet, so the branch counts as
  // unpublished as soon as it is ahead. `exists` stays true, and pulling remains possible.
  const isPublished = exists && !(target?.pullOnly && ahead > 0);
  // Before the first commit there is nothing to publish, although the branch already has a name.
  const canPublish = isIdle && hasBranch && hasTarget && !isPublished && headCommitId !== null;

  // The first match wins, so the order matters: counts are looked at only once the branch is known
  // to be published.
  function describeState(): GitSourceControlSnapshot['remote']['state'] {
    if (branchName === null && headCommitId === null && !target) return 'no-repository';
    if (!hasBranch) return 'no-branch';
    if (!hasTarget) return 'no-remote';
    if (!isPublished) return 'publish';
    if (ahead > 0 && behind > 0) return 'diverged';
    if (behind > 0) return 'incoming';
    return ahead > 0 ? 'outgoing' : 'synced';
  }

  // One ahead and one behind allows a pull and a sync, but no push until the incoming commit is
  // in. During an operation all four are off.
  return {
    target,
    currentBranch: branchName,
    upstream: target?.ref ?? currentBranch?.upstream ?? null,
    ahead,
    behind,
    incomingFileSummary: target?.incomingFileSummary ?? NO_FILES,
    incomingPreview: target?.incomingPreview ?? [],
    outgoingPreview: target?.outgoingPreview ?? [],
    canPull: isIdle && exists && behind > 0,
    canPush: isIdle && isPublished && ahead > 0 && behind === 0,
    canSync: canPublish || (isIdle && exists && ahead + behind > 0),
    canPublish,
    state: describeState(),
  };
}

/**
 * An untracked entry has "?" on both sides, which is neither staged nor unstaged.
 */
export function hasStagedStatus({ staged }: GitStatusEntry): boolean {
  return staged !== null && staged !== '?';
}

export function hasUnstagedStatus({ unstaged }: GitStatusEntry): boolean {
  return unstaged !== null && unstaged !== '?';
}
