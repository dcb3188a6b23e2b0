import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { findCloudProject } from '#shared/git/cloud-remotes.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { cloudDialog, openCloudDialog } from '../../cloud/cloud-dialog-state.ts';
import { describeGitFailure, describeStatusFailure } from '../describe-git-failure.ts';
import type { GitControllerState } from '../git-controller.ts';
import { asksForAuthor } from '../git-failures.ts';

interface OperationNotesProps {
  readonly state: GitControllerState;
  readonly onShowFailure: () => void;
}

/** What has gone wrong, where everybody sees it: below the header of the list, and of a change that is open. */
export function OperationNotes({ state, onShowFailure }: OperationNotesProps): ReactNode {
  const { t } = useLocalization();
  const { canPublish } = useStoreState(cloudDialog);
  const { status, statusError, failure, leftInStash } = state;
  if (!status?.isRepo) return null; // the setup tells what is wrong there
  const hasConflicts = status.entries.some(({ conflict }) => conflict);
  /** By the list of conflicts, or by a dialog. */
  const isToldElsewhere =
    (failure?.code === 'pull-conflict' && hasConflicts) || (failure !== null && asksForAuthor(failure));
  /** Nobody knows the password of a folder with a whole project: the cloud gives it another one. */
  const needsCloudKey =
    canPublish &&
    failure?.code === 'sign-in' &&
    status.effectiveHosting.kind === 'marrovek-cloud' &&
    findCloudProject(status.remotes)?.scopeId === null;
  return (
    <>
      {failure && !isToldElsewhere && (
        <div className="git-note danger" role="alert" dir="auto">
          {needsCloudKey ? t('source-control.error.cloudKey') : describeGitFailure(failure, t)}
          {needsCloudKey && (
            <Button isCompact onClick={() => openCloudDialog('settings')}>
              {t('cloud.settings.connectAgain')}
            </Button>
          )}
          <Button isCompact tone="quiet" onClick={onShowFailure}>
            {t('source-control.action.details')}
          </Button>
        </div>
      )}
      {statusError !== null && (
        <p className="git-note danger" role="alert" dir="auto">
          {describeStatusFailure(statusError, t)}
        </p>
      )}
      {leftInStash && (
        <p className="git-note" role="alert">
          {t('source-control.status.leftInStash')}
        </p>
      )}
    </>
  );
}
