/*
 * Finds the commit to push and makes the attempt records that the publish journal stores. An
 * attempt begins with createPushAttempt and ends with archiveAttempt; neither stores anything
 * itself.
 */
import { randomUUID } from 'node:crypto';
import type { EndedAttemptState } from '#shared/cloud/cloud-publishing.ts';
import { createPublishError } from '#shared/cloud/publish-error.ts';
import { UNASKED } from '../ask-git.ts';
import { execGit } from '../git-command.ts';
import type { CloudPushAttempt } from './publish-journal.ts';

/** The commit that a branch holds now; never that of a tag with the same name. */
export async function resolveSourceBranchCommit(rootPath: string, branch: string): Promise<string> {
  // With --verify git fails unless the name leads to exactly one object, and the suffix demands
  // that it is a commit.
  const args = ['rev-parse', '--verify', `refs/heads/${branch}^{commit}`];
  const { stdout } = await execGit(rootPath, args, UNASKED).catch((error: unknown) => {
    throw createPublishError('SOURCE_MISSING', `Source branch '${branch}' is unavailable.`, false, error);
  });
  return stdout.trim();
}

export function createPushAttempt(sequence: number, commit: string): CloudPushAttempt {
  const now = new Date().toISOString();
  return {
    attempt_id: randomUUID(),
    sequence,
    commit_oid: commit,
    state: 'preparing',
    started_at: now,
    updated_at: now,
    completed_at: null,
  };
}

/**
 * Returns a changed copy, in which the id, sequence, commit and start stay as they were.
 */
export function archiveAttempt(attempt: CloudPushAttempt, state: EndedAttemptState): CloudPushAttempt {
  const now = new Date().toISOString();
  return { ...attempt, state, updated_at: now, completed_at: now };
}
