/*
 * Shows a publishing that has stopped and offers the ways on that its state allows. One main
 * button carries the next action, which either starts the publishing again or finishes a cleanup.
 * Deleting the empty project, and publishing when the failure named a folder, first go through a
 * dialog, and `asks` holds which of the two is open. The answers end in `publish` or `abandon` of
 * the shared publishing object, whose store then feeds the view again through `folder` and
 * `state`.
 */
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { CloudInitializationState, CloudStartAction } from '#shared/cloud/cloud-publishing.ts';
import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';
import { useCloudAnswer, useIsOffline } from '../answers/cloud.ts';
import { CloudLanding } from '../dialog/cloud-landing.tsx';
import type { CloudGit } from '../dialog/cloud-page-props.ts';
import { listCloudOrganizations } from '../organizations/organization-questions.ts';
import { RemoveOccupiedRemote } from '../project-settings/remove-cloud-remote.tsx';
import type { CloudPublishing, FolderPublishing } from './cloud-publishing.ts';
import {
  formatCloudInitializeError,
  formatCloudPublishDescription,
  formatCloudPublishStatus,
} from './publish-texts.ts';

interface CloudPublishStoppedProps {
  readonly publishing: CloudPublishing;
  readonly workspace: Workspace;
  readonly git: CloudGit;
  readonly folder: FolderPublishing;
  readonly state: CloudInitializationState;
  readonly status: WorkspaceGitStatus;
}

/** Says what is safe, and leads on from there. */
export function CloudPublishStopped(props: CloudPublishStoppedProps): ReactNode {
  const { publishing, workspace, git, folder, state, status } = props;
  const { t } = useLocalization();
  const isOffline = useIsOffline();
  useCloudAnswer(listCloudOrganizations); // an answer tells that the cloud is there again, and here nothing else asks
  const [asks, setAsks] = useState<'abandon' | 'upper-folder' | null>(null);
  const { availableActions, operationId, organizationId, projectName, selectedSourceBranch } = state;
  const { failure } = folder;
  // Set only when the last failure names a folder. The main button then opens a question first;
  // otherwise it goes on at once.
  const upperFolder = failure?.folder ?? null;
  // The first action wins, so the order of the list matters. Deletion is left out because it has
  // its own button: ['retry-push', 'delete-empty-project'] gives 'retry-push', and a list with
  // nothing but the deletion gives undefined and no main button.
  const next = availableActions.find((action) => action !== 'delete-empty-project');
  const branch = status.branch === 'detached' ? null : status.branch;
  // With 'choose-source' the branch that is checked out now becomes the source. Any other action
  // keeps the branch that the publishing began with.
  const isOtherSource = next === 'choose-source';
  const description = formatCloudPublishDescription(state, t);
  // Null without a failure. It is compared with the description below, because both can come to
  // the same text, as with a conflicting remote, and that should not be read twice.
  const reason = failure && formatCloudInitializeError(failure, t);
  // This disables the main button, and the `branch!` in `goOn` relies on it: a detached HEAD never
  // gets as far as a request.
  const lacksBranch = isOtherSource && branch === null;

  // Passes on the stored operationId, so that the attempt belongs to this publishing and not to a
  // new one. A null `confirmedFolder` does not take back an earlier consent: `publish` then falls
  // back to the folder of the last request. The outcome is not awaited here, as it arrives through
  // the store.
  function goOn(action: CloudStartAction): void {
    setAsks(null);
    void publishing.publish(workspace.path, {
      organizationId,
      projectName,
      operationId,
      action,
      sourceBranch: isOtherSource ? branch! : selectedSourceBranch,
      confirmedFolder: upperFolder,
    });
  }

  return (
    <CloudLanding title={formatCloudPublishStatus(state, t)} detail={description}>
      {lacksBranch && <small role="alert">{t('cloud.message.project-publish-branch-required')}</small>}
      {reason !== null && reason !== description && <small role="alert">{reason}</small>}
      {isOffline && <small role="status">{t('cloud.offline')}</small>}
      <div className="cloud-landing-buttons">
        {next && next !== 'finish-cleanup' && (
          <Button
            tone="primary"
            disabled={isOffline || lacksBranch}
            onClick={() => (upperFolder === null ? goOn(next) : setAsks('upper-folder'))}
          >
            {lacksBranch
              ? t('cloud.initialize.enableGitAndPublish')
              : t(`cloud.initialize.action.${next}`, { branch: bidiIsolate(branch ?? '') })}
          </Button>
        )}
        {next === 'finish-cleanup' && (
          <Button tone="primary" disabled={isOffline} onClick={() => void publishing.abandon(workspace.path)}>
            {t('cloud.initialize.action.finish-cleanup')}
          </Button>
        )}
        {availableActions.includes('delete-empty-project') && (
          <Button disabled={isOffline} onClick={() => setAsks('abandon')}>
            {t('cloud.initialize.action.delete-empty-project')}
          </Button>
        )}
      </div>
      <small>{t('cloud.recovery.localStatePreserved')}</small>
      {state.local === 'remote-conflict' && (
        <RemoveOccupiedRemote
          workspace={workspace}
          git={git}
          onRemoved={() => void publishing.read(workspace.path)}
        />
      )}
      {asks === 'abandon' && (
        <ConfirmDialog
          question={t('cloud.initialize.abandonQuestion')}
          detail={t('cloud.initialize.abandonDetail', { project: bidiIsolate(projectName) })}
          confirmLabel={t('cloud.initialize.abandonConfirm')}
          destructive
          onConfirm={() => {
            // `abandon` can return without changing the store, for example when nobody is signed
            // in. The question has to be closed here, since the view may stay as it is.
            setAsks(null);
            void publishing.abandon(workspace.path);
          }}
          onCancel={() => setAsks(null)}
        />
      )}
      {asks === 'upper-folder' && next && next !== 'finish-cleanup' && upperFolder !== null && (
        <ConfirmDialog
          question={t('cloud.initialize.title', { project: bidiIsolate(projectName) })}
          detail={t('cloud.initialize.upperFolderNote', { folder: bidiIsolate(upperFolder) })}
          confirmLabel={t('cloud.initialize.enableGitAndPublish')}
          onConfirm={() => goOn(next)}
          onCancel={() => setAsks(null)}
        />
      )}
    </CloudLanding>
  );
}
