import { createCloudTie } from '#local-api/git/cloud/cloud-tie.ts';
import type { CloudInitializationRecord } from '#local-api/git/cloud/publish-journal.ts';
import { archiveAttempt, createPushAttempt } from '#local-api/git/cloud/push-attempts.ts';
import type { EndedAttemptState } from '#shared/cloud/cloud-publishing.ts';
import type { StartRequest } from './publish-requests.ts';

const MAX_EARLIER_ATTEMPTS = 20;

export function createInitialRecord(
  request: StartRequest,
  fingerprint: string,
  commitId: string,
): CloudInitializationRecord {
  return {
    ...createCloudTie(request, fingerprint),
    version: 2,
    kind: 'marrovek-cloud-initialization',
    checkpoint: 'prepared',
    organization_id: request.organizationId,
    project_name: request.projectName,
    selected_source_branch: request.sourceBranch,
    project_state: 'absent',
    push_state: 'preparing',
    cleanup_state: 'none',
    attempt_count: 1,
    attempt: createPushAttempt(1, commitId),
    attempt_history: [],
    last_error: null,
  };
}

/** Whoever holds the record of such a one, and does not upload himself, knows that its push was interrupted. */
export function isUploading({ push_state }: Pick<CloudInitializationRecord, 'push_state'>): boolean {
  return push_state === 'uploading' || push_state === 'confirming';
}

/** The push has ended like this, and so has its attempt. */
export function endAttempt({ attempt }: CloudInitializationRecord, state: EndedAttemptState) {
  return { push_state: state, attempt: archiveAttempt(attempt, state) };
}

/** Another try, with the present end of a branch. Of the earlier ones any may still arrive. */
export function beginNextAttempt(
  { attempt, attempt_count, attempt_history }: CloudInitializationRecord,
  branch: string,
  commitId: string,
): Partial<CloudInitializationRecord> {
  const earlier = attempt.completed_at === null ? archiveAttempt(attempt, 'failed') : attempt;
  return {
    selected_source_branch: branch,
    push_state: 'preparing',
    attempt_count: attempt_count + 1,
    attempt: createPushAttempt(attempt_count + 1, commitId),
    attempt_history: [...attempt_history, earlier].slice(-MAX_EARLIER_ATTEMPTS),
    last_error: null,
  };
}
