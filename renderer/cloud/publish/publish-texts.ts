/*
 * Turns the state and the failure of a publishing into localized texts. One formatter gives the
 * title and one the explanation of a state; both try their cases in a fixed order, the first match
 * wins, and a cleanup comes before all else. A third one explains the failure of the last attempt
 * through a table of codes, with a general message for the rest.
 */
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import type { PageMessageId } from '#localization/message-ids.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { CloudInitializationState, CloudPublishFailure } from '#shared/cloud/cloud-publishing.ts';
import type { CloudPublishErrorCode } from '#shared/cloud/publish-error.ts';

/**
 * A code may be missing here, as UNKNOWN is, which `run` assigns when a request throws. Such a
 * code gets the general text.
 */
const FAILURE_TEXTS: Partial<Record<CloudPublishErrorCode, PageMessageId>> = {
  SESSION_REQUIRED: 'cloud.initialize.signInNote',
  ORGANIZATION_REQUIRED: 'cloud.initialize.organizationRequired',
  REPOSITORY_REQUIRED: 'cloud.message.project-publish-commit-required',
  COMMIT_REQUIRED: 'cloud.message.project-publish-commit-required',
  BRANCH_REQUIRED: 'cloud.message.project-publish-branch-required',
  SOURCE_MISSING: 'cloud.initialize.sourceMissing',
  IDENTITY_MISMATCH: 'cloud.initialize.repositoryIdentityMismatch',
  REMOTE_CONFLICT: 'cloud.initialize.remoteConflict',
  REMOTE_REF_CONFLICT: 'cloud.initialize.pushConflictDescription',
  PUSH_UNCERTAIN: 'cloud.initialize.pushUncertainDescription',
  CLEANUP_FAILED: 'cloud.initialize.cleanupFailed',
  PROJECT_UNAVAILABLE: 'cloud.initialize.projectUnavailable',
  PERMISSION_DENIED: 'cloud.initialize.permissionDenied',
  SERVICE_UPGRADE_REQUIRED: 'cloud.message.project-publish-service-upgrade',
  PROJECT_CREATE_FAILED: 'cloud.message.project-publish-create-failed',
  CREDENTIAL_FAILED: 'cloud.message.project-publish-credential-failed',
  REMOTE_CONFIG_FAILED: 'cloud.message.project-publish-remote-failed',
  PUSH_FAILED: 'cloud.message.project-publish-push-failed',
  COMPENSATION_FAILED: 'cloud.message.project-publish-compensation-failed',
  JOURNAL_CORRUPT: 'cloud.initialize.recordDamaged',
  JOURNAL_IO_FAILED: 'cloud.initialize.localRecoveryFailed',
};

/** Why publishing has stopped. */
export function formatCloudInitializeError(failure: CloudPublishFailure, t: MessageFormatter): string {
  const { code, refusal } = failure;
  // A refusal goes before the code: PUSH_FAILED alone gives the text from the table, but with a
  // refusal the general message is used and carries the refusal as its reason.
  const text = (refusal === undefined && FAILURE_TEXTS[code]) || 'cloud.message.project-publish-failed';
  return t(text, { reason: bidiIsolate(refusal ?? explainFailure(failure, t)) });
}

/**
 * A failed cleanup counts as well, so the texts go on speaking of a pending cleanup and not of a
 * project to publish into.
 */
function isGivenUp({ cleanup }: CloudInitializationState): boolean {
  return ['requested', 'deleting', 'failed'].includes(cleanup);
}

/** What has become of a publishing that stopped, as a title. */
export function formatCloudPublishStatus(state: CloudInitializationState, t: MessageFormatter): string {
  const { push, project } = state;
  if (isGivenUp(state)) return t('cloud.initialize.status.cleanupPending');
  // The push is asked before the project, which can still be 'empty' at this point: 'conflict'
  // with 'empty' gives the title of the conflict.
  if (push === 'uncertain') return t('cloud.initialize.status.pushUncertain');
  if (push === 'conflict') return t('cloud.initialize.status.pushConflict');
  if (project === 'unavailable') return t('cloud.initialize.projectUnavailable');
  if (project === 'empty') {
    return t(push === 'failed' ? 'cloud.initialize.status.emptyPushFailed' : 'cloud.initialize.status.empty');
  }
  if (push === 'accepted' || project === 'published') return t('cloud.initialize.status.published');
  return t('cloud.initialize.status.preparing');
}

/**
 * Keeps the order of the title for cleanup, push and an unavailable project, so that both tell the
 * same story. Troubles of the local folder, which the title leaves out, follow after that.
 */
export function formatCloudPublishDescription(state: CloudInitializationState, t: MessageFormatter): string {
  const { push, project, local } = state;
  const names = {
    project: bidiIsolate(state.projectName),
    branch: bidiIsolate(state.selectedSourceBranch),
  };
  if (isGivenUp(state)) return t('cloud.initialize.cleanupPendingDescription', names);
  if (push === 'uncertain') return t('cloud.initialize.pushUncertainDescription');
  if (push === 'conflict') return t('cloud.initialize.pushConflictDescription');
  if (project === 'unavailable') return t('cloud.initialize.projectUnavailable');
  if (local === 'remote-conflict') return t('cloud.initialize.remoteConflict');
  if (local === 'source-missing') return t('cloud.initialize.sourceMissingDescription', names);
  if (local === 'source-advanced') return t('cloud.initialize.sourceAdvancedDescription', names);
  // Has to stand before the last text, which speaks of an empty project: with a null id there is
  // none to speak of.
  if (state.projectId === null) return t('cloud.message.project-publish-create-failed');
  return t('cloud.initialize.emptyProjectDescription', names);
}
