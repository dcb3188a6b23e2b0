import type { CloudInitializationRecord } from '#local-api/git/cloud/publish-journal.ts';
import { resolveSourceBranchCommit } from '#local-api/git/cloud/push-attempts.ts';
import { assertNoCloudRemote } from '#local-api/git/cloud/cloud-remote.ts';
import { pushExpectedCommit } from '#local-api/git/cloud/first-push.ts';
import { tryCredentialHelper } from '#local-api/git/cloud/managed-credential.ts';
import { assertPublishable } from '#local-api/git/cloud/publish-preflight.ts';
import type { SteppedJournal } from '#local-api/git/journals/operation-journal.ts';
import { resolveGitRepositoryIdentity } from '#local-api/git/repository-identity.ts';
import { getWorkspaceGitStatus } from '#local-api/git/status/workspace-git-status.ts';
import type { CloudInitializationResult } from '#shared/cloud/cloud-publishing.ts';
import { createPublishError } from '#shared/cloud/publish-error.ts';
import type { RepositoryContext } from './cloud-runs.ts';
import { holdRecord, type HeldRecord } from './held-record.ts';
import { beginNextAttempt, createInitialRecord, endAttempt } from './initialization-record.ts';
import { branchOf } from './initialization-state.ts';
import type { PublishRun } from './publish-services.ts';
import { logPublishEvent } from './publish-events.ts';
import { finishPublishing, firstPushOf, settleByMain } from './publish-outcome.ts';
import type { StartRequest } from './publish-requests.ts';
import { dropRefusedSecret, tieToProject } from './tie-to-project.ts';

/** Fails for whatever would fail later, while there is no project yet. */
export async function beginPublishing(
  request: StartRequest,
  { rootPath, repository, fingerprint }: RepositoryContext,
  journal: SteppedJournal<CloudInitializationRecord>,
): Promise<HeldRecord<CloudInitializationRecord>> {
  const status = await getWorkspaceGitStatus(rootPath);
  if (status.headCommitId === null || status.totalCommits < 1) {
    throw createPublishError('COMMIT_REQUIRED', 'Create a Git commit before publishing.');
  }
  const branch = branchOf(status);
  if (branch === null) {
    throw createPublishError('BRANCH_REQUIRED', 'Select a local Git branch before publishing.');
  }
  if (branch !== request.sourceBranch) {
    const message = 'The selected source branch changed before initialization started.';
    throw createPublishError('BRANCH_REQUIRED', message);
  }
  await assertNoCloudRemote(rootPath);
  const commitId = await resolveSourceBranchCommit(rootPath, branch);
  await assertPublishable(repository, commitId, request.confirmedFolder);
  await tryCredentialHelper(rootPath, new URL(request.apiBaseUrl).origin);

  const record = createInitialRecord(request, fingerprint, commitId);
  await journal.create(repository, record);
  logPublishEvent('cloud_init_started', record);
  return holdRecord(journal, repository, record, true);
}

/** Prepares a publishing that has stopped to go on. Answers the result when it turns out to be published. */
export async function resumePublishing(
  run: PublishRun,
  request: StartRequest,
): Promise<CloudInitializationResult | null> {
  const { held } = run;
  const { action } = request;
  assertSameRequest(held.entry, request);
  if (held.entry.cleanup_state !== 'none') {
    const message = 'This operation is deleting an empty Cloud Project. Finish cleanup to continue.';
    throw createPublishError('CLEANUP_FAILED', message, true);
  }
  const wasUncertain = held.entry.push_state === 'uncertain';
  const published = await settleByMain(run, action === 'reconcile');
  if (published) return published;
  if (wasUncertain && action !== 'reconcile') {
    const message = 'Check Cloud main before creating another push attempt.';
    throw createPublishError('PUSH_UNCERTAIN', message, true);
  }
  if (wasUncertain) {
    await held.save(endAttempt(held.entry, 'failed'));
    const message = 'Cloud main does not contain the uncertain attempt. Retry Push when ready.';
    throw createPublishError('PUSH_FAILED', message, true);
  }

  const isOtherSource = action === 'choose-source';
  const { selected_source_branch: selected } = held.entry;
  if (isOtherSource && (await resolveSourceBranchCommit(run.rootPath, selected).catch(() => null))) {
    const message = 'The selected source branch still exists; source replacement is not available.';
    throw createPublishError('IDENTITY_MISMATCH', message);
  }
  const isNewAttempt = ['retry-push', 'push-latest', 'choose-source'].includes(action);
  if (isNewAttempt || held.entry.last_error) {
    await beginAnotherAttempt(run, isOtherSource ? request.sourceBranch : selected, request.confirmedFolder);
  }
  return null;
}

async function beginAnotherAttempt(
  { rootPath, held, report }: PublishRun,
  branch: string,
  confirmedFolder: string | null,
): Promise<void> {
  const commitId = await resolveSourceBranchCommit(rootPath, branch);
  const repository = await resolveGitRepositoryIdentity(rootPath);
  if (repository.repository) await assertPublishable(repository, commitId, confirmedFolder);
  await held.save(beginNextAttempt(held.entry, branch, commitId));
  report('validating');
}

/** Each step begins where an earlier run has stopped. */
export async function publishProject(run: PublishRun): Promise<CloudInitializationResult> {
  const { rootPath, held, services, report, signal } = run;
  if (held.entry.project_id === null) {
    report('creating-project');
    await held.save({ project_state: 'creating', last_error: null });
    const id = await services.api.createProject(held.entry);
    await held.save({ checkpoint: 'project-created', project_state: 'empty', project_id: id });
    logPublishEvent('cloud_project_created', held.entry);
  }
  signal.throwIfAborted();
  const isConfigured = ['remote-configured', 'push-attempt'].includes(held.entry.checkpoint);
  const marks = {
    issued: { checkpoint: 'credential-issued' },
    configured: { checkpoint: 'remote-configured' },
  };
  const secret = await tieToProject(rootPath, held, services, { isConfigured, marks, report, signal });

  signal.throwIfAborted();
  const attempt = { ...held.entry.attempt, state: 'uploading' } as const;
  await held.save({ checkpoint: 'push-attempt', push_state: 'uploading', attempt, last_error: null });
  logPublishEvent('push_attempt_started', held.entry);
  const push = firstPushOf(held.entry);
  const head = await pushExpectedCommit(rootPath, push, secret, { onProgress: report, signal }).catch(
    (error: unknown) => dropRefusedSecret(held, services.vault, error),
  );
  return finishPublishing(run, head);
}

function assertSameRequest(record: CloudInitializationRecord, request: StartRequest): void {
  const isSame =
    record.organization_id === request.organizationId &&
    record.project_name === request.projectName &&
    (request.action === 'choose-source' || record.selected_source_branch === request.sourceBranch) &&
    (request.operationId === null || record.operation_id === request.operationId);
  if (isSame) return;
  const message = 'Request does not match the pending Cloud initialization.';
  throw createPublishError('IDENTITY_MISMATCH', message);
}
