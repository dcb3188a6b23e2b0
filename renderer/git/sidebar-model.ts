/*
 * Turns a git status into what the list of changes draws: its sections, their counts and the main
 * action of each. The resource groups are sorted and, outside professional mode, joined into one
 * list. Conflicts and an unfinished operation then decide which actions remain, and `offerPush`
 * picks the one for commits that still have to be sent, partly in the words of the sync state.
 * Nothing is kept between calls, so a new status needs a new model.
 */
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { isReadableName } from '#shared/git/readable-name.ts';
import type {
  GitResourceGroupId,
  GitSourceControlResource,
  GitSourceControlSnapshot,
  WorkspaceGitStatus,
} from '#shared/git/workspace-git-status.ts';
import { inExplorerOrder } from '#ui/explorer/tree/reading-order.ts';
import type { GitDisplayMode } from './display-mode.ts';
import type { GitSyncState } from './sync-state.ts';

export interface GitPrimaryAction {
  readonly kind: 'publish' | 'push' | 'commit' | 'continue';
  readonly label: string;
  readonly title: string;
  /**
   * The action is offered but cannot run yet, and `title` may say what has to come first. Where an
   * action is not offered at all, the model holds null instead.
   */
  readonly disabled: boolean;
  readonly loadingLabel: string;
  readonly icon: 'upload' | 'plus' | 'check';
}

/**
 * Derived from the returned object, so a field added there needs no second declaration.
 */
export type SourceControlSidebarModel = ReturnType<typeof buildSourceControlSidebarModel>;

/** What the list of changes shows, and which of its actions would work. */
export function buildSourceControlSidebarModel({
  status,
  syncState,
  displayMode,
  t,
}: {
  readonly status: WorkspaceGitStatus | null;
  readonly syncState: GitSyncState;
  readonly displayMode: GitDisplayMode;
  readonly t: MessageFormatter;
}) {
  // Without a status everything below falls back to empty lists, a count of zero and no actions.
  const sourceControl = status?.sourceControl ?? null;
  const resourcesOf = (id: GitResourceGroupId): readonly GitSourceControlResource[] =>
    sourceControl?.groups.find((group) => group.id === id)?.resources ?? [];

  const mergeResources = inExplorerOrder(resourcesOf('merge'));
  const hasConflicts = mergeResources.length > 0;
  const repositoryOperation = sourceControl?.operation ?? null;
  const professionalMode = displayMode === 'professional';
  const staged = resourcesOf('index');
  const working = [...resourcesOf('workingTree'), ...resourcesOf('untracked')];
  // Empty outside professional mode, which also turns off the staged section and its commit
  // action.
  const stagedResources = professionalMode ? inExplorerOrder(staged) : [];
  // What git itself stages in the middle of a merge is no change of the user's.
  const isOneList = !professionalMode && repositoryOperation === null;
  // For a joined list the working resources go first, since `joinByPath` prefers them. During an
  // operation outside professional mode the join is skipped, so staged files appear in neither
  // list.
  const workingResources = inExplorerOrder(isOneList ? joinByPath(working, staged) : working);
  // Conflicts are tested on their own, so they block even when no operation is reported.
  const isBlocked = hasConflicts || repositoryOperation !== null;
  const committedCount = Math.max(0, sourceControl?.remote.ahead ?? 0);
  // Null in two cases: there is no source control state, or `offerPush` finds nothing to offer.
  const committedPrimaryAction = sourceControl && offerPush(sourceControl.remote, isBlocked, syncState, t);
  // A branch that can be published may have a count of 0. The section shows all the same, or the
  // publish action would have no place.
  const showCommittedSection = committedCount > 0 || committedPrimaryAction !== null;
  const showStagedSection = stagedResources.length > 0;
  const showUnstagedSection = workingResources.length > 0;

  // Never disabled, because the model includes it only when the operation says that it can
  // continue.
  const continueAction: GitPrimaryAction = {
    kind: 'continue',
    label: t('source-control.sync.continue'),
    title: t('source-control.sync.continueTitle'),
    disabled: false,
    loadingLabel: t('source-control.sync.continuing'),
    icon: 'check',
  };
  const canCommit = sourceControl?.actions.canCommit ?? false;
  // Conflicts are named before missing staged files: while they last, staging something is not the
  // advice to give.
  const commitTitle = canCommit
    ? 'source-control.sync.commitStaged'
    : hasConflicts
      ? 'source-control.sync.resolveBeforeSync'
      : 'source-control.sync.stageBeforeCommit';
  const commitAction: GitPrimaryAction = {
    kind: 'commit',
    label: t('source-control.sync.commit'),
    title: t(commitTitle),
    disabled: !canCommit,
    loadingLabel: t('source-control.action.committing'),
    icon: 'plus',
  };

  // `showCleanSection` asks for a repository explicitly. With a null status all the other flags
  // are false as well, and the list would otherwise claim to be clean before anything is known.
  return {
    professionalMode,
    repositoryOperation,
    hasConflicts,
    mergeResources,
    stagedResources,
    workingResources,
    /** What a submodule holds is its own affair. */
    discardableResources: workingResources.filter(
      ({ submodule, path }) => !submodule && isReadableName(path),
    ),
    committedCount,
    committedResources: sourceControl?.remote.outgoingPreview ?? [],
    committedPrimaryAction,
    operationPrimaryAction: repositoryOperation?.canContinue ? continueAction : null,
    stagedPrimaryAction: showStagedSection && !repositoryOperation ? commitAction : null,
    showCommittedSection,
    showStagedSection,
    showUnstagedSection,
    showCleanSection:
      status?.isRepo === true &&
      !isBlocked &&
      !showCommittedSection &&
      !showStagedSection &&
      !showUnstagedSection,
    showStageAndCommitAction: showUnstagedSection && !isBlocked,
    sectionContext: {
      merge: hasConflicts
        ? t('source-control.commit.conflicts', { count: mergeResources.length })
        : t('source-control.sync.readyToContinue'),
      committed: t('source-control.commit.commits', { count: committedCount }),
      staged: t('source-control.commit.files', { count: stagedResources.length }),
      unstaged: t('source-control.commit.files', { count: workingResources.length }),
    },
  };
}

/** A file that was staged, perhaps in a terminal, and changed since is one change for people. */
function joinByPath(
  working: readonly GitSourceControlResource[],
  staged: readonly GitSourceControlResource[],
): readonly GitSourceControlResource[] {
  // With working files a and b and staged files b and c the result is a, b, c, where b is the
  // working resource. Its staged twin is dropped.
  const paths = new Set(working.map(({ path }) => path));
  return [...working, ...staged.filter(({ path }) => !paths.has(path))];
}

/**
 * The order of the cases matters: publishing wins, then a diverged branch, then a plain push. Null
 * means that none of them applies.
 */
function offerPush(
  remote: GitSourceControlSnapshot['remote'],
  isBlocked: boolean,
  { pushLabel, pushTitle, pushDisabled }: GitSyncState,
  t: MessageFormatter,
): GitPrimaryAction | null {
  // While the repository is blocked, the title gives the reason instead of the target of the push.
  const title = isBlocked ? t('source-control.sync.resolveBeforeSync') : pushTitle;
  const push = {
    kind: 'push',
    label: pushLabel,
    loadingLabel: t('source-control.sync.pushing'),
    icon: 'upload',
  } as const;
  if (remote.canPublish) {
    return {
      kind: 'publish',
      label: t('source-control.sync.publish'),
      title,
      disabled: isBlocked,
      loadingLabel: t('source-control.sync.publishing'),
      icon: 'upload',
    };
  }
  // Disabled whatever the other flags say. It keeps `pushTitle`, which for a diverged branch asks
  // to pull first, even if the repository is blocked as well.
  if (remote.state === 'diverged') return { ...push, title: pushTitle, disabled: true };
  if (remote.canPush) return { ...push, title, disabled: isBlocked || pushDisabled };
  return null;
}
