import { getWorkspaceGitStatus } from '#local-api/git/status/workspace-git-status.ts';
import type { CloudFolderRequest, CloudInitializationResult } from '#shared/cloud/cloud-publishing.ts';
import { createPublishError } from '#shared/cloud/publish-error.ts';
import { deriveCloudInitializationState } from './initialization-state.ts';
import { readFacts } from './initialization-facts.ts';
import type { PublishRun } from './publish-services.ts';
import { logPublishEvent } from './publish-events.ts';
import { describePublishFailure, isFinalRefusal } from './publish-failure.ts';
import { endWithFailure, settleByMain } from './publish-outcome.ts';
import { untieFromProject } from './tie-to-project.ts';

/** Gives a publishing up: the empty project goes, and the folder is as before. A project that holds something stays. */
export async function cleanUpProject(
  run: PublishRun,
  { userId, apiBaseUrl }: CloudFolderRequest,
  operationId: string,
): Promise<CloudInitializationResult> {
  const { rootPath, held, services } = run;
  if (held.entry.operation_id !== operationId) {
    throw createPublishError('IDENTITY_MISMATCH', 'Cleanup operation id does not match.');
  }
  const isOwn = held.entry.user_id === userId && held.entry.api_base_url === apiBaseUrl;
  try {
    if (held.entry.checkpoint !== 'cleanup-server-complete') {
      const published = isOwn ? await settleByMain(run) : null;
      if (published) return published;
    }
    if (held.entry.cleanup_state === 'none') {
      await held.save({ checkpoint: 'cleanup-requested', cleanup_state: 'requested', last_error: null });
      logPublishEvent('cleanup_requested', held.entry);
    }
    const isDeleted = isOwn && (await deleteProject(run));
    // The cloud may have kept it because the push has arrived after all.
    const published = isOwn && !isDeleted ? await settleByMain(run) : null;
    if (published) return published;
    if (held.entry.checkpoint === 'cleanup-requested') {
      const deleted = { project_state: 'deleted', cleanup_state: 'deleting' } as const;
      await held.save({ checkpoint: 'cleanup-server-complete', ...deleted, last_error: null });
    }
    await untieFromProject(rootPath, held, services, isOwn);
    const { entry } = held;
    await held.clear();
    logPublishEvent('cleanup_completed', entry);
    return {
      ok: true,
      state: null,
      gitStatus: await getWorkspaceGitStatus(rootPath),
      ...(!isDeleted && { emptyProjectMayRemain: true }),
    };
  } catch (error) {
    return endCleanup(run, error);
  }
}

/** False for one that stays: who has lost the right to delete it must still get rid of what is left here. */
async function deleteProject({ held, services }: PublishRun): Promise<boolean> {
  const { api } = services;
  if (held.entry.checkpoint === 'cleanup-server-complete') return true;
  try {
    if (held.entry.project_id === null) {
      if (held.entry.project_state === 'absent') return true;
      // Nobody has heard whether there is one. Asked in the same words, the cloud names the same project.
      await held.save({ project_id: await api.createProject(held.entry) });
    }
    return await api.abandonEmptyProject(held.entry);
  } catch (error) {
    if (isFinalRefusal(error)) return false;
    throw error;
  }
}

async function endCleanup(run: PublishRun, error: unknown): Promise<CloudInitializationResult> {
  const { rootPath, held } = run;
  const failure = describePublishFailure(error);
  const { code, retryable } = failure;
  if (code === 'REMOTE_REF_CONFLICT') return endWithFailure(run, error);
  if (held.entry.checkpoint === 'cleanup-requested') {
    const last_error = { code, retryable, occurred_at: new Date().toISOString() };
    await held.save({ cleanup_state: 'failed', last_error }).catch(() => {}); // the first failure counts
  }
  logPublishEvent('cleanup_failed', held.entry, { error_code: code });
  const facts = await readFacts(rootPath, held.entry).catch(() => ({}));
  return { ok: false, state: deriveCloudInitializationState(held.entry, facts), error: failure };
}
