/*
 * Chooses what the sidebar shows for the current git state: loading, a failed reading, the setup
 * of a repository, or its changes. For a repository, the status and display mode are turned into a
 * sync state and a model, and these decide which buttons exist, which are enabled and which one
 * stands out. User actions go to the controller, whose new state comes back through the props.
 * Kept locally is just the question before a discard, which stands between the request and the
 * controller call.
 */
import { Check } from 'lucide-react';
import { useMemo, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitSourceControlResource } from '#shared/git/workspace-git-status.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { EmptyState } from '#ui/kit/controls/empty-state.tsx';
import { SidebarEmptyState } from '#ui/kit/sidebar/sidebar.tsx';
import { isLongOperation, type GitController, type GitControllerState } from '../git-controller.ts';
import { describeGitFailure, describeStatusFailure } from '../describe-git-failure.ts';
import { useGitDisplayMode } from '../display-mode.ts';
import type { WorkingFileSelection } from '../selected-change.ts';
import { buildSourceControlSidebarModel } from '../sidebar-model.ts';
import { getGitSyncState } from '../sync-state.ts';
import { ChangesSections } from './changes-sections.tsx';
import { CommitMessageField } from './commit-message-field.tsx';
import { DiscardQuestion } from './discard-question.tsx';
import { GitBackupCard } from './git-backup-card.tsx';
import { GitRepositorySetup } from './git-repository-setup.tsx';
import { MoreActions } from './more-actions.tsx';
import {
  GitIncomingNotice,
  GitLoadingState,
  GitOperationButton,
  OPERATION_ICONS,
} from './operation-button.tsx';
import './git-sidebar.css';

export interface GitSidebarProps {
  readonly state: GitControllerState;
  readonly actions: GitController;
  readonly selection: WorkingFileSelection | null;
  readonly onSelect: (selection: WorkingFileSelection) => void;
}

/** The changes of a project, and what can be done with them. */
export function GitSidebar(props: GitSidebarProps): ReactNode {
  const { state, actions } = props;
  const { status, statusError, operation, failure } = state;
  const { t } = useLocalization();
  // Null means that no reading has succeeded so far. Without an error that is shown as loading,
  // with one as an alert and a button to try again. An error that comes while a status is known
  // does not end up here, so the list of changes stays on screen.
  if (status === null) {
    if (statusError === null) return <GitLoadingState label={t('source-control.status.readingGit')} />;
    return (
      <SidebarEmptyState layout="vertical" tone="danger" role="alert" dir="auto">
        {describeStatusFailure(statusError, t)}
        <Button onClick={actions.refresh}>{t('common.action.refresh')}</Button>
      </SidebarEmptyState>
    );
  }
  // The failure is shown inside the setup because OperationNotes draws nothing as long as there is
  // no repository.
  if (!status.isRepo) {
    return (
      <GitRepositorySetup
        pending={operation === 'init'}
        error={failure && describeGitFailure(failure, t)}
        onEnable={() => void actions.initialize()}
      />
    );
  }
  // Status is passed a second time, after the null check, so that the component below can rely on
  // it without checking again.
  return <RepositoryChanges {...props} status={status} />;
}

function RepositoryChanges({
  state,
  actions,
  selection,
  onSelect,
  status,
}: GitSidebarProps & { readonly status: NonNullable<GitControllerState['status']> }): ReactNode {
  const { t, formatNumber } = useLocalization();
  const { operation, statusError } = state;
  const displayMode = useGitDisplayMode(status);
  // Depends on the status and not on the whole state. The commit message is part of that state
  // too, so typing does not rebuild the model as long as the status object stays the same.
  const { syncState, model } = useMemo(() => {
    const sync = getGitSyncState(status, t);
    const shown = buildSourceControlSidebarModel({ status, syncState: sync, displayMode, t });
    return { syncState: sync, model: shown };
  }, [status, displayMode, t]);
  /** What the user is asked about before it is lost. */
  const [discarding, setDiscarding] = useState<readonly GitSourceControlResource[] | 'all' | null>(null);
  // Switches off the buttons here during long operations. The operation itself is still passed
  // down, because a button compares it with its own key to show that it is the one running.
  const isBusy = isLongOperation(operation);
  // Being behind is not enough, since the sync state can also forbid a pull. Even then pulling
  // stands out only when no commit is at hand: with 2 commits incoming, no conflicts, no operation
  // to continue and files ready to commit, primary is 'commit' and the pull button stays neutral.
  const canPull = syncState.behind > 0 && !syncState.pullDisabled;
  // A missing action gives undefined, which is not false, so this holds only if the action exists
  // and is enabled.
  const canCommit = model.stagedPrimaryAction?.disabled === false;
  const hasCommitAction = canCommit || model.showStageAndCommitAction;
  /** The one action that is drawn as the next step. */
  const primary = model.hasConflicts
    ? null
    : model.operationPrimaryAction
      ? 'continue'
      : canCommit
        ? 'commit'
        : model.showStageAndCommitAction
          ? 'stage-and-commit'
          : canPull
            ? 'sync'
            : 'push';
  // Prefers what is staged and stages the rest only when there is no staged commit to make. The
  // message field gets null in place of this function while busy or without a commit action, so
  // its shortcut cannot start one then.
  const commit = (): void => void (canCommit ? actions.commitStaged() : actions.stageAndCommit());

  // The message field stays while it holds text, even if there is nothing to commit, so that a
  // half-written message does not vanish with the last change. The clean state needs a status
  // without an error: after a failed reading the sections are drawn, since the old status no
  // longer proves that nothing has changed.
  return (
    <div className="git-sidebar">
      {syncState.behind > 0 && (
        <GitIncomingNotice
          count={syncState.behind}
          diverged={syncState.ahead > 0}
          title={syncState.pullTitle}
          disabled={isBusy || !canPull}
          operation={operation}
          primary={primary === 'sync'}
          onPull={() => void actions.pull()}
        />
      )}
      {(hasCommitAction || state.message !== '') && (
        <CommitMessageField
          message={state.message}
          onChange={actions.setMessage}
          onCommit={hasCommitAction && !isBusy ? commit : null}
        />
      )}
      {model.showCleanSection && statusError === null ? (
        <EmptyState
          icon={<Check size={22} strokeWidth={1.75} />}
          title={t('source-control.clean.title')}
          description={t(
            status.hasSubmodules
              ? 'source-control.clean.detailWithSubmodules'
              : 'source-control.clean.detail',
          )}
        />
      ) : (
        <ChangesSections
          {...{ model, operation, primary, isBusy, selection, onSelect, actions }}
          incoming={status.sourceControl.remote.incomingPreview}
          onDiscard={setDiscarding}
        />
      )}
      <div className="git-sidebar-end">
        <GitBackupCard status={status} />
        {status.stagedElsewhere > 0 && (
          <p className="git-note">
            {t('source-control.status.stagedElsewhere', { count: status.stagedElsewhere })}
          </p>
        )}
        {status.didHitStatusLimit && (
          <output className="git-note">
            {t('source-control.status.limit', { count: formatNumber(status.statusLimit) })}
          </output>
        )}
        {status.discarded > 0 && (
          <GitOperationButton
            label={t('source-control.action.restoreDiscarded')}
            loadingLabel={t('source-control.action.restoringStash')}
            loadingKey="restore-discarded"
            operation={operation}
            disabled={isBusy}
            onClick={() => void actions.restoreDiscarded()}
          />
        )}
        {/* Nobody looks for news in a repository that has just come, before somebody has asked for them. */}
        {model.showCleanSection && status.syncTarget?.exists && syncState.behind === 0 && (
          <GitOperationButton
            label={t('source-control.sync.pull')}
            title={syncState.pullTitle}
            loadingLabel={t('source-control.sync.pulling')}
            loadingKey="pull"
            icon={OPERATION_ICONS.download}
            operation={operation}
            disabled={isBusy}
            onClick={() => void actions.pull()}
          />
        )}
        <MoreActions
          model={model}
          hasCommits={status.headCommitId !== null}
          hasStash={status.stashed > 0}
          operation={operation}
          disabled={isBusy}
          onStash={() => void actions.stash()}
          onRestoreStash={() => void actions.restoreStash()}
          onDiscardAll={() => setDiscarding('all')}
        />
      </div>
      {discarding && (
        <DiscardQuestion
          resources={discarding === 'all' ? model.discardableResources : discarding}
          moreThan={discarding === 'all' && status.didHitStatusLimit ? status.statusLimit : null}
          onCancel={() => setDiscarding(null)}
          onConfirm={() => {
            // Closes the question before the work starts. The handler still holds the old value of
            // discarding, so the choice below is not affected by the reset.
            setDiscarding(null);
            // 'All' goes to the controller as such and not as a list of paths, because the listed
            // files may stop at the status limit. The dialog gets that limit to say that there are
            // more. The flag is true in simple mode, where a staged file looks like any other and
            // has to be unstaged before it can be discarded.
            void (discarding === 'all'
              ? actions.discardAll(!model.professionalMode)
              : actions.discardPaths(
                  discarding.map(({ path }) => path),
                  !model.professionalMode,
                ));
          }}
        />
      )}
    </div>
  );
}
