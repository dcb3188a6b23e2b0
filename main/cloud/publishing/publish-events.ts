import type { CloudInitializationRecord } from '#local-api/git/cloud/publish-journal.ts';
import type { CloudPublishErrorCode } from '#shared/cloud/publish-error.ts';

type CloudInitializationEvent =
  | 'cloud_init_started'
  | 'cloud_project_created'
  | 'push_attempt_started'
  | 'push_attempt_accepted'
  | 'push_reconciled'
  | 'local_finalize_failed'
  | 'push_attempt_uncertain'
  | 'push_attempt_failed'
  | 'cloud_init_failed'
  | 'empty_project_retained'
  | 'cleanup_requested'
  | 'cleanup_completed'
  | 'cleanup_failed';

interface EventDetails {
  readonly error_code?: CloudPublishErrorCode;
  readonly outcome?: 'accepted' | 'conflict' | 'retained';
}

/** For the log: never a name, a path, an address or a message. */
export function logPublishEvent(
  event: CloudInitializationEvent,
  { operation_id, project_id, attempt, attempt_count }: CloudInitializationRecord,
  details: EventDetails = {},
): void {
  console.info('marrovek.cloud_initialization', {
    event,
    occurred_at: new Date().toISOString(),
    operation_id,
    attempt_id: attempt.attempt_id,
    ...(project_id !== null && { project_id }),
    commit_oid: attempt.commit_oid.slice(0, 12),
    attempt_count,
    duration_ms: Math.max(0, Date.now() - Date.parse(attempt.started_at)),
    ...details,
  });
}
