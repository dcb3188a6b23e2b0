/*
 * Offers to publish a local folder and leads from the choice of an organization through a
 * confirmation to the publishing itself. The git status says whether the repository is ready, and
 * the organizations say where it can go. Publishing runs outside the component: its failure,
 * notice and last request come back through `folder`. A failure can therefore shape the next
 * attempt, by naming a folder that must be confirmed or a remote that must be removed first.
 */
import { CloudUpload } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';
import { explainCloudFailure } from '../answers/cloud-texts.ts';
import { useIsOffline } from '../answers/cloud.ts';
import { CLOUD_ACTIVATIONS } from '../dialog/cloud-activation.tsx';
import { CloudLanding } from '../dialog/cloud-landing.tsx';
import type { CloudGit, CloudRouteId } from '../dialog/cloud-page-props.ts';
import { CloudOrganizationSelector } from '../organizations/cloud-organization-selector.tsx';
import { useCloudOrganizations } from '../organizations/use-cloud-organizations.ts';
import { RemoveOccupiedRemote } from '../project-settings/remove-cloud-remote.tsx';
import type { CloudPublishing, FolderPublishing } from './cloud-publishing.ts';
import { formatCloudInitializeError } from './publish-texts.ts';

interface CloudPublishOfferProps {
  readonly publishing: CloudPublishing;
  readonly workspace: Workspace;
  readonly git: CloudGit;
  readonly folder: FolderPublishing;
  readonly status: WorkspaceGitStatus;
  readonly routeId: CloudRouteId;
}

/** A folder that is only on this computer can be published, once it is clear to which organization. */
export function CloudPublishOffer({
  publishing,
  workspace,
  git,
  folder,
  status,
  routeId,
}: CloudPublishOfferProps): ReactNode {
  const { t, formatNumber } = useLocalization();
  const organizations = useCloudOrganizations('explicit', folder.request?.organizationId);
  const { answer, organization } = organizations;
  const isOffline = useIsOffline();
  /** An agent may switch to another branch meanwhile. Whoever agrees has not been asked about that one. */
  const [askedBranch, setAskedBranch] = useState<string | null>(null);
  // `request` is the last attempt, and a refusal counts only for its organization. If A was
  // refused and B is selected now, `isPast` hides the message; going back to A shows it again.
  const { failure, notice, request } = folder;
  /** Another organization may take it. */
  const isPast = failure?.code === 'PERMISSION_DENIED' && organization?.id !== request?.organizationId;
  // A failed attempt may name a folder. The dialog then names it in place of the usual note, and
  // confirming passes it on as `confirmedFolder`. Without such a failure null is passed, so no
  // folder is confirmed that the user was not shown.
  const upperFolder = failure?.folder ?? null;
  const obstacle = describeObstacle(status);
  // A missing branch becomes an empty string, which differs from the null of `askedBranch`. The
  // button is disabled in that case, because `describeObstacle` asks for a branch.
  const branch = status.branch ?? '';
  // Setting state while rendering makes React render again before it shows anything, so the dialog
  // never appears with a branch that was not agreed to. Asked about `main` and now on `draft`, the
  // question is withdrawn; the next pass finds null and stops there.
  if (askedBranch !== null && askedBranch !== branch) setAskedBranch(null);
  // Some routes may have no entry here, hence the general title and the offer itself as detail.
  // With an entry, its description takes that place and the offer moves below.
  const page = CLOUD_ACTIVATIONS[routeId];
  const offer = organization
    ? t('cloud.initialize.offer', { organization: bidiIsolate(organization.name) })
    : t('cloud.initialize.offerAnywhere');

  function publish(): void {
    // The dialog closes before the work starts, and nothing here waits for the result.
    setAskedBranch(null);
    void publishing.publish(workspace.path, {
      organizationId: organization!.id,
      projectName: workspace.name,
      sourceBranch: branch,
      confirmedFolder: upperFolder,
    });
  }

  // An obstacle in the repository takes precedence over an earlier failure, as it blocks the
  // button. A failure to load the organizations is shown only when offline or without a list,
  // since an older list can still be used.
  return (
    <CloudLanding
      routeId={routeId}
      title={t(page?.titleId ?? 'cloud.initialize.publishFolderTitle')}
      detail={page ? t(page.descriptionId) : offer}
    >
      {page && <p>{offer}</p>}
      {obstacle === null && (
        <small>
          {t('cloud.initialize.commits', { branch: bidiIsolate(branch), count: status.totalCommits })}
        </small>
      )}
      {status.entries.length > 0 && (
        <small>
          {status.didHitStatusLimit
            ? t('cloud.initialize.manyChangesStay', { count: formatNumber(status.entries.length) })
            : t('cloud.initialize.changesStay', { count: status.entries.length })}
        </small>
      )}
      <CloudOrganizationSelector {...organizations} />
      {answer.value?.length === 0 && <small role="alert">{t('cloud.initialize.noOrganization')}</small>}
      {answer.failure && (isOffline || !answer.value) && (
        <small role="alert">
          {explainCloudFailure(answer.failure, t)}{' '}
          <Button isCompact disabled={answer.loading} onClick={answer.refresh}>
            {t('cloud.common.tryAgain')}
          </Button>
        </small>
      )}
      {(obstacle !== null || (failure && !isPast)) && (
        <small role="alert">
          {obstacle === null ? formatCloudInitializeError(failure!, t) : t(obstacle)}
        </small>
      )}
      {notice && <small role="status">{t(NOTICES[notice])}</small>}
      <Button
        tone="primary"
        leadingIcon={<CloudUpload size={14} strokeWidth={1.75} />}
        aria-haspopup="dialog"
        disabled={obstacle !== null || organization === null || isOffline}
        onClick={() => setAskedBranch(branch)}
      >
        {t('cloud.initialize.enableGitAndPublish')}
      </Button>
      {failure?.code === 'REMOTE_CONFLICT' && (
        <RemoveOccupiedRemote
          workspace={workspace}
          git={git}
          onRemoved={() => void publishing.read(workspace.path)}
        />
      )}
      {askedBranch !== null && (
        <ConfirmDialog
          question={t('cloud.initialize.title', { project: bidiIsolate(workspace.name) })}
          detail={
            upperFolder === null
              ? t('cloud.initialize.gitIgnoreNote')
              : t('cloud.initialize.upperFolderNote', { folder: bidiIsolate(upperFolder) })
          }
          confirmLabel={t('cloud.initialize.enableGitAndPublish')}
          onConfirm={publish}
          onCancel={() => setAskedBranch(null)}
        />
      )}
    </CloudLanding>
  );
}

/**
 * Message ids for the notices that publishing leaves in `folder.notice`; a new kind of notice
 * needs an entry here.
 */
const NOTICES = {
  'cleanup-completed': 'cloud.initialize.cleanupCompleted',
  'empty-project-remains': 'cloud.initialize.emptyProjectRemains',
  'remote-removed': 'cloud.initialize.remoteRemoved',
} as const;

/** What the repository needs first. */
function describeObstacle({ headCommitId, branch, totalCommits }: WorkspaceGitStatus) {
  // Commits come first: a new repository on `main` with no commit is asked for one, not for a
  // branch. With three commits but the branch `detached`, the branch is what is missing. Null
  // means that it can be published.
  if (headCommitId === null || totalCommits < 1) return 'cloud.message.project-publish-commit-required';
  return branch === null || branch === 'detached' ? 'cloud.message.project-publish-branch-required' : null;
}
