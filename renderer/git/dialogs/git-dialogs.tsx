/*
 * Chooses at most one dialog or notice from the state of the git controller. The order of the
 * checks is the priority: a missing author, a blocked switch, a new branch, files being changed,
 * and last the general failure. The two branch dialogs show a failure inside themselves, so it
 * needs no second window. Answers go back to the controller, whose next state decides what is
 * drawn.
 */
import { useSyncExternalStore, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { describeGitFailure } from '../describe-git-failure.ts';
import { asksForAuthor } from '../git-failures.ts';
import type { GitController } from '../git-controller.ts';
import { BranchSwitchDialog } from './branch-switch-dialog.tsx';
import { CommitAuthorDialog } from './commit-author-dialog.tsx';
import { CreateBranchDialog } from './create-branch-dialog.tsx';
import { GitOperationErrorDialog } from './git-operation-error-dialog.tsx';

interface GitDialogsProps {
  readonly controller: GitController;
  /**
   * Matters for the general failure dialog only; the questions before it appear without it.
   */
  readonly isFailureShown: boolean;
  readonly onHideFailure: () => void;
  readonly isCreatingBranch: boolean;
  readonly onEndCreatingBranch: () => void;
}

/** Whichever question source control has to ask. */
export function GitDialogs({
  controller,
  isFailureShown,
  onHideFailure,
  isCreatingBranch,
  onEndCreatingBranch,
}: GitDialogsProps): ReactNode {
  const { t } = useLocalization();
  const { status, operation, failure, blockedSwitch, isChangingFiles } = useSyncExternalStore(
    controller.subscribe,
    controller.getState,
  );
  // Null without a failure, which the branch dialogs take as no error.
  const message = failure && describeGitFailure(failure, t);
  // Comes first because a blocked switch or a new branch may wait behind it. The failure itself
  // keeps this dialog open, so cancelling has to clear it.
  if (failure && asksForAuthor(failure)) {
    // Only these two operations end with the commit; for others the button says that the work
    // continues.
    const isCommit = failure.operation === 'commit' || failure.operation === 'stage-commit';
    return (
      <CommitAuthorDialog
        action={t(isCommit ? 'source-control.sync.commit' : 'source-control.sync.continue')}
        onCancel={controller.clearFailure}
        onCommit={(author) => void controller.commitAs(author)}
      />
    );
  }
  if (blockedSwitch) {
    return (
      <BranchSwitchDialog
        branchName={blockedSwitch.branchName}
        changeCount={status?.entries.length ?? 0}
        error={message}
        operation={operation}
        onCancel={controller.cancelSwitch}
        onStashAndSwitch={() => void controller.stashAndSwitch()}
        onCommitAndSwitch={() => void controller.commitAndSwitch()}
      />
    );
  }
  if (isCreatingBranch) {
    return (
      <CreateBranchDialog
        busy={operation !== null}
        error={message}
        onCancel={() => {
          // Cleared as well as closed, or the refusal of this name would outlive the dialog.
          controller.clearFailure();
          onEndCreatingBranch();
        }}
        onCreate={(branchName) => {
          // Closes only if the branch was made. Otherwise the dialog stays, with the typed name
          // and the reason.
          void controller.createBranch(branchName).then((isMade) => isMade && onEndCreatingBranch());
        }}
      />
    );
  }
  if (isChangingFiles) {
    return <output className="git-changing-files">{t('source-control.status.changingFiles')}</output>;
  }
  if (!failure || !isFailureShown) return null;
  return (
    <GitOperationErrorDialog
      error={failure}
      onClose={onHideFailure}
      onPull={() => {
        // Hidden before the pull starts, so the old failure does not cover what comes of it.
        onHideFailure();
        void controller.pull();
      }}
    />
  );
}
