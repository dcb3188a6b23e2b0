/*
 * Turns the stored record of a publishing and freshly read facts about the folder into the one
 * view that pages get. It only computes: it reads neither disk nor network and leaves the record
 * as it is. The local state and the offered actions rest on the same few values worked out first,
 * so both judge the same moment. A missing fact means unknown and raises no conflict, which lets a
 * caller pass the record alone.
 */
import type { CloudInitializationRecord } from '#local-api/git/cloud/publish-journal.ts';
import type {
  CloudInitializationAction,
  CloudInitializationState,
  CloudLocalState,
  CloudProjectState,
} from '#shared/cloud/cloud-publishing.ts';
import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import type { CloudInitializationFacts } from './initialization-facts.ts';
import { isUploading } from './initialization-record.ts';

/** What pages see of a publishing, and what they can offer to do about it. */
export function deriveCloudInitializationState(
  record: CloudInitializationRecord,
  facts: CloudInitializationFacts = {},
): CloudInitializationState {
  const { attempt, last_error: lastError } = record;
  const currentBranch = branchOf(facts.status);
  const hasUncommittedChanges = (facts.status?.entries.length ?? 0) > 0;
  const project = deriveProject(record);
  // Unknown and null tips both give false. With the attempt at commit a1, only a known tip such as
  // b2 counts as advanced.
  const isAdvanced = typeof facts.sourceTip === 'string' && facts.sourceTip !== attempt.commit_oid;

  // The first match wins, so a taken remote name hides a switched branch, and that hides
  // uncommitted changes. Without any facts the answer is 'clean'.
  function deriveLocal(): CloudLocalState {
    if (facts.localRemoteConflict) return 'remote-conflict';
    if (facts.sourceTip === null) return 'source-missing';
    if (currentBranch !== null && currentBranch !== record.selected_source_branch) return 'branch-switched';
    if (isAdvanced) return 'source-advanced';
    return hasUncommittedChanges ? 'dirty' : 'clean';
  }

  function listActions(): readonly CloudInitializationAction[] {
    // Comes first because a cleanup once begun can only be finished, whatever the push says.
    if (record.cleanup_state !== 'none' || project === 'unavailable') return ['finish-cleanup'];
    if (project === 'published' || project === 'deleted' || isUploading(record)) return [];
    const push = (): CloudInitializationAction | null => {
      // Asked before the remote and the branch, since an unclear push has to be settled before
      // another is offered.
      if (record.push_state === 'uncertain') return 'reconcile';
      if (facts.localRemoteConflict) return null;
      if (facts.sourceTip === null) return 'choose-source';
      return isAdvanced ? 'push-latest' : 'retry-push';
    };
    const action = push();
    // With the remote name taken no push is on offer, but giving up still is.
    return action ? [action, 'delete-empty-project'] : ['delete-empty-project'];
  }

  return {
    operationId: record.operation_id,
    session: 'signed-in',
    project,
    push: record.push_state,
    local: deriveLocal(),
    cleanup: record.cleanup_state,
    projectId: record.project_id,
    projectName: record.project_name,
    organizationId: record.organization_id,
    selectedSourceBranch: record.selected_source_branch,
    selectedSourceRef: `refs/heads/${record.selected_source_branch}`,
    latestSourceCommitOid: facts.sourceTip ?? null,
    attemptId: attempt.attempt_id,
    attemptCommitOid: attempt.commit_oid,
    attemptCount: record.attempt_count,
    destinationBranch: 'main',
    hasUncommittedChanges,
    currentBranch,
    lastError: lastError && {
      code: lastError.code,
      retryable: lastError.retryable,
      occurredAt: lastError.occurred_at,
    },
    availableActions: listActions(),
    createdAt: record.created_at,
    updatedAt: record.updated_at,
  };
}

function deriveProject({
  push_state,
  cleanup_state,
  project_state,
}: CloudInitializationRecord): CloudProjectState {
  // An accepted push outweighs a cleanup that was begun, so such a project is not shown as being
  // deleted.
  if (push_state === 'accepted') return 'published';
  return cleanup_state === 'none' ? project_state : 'deleting';
}

/** Null when none is checked out. */
export function branchOf(status: WorkspaceGitStatus | undefined): string | null {
  const branch = status?.branch?.trim() ?? '';
  // Empty text, 'HEAD' and 'detached' in any case give null; the anchors let a branch such as
  // 'header' through.
  return /^(?:head|detached)?$/i.test(branch) ? null : branch;
}
