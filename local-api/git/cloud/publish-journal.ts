/*
 * Defines the stored record of publishing a repository to a new cloud project, checks it when it
 * is read, and limits how it may move on. A stored value first goes through
 * migrateVersion1Journal, which lifts a version 1 record to version 2, and then through RULES,
 * which judge it field by field. The journal also gets a test for changes, which looks up the old
 * checkpoint in NEXT_CHECKPOINTS. The record holds one current attempt, and a bounded history of
 * those that have ended.
 */
import {
  CLOUD_ATTEMPT_STATES,
  CLOUD_CLEANUP_STATES,
  CLOUD_PROJECT_STATES,
  ENDED_ATTEMPT_STATES,
  type CloudAttemptState,
  type CloudCleanupState,
  type CloudProjectState,
  type CloudPushState,
} from '#shared/cloud/cloud-publishing.ts';
import { CLOUD_PUBLISH_ERROR_CODES, type CloudPublishErrorCode } from '#shared/cloud/publish-error.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { createSteppedJournal } from '../journals/operation-journal.ts';
import { TIE_RULES, type CloudTie } from './cloud-tie.ts';
import {
  commitId,
  countFrom,
  flag,
  oneOf,
  optional,
  parseJournalRecord,
  text,
  time,
  uuid,
  type RecordRules,
} from './journal-fields.ts';

const CLOUD_INITIALIZATION_CHECKPOINTS = [
  'prepared',
  'project-created',
  'credential-issued',
  'remote-configured',
  'push-attempt',
  /** What the cloud's main branch holds is known: the commit of an attempt, or another one. */
  'push-accepted',
  'cleanup-requested',
  'cleanup-server-complete',
  'completed',
] as const;
type Checkpoint = (typeof CLOUD_INITIALIZATION_CHECKPOINTS)[number];

/**
 * Where a record may go from each checkpoint. Steps can be skipped, as from 'credential-issued'
 * straight to 'push-accepted', but there is no way back to an earlier step of the setup. After
 * 'push-accepted' only 'completed' follows, so a project that holds the commit is no longer
 * cleaned up. A requested cleanup can still turn into 'push-accepted', until the server has
 * completed it.
 */
const NEXT_CHECKPOINTS: Readonly<Record<Checkpoint, readonly Checkpoint[]>> = {
  prepared: ['project-created', 'cleanup-requested'],
  'project-created': ['credential-issued', 'cleanup-requested'],
  'credential-issued': ['remote-configured', 'push-accepted', 'cleanup-requested'],
  'remote-configured': ['push-attempt', 'push-accepted', 'cleanup-requested'],
  'push-attempt': ['push-accepted', 'cleanup-requested'],
  'push-accepted': ['completed'],
  'cleanup-requested': ['cleanup-server-complete', 'push-accepted'],
  'cleanup-server-complete': ['completed'],
  completed: [],
};

/**
 * Bounds the history when it is read: 20 entries pass, 21 make the field invalid. Nothing is cut
 * here, so the code that adds an entry has to drop the oldest one first.
 */
const MAX_ATTEMPTS = 20;

/** One commit on its way to the cloud. What is committed later changes nothing about it. */
export interface CloudPushAttempt {
  readonly attempt_id: string;
  readonly sequence: number;
  readonly commit_oid: string;
  readonly state: CloudAttemptState;
  readonly started_at: string;
  readonly updated_at: string;
  /**
   * Null at the start; archiveAttempt sets it to the same time as updated_at. A failed attempt
   * taken over from version 1 has null as well, so null alone does not prove that an attempt still
   * runs.
   */
  readonly completed_at: string | null;
}

/** How far a repository has come on its way to a new project on the cloud. */
export interface CloudInitializationRecord extends CloudTie {
  readonly version: 2;
  readonly kind: 'marrovek-cloud-initialization';
  readonly checkpoint: Checkpoint;
  readonly organization_id: string;
  readonly project_name: string;
  readonly selected_source_branch: string;
  readonly project_state: CloudProjectState;
  readonly push_state: CloudPushState;
  readonly cleanup_state: CloudCleanupState;
  /**
   * At least 1, because a record has a current attempt from the beginning.
   */
  readonly attempt_count: number;
  readonly attempt: CloudPushAttempt;
  /** The latest ones that have ended, oldest first. */
  readonly attempt_history: readonly CloudPushAttempt[];
  readonly last_error: {
    readonly code: CloudPublishErrorCode;
    readonly retryable: boolean;
    readonly occurred_at: string;
  } | null;
}

const JOURNAL = 'Cloud initialization journal';

const ATTEMPT_RULES: RecordRules<CloudPushAttempt> = {
  attempt_id: uuid,
  sequence: countFrom(1),
  commit_oid: commitId,
  state: oneOf(CLOUD_ATTEMPT_STATES),
  started_at: time,
  updated_at: time,
  completed_at: optional(time),
};
const parseAttempt = (value: unknown) => parseJournalRecord(JOURNAL, value, ATTEMPT_RULES);

const RULES: RecordRules<CloudInitializationRecord> = {
  ...TIE_RULES,
  version: oneOf([2]),
  kind: oneOf(['marrovek-cloud-initialization']),
  checkpoint: oneOf(CLOUD_INITIALIZATION_CHECKPOINTS),
  organization_id: text,
  project_name: text,
  selected_source_branch: text,
  project_state: oneOf(CLOUD_PROJECT_STATES),
  push_state: oneOf(['idle', ...CLOUD_ATTEMPT_STATES]),
  cleanup_state: oneOf(CLOUD_CLEANUP_STATES),
  attempt_count: countFrom(1),
  attempt: parseAttempt,
  // One attempt that has not ended makes the whole history invalid, since the running one belongs
  // in the attempt field. An empty list is valid.
  attempt_history(value) {
    if (!Array.isArray(value) || value.length > MAX_ATTEMPTS) return undefined;
    const attempts = value.map(parseAttempt);
    return attempts.every(({ state }) => oneOf<string>(ENDED_ATTEMPT_STATES)(state)) ? attempts : undefined;
  },
  last_error: optional((value) =>
    parseJournalRecord(JOURNAL, value, {
      code: oneOf(CLOUD_PUBLISH_ERROR_CODES),
      retryable: flag,
      occurred_at: time,
    }),
  ),
};

/**
 * The v1 in the name is not the version of the record, which is 2. A change that keeps the
 * checkpoint passes, so that states and the last error can be stored without a step; from
 * 'prepared' to 'push-attempt' is refused.
 */
export const cloudPublishJournal = createSteppedJournal<CloudInitializationRecord>(
  'pending-cloud-publish.v1.json',
  (value) => parseJournalRecord(JOURNAL, migrateVersion1Journal(value), RULES),
  ({ checkpoint }, next) =>
    checkpoint === next.checkpoint || NEXT_CHECKPOINTS[checkpoint].includes(next.checkpoint),
);

const PUBLISHED = { project_state: 'published', push_state: 'accepted', cleanup_state: 'none' };

/** Early releases knew one attempt, and called a checkpoint a phase. The next change stores the record in today's form. */
function migrateVersion1Journal(value: unknown): unknown {
  const old = fieldsOf(value);
  if (old['version'] !== 1 || old['kind'] !== 'marrovek-cloud-publish') return value;
  const { phase, operation_id, created_at, updated_at } = old;
  // The first phase that matches wins. Other phases keep their name as the checkpoint, and one
  // that is unknown then fails in RULES. For example, 'project-created' with a project_id becomes
  // an 'empty' project with an 'idle' push.
  const states: Fields = (phase === 'pushed' && { checkpoint: 'push-accepted', ...PUBLISHED }) ||
    (phase === 'completed' && { checkpoint: 'completed', ...PUBLISHED }) ||
    (phase === 'compensation-pending' && {
      checkpoint: 'cleanup-requested',
      project_state: 'deleting',
      push_state: 'failed',
      cleanup_state: 'requested',
    }) || {
      checkpoint: phase,
      project_state: old['project_id'] ? 'empty' : 'absent',
      push_state: 'idle',
      cleanup_state: 'none',
    };
  // An attempt has no 'idle' state, only the push as a whole has.
  const state = states['push_state'] === 'idle' ? 'preparing' : states['push_state'];
  // The old fields come first, so that the new version, kind and states replace them. The attempt
  // takes the operation's id rather than a random one: reading the same old record twice gives the
  // same attempt.
  return {
    ...old,
    ...states,
    version: 2,
    kind: 'marrovek-cloud-initialization',
    selected_source_branch: old['expected_branch'],
    attempt_count: 1,
    attempt: {
      attempt_id: operation_id,
      sequence: 1,
      commit_oid: old['expected_head_commit_id'],
      state,
      started_at: created_at,
      updated_at,
      completed_at: state === 'accepted' ? updated_at : null,
    },
    attempt_history: [],
  };
}
