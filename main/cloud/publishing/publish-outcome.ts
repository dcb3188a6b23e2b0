import type { CloudInitializationRecord } from '#local-api/git/cloud/publish-journal.ts';
import { readCloudMain } from '#local-api/git/cloud/cloud-main.ts';
import { followCloudMain, inspectCloudRemote } from '#local-api/git/cloud/cloud-remote.ts';
import { pushExpectedCommit } from '#local-api/git/cloud/first-push.ts';
import { getWorkspaceGitStatus } from '#local-api/git/status/workspace-git-status.ts';
import type { CloudInitializationResult } from '#shared/cloud/cloud-publishing.ts';
import { createPublishError } from '#shared/cloud/publish-error.ts';
import { endAttempt, isUploading } from './initialization-record.ts';
import { deriveCloudInitializationState } from './initialization-state.ts';
import { readFacts } from './initialization-facts.ts';
import type { PublishRun } from './publish-services.ts';
import { logPublishEvent } from './publish-events.ts';
import { describePublishFailure, isFinalRefusal } from './publish-failure.ts';
import { forgetOperation, remoteOperationOf } from './tie-to-project.ts';

/** The present attempt, with those of which a slow server may still take one. */
export function firstPushOf(record: CloudInitializationRecord) {
  const operation = remoteOperationOf(record);
  if (!operation)
    throw createPublishError('CREDENTIAL_FAILED', 'Pending Git credential state is incomplete.');
  const earlierCommits = record.attempt_history.map(({ commit_oid }) => commit_oid);
  return { ...operation, commit: record.attempt.commit_oid, earlierCommits };
}

/**
 * What the project holds decides what has become of a push, whoever was interrupted. Answers the result when it is
 * published, and null while it is empty, or when nobody can tell; with `mustKnow` the latter fails.
 */
export async function settleByMain(
  run: PublishRun,
  mustKnow = false,
): Promise<CloudInitializationResult | null> {
  const { rootPath, held, signal } = run;
  const { entry } = held;
  if (entry.push_state === 'accepted') return finishPublishing(run, null);
  if (isUploading(entry)) await held.save(endAttempt(entry, 'uncertain'));
  const reading = entry.remote_add_intent ? readSecret(run) : null;
  const secret = await (mustKnow ? reading : reading?.catch(() => null));
  if (!secret) return null;

  const push = firstPushOf(held.entry);
  const remote = await inspectCloudRemote(rootPath);
  if (remote.kind !== 'exact' || remote.url !== push.canonical_remote_url) return null; // the user has changed it
  let head: string | null;
  try {
    head = await readCloudMain(rootPath, push, secret, signal);
  } catch (error) {
    if (!mustKnow) return null;
    throw createPublishError(
      'PUSH_UNCERTAIN',
      'Cloud main cannot be read now. Try again later.',
      true,
      error,
    );
  }
  if (head === null) return null;
  // Sends nothing, since there is something: it fetches that, and fails when it has nothing in common with ours.
  const published = await pushExpectedCommit(rootPath, push, secret, { signal });
  logPublishEvent('push_reconciled', held.entry, { outcome: 'accepted' });
  return finishPublishing(run, published);
}

/** Fails while the keyring is locked. */
async function readSecret({ held, services }: PublishRun): Promise<string | null> {
  const { secret_ref: reference } = held.entry;
  return reference === null ? null : services.vault.get(reference);
}

/** The project holds what was to be published. Nothing that fails from here on takes that back. */
export async function finishPublishing(
  run: PublishRun,
  head: string | null,
): Promise<CloudInitializationResult> {
  const { rootPath, held, services, report } = run;
  report('finalizing');
  if (held.entry.push_state !== 'accepted') {
    const accepted = endAttempt(held.entry, 'accepted');
    const outcome = { project_state: 'published', cleanup_state: 'none', last_error: null } as const;
    await held.save({ checkpoint: 'push-accepted', ...outcome, ...accepted });
    logPublishEvent('push_attempt_accepted', held.entry);
  }
  await follow(run, head ?? held.entry.attempt.commit_oid).catch(() => {
    logPublishEvent('local_finalize_failed', held.entry, { error_code: 'LOCAL_FINALIZE_FAILED' });
  });
  if (held.entry.checkpoint !== 'completed') await held.save({ checkpoint: 'completed' });
  const status = await getWorkspaceGitStatus(rootPath).catch(() => null);
  const state = deriveCloudInitializationState(held.entry, status ? { status } : {});
  report('completed');
  await forgetOperation(held, services.vault).catch(() => {}); // the next one who looks tries again
  return { ok: true, state, ...(status && { gitStatus: status }) };
}

/** From now on the branch is pulled from the project and pushed there. */
function follow({ rootPath, held, services }: PublishRun, head: string): Promise<void> {
  const { selected_source_branch: branch } = held.entry;
  return services.changes.run(rootPath, 'repository', () => followCloudMain(rootPath, branch, head));
}

/** What fails before anything was done leaves the record as it is. */
export async function endWithFailure(run: PublishRun, error: unknown): Promise<CloudInitializationResult> {
  const { rootPath, held, services, signal } = run;
  const failure = describePublishFailure(error);
  const { code, retryable } = failure;
  if (code === 'REMOTE_REF_CONFLICT') {
    // Somebody else has filled the project. The folder stays tied to it, and an ordinary pull brings both together.
    logPublishEvent('push_reconciled', held.entry, { outcome: 'conflict' });
    const secret = await readSecret(run).catch(() => null);
    const head =
      secret && (await readCloudMain(rootPath, firstPushOf(held.entry), secret, signal).catch(() => null));
    if (head) await follow(run, head).catch(() => {});
    await forgetOperation(held, services.vault).catch(() => {});
    return { ok: false, state: null, error: failure };
  }
  if (held.entry.project_id === null && held.entry.attempt_count === 1 && isFinalRefusal(error)) {
    // There is no project, and never will be: the next one may be asked for in another way. After an earlier attempt,
    // whose answer was lost, there may be one.
    await forgetOperation(held, services.vault).catch(() => {});
    return { ok: false, state: null, error: failure };
  }

  if (held.isChanged && held.entry.push_state !== 'accepted') {
    const state = code === 'PUSH_UNCERTAIN' ? 'uncertain' : 'failed';
    const last_error = { code, retryable, occurred_at: new Date().toISOString() };
    const isGone = code === 'PROJECT_UNAVAILABLE';
    const change = { ...endAttempt(held.entry, state), last_error };
    await held.save({ ...change, ...(isGone && { project_state: 'unavailable' }) }).catch(() => {}); // the first failure counts
    const pushEvents = {
      PUSH_UNCERTAIN: 'push_attempt_uncertain',
      PUSH_FAILED: 'push_attempt_failed',
    } as const;
    const event = code in pushEvents ? pushEvents[code as keyof typeof pushEvents] : 'cloud_init_failed';
    logPublishEvent(event, held.entry, { error_code: code });
    if (held.entry.project_state === 'empty') {
      logPublishEvent('empty_project_retained', held.entry, { error_code: code, outcome: 'retained' });
    }
  }
  const { entry } = held;
  // A full disk keeps that from being written down, and the user from nothing.
  const ended = isUploading(entry) ? { ...entry, ...endAttempt(entry, 'uncertain') } : entry;
  const facts = await readFacts(rootPath, ended).catch(() => ({}));
  return { ok: false, state: deriveCloudInitializationState(ended, facts), error: failure };
}
