import type { Failure } from '../coded-error.ts';
import type { WorkspaceGitStatus } from '../git/workspace-git-status.ts';
import type { CloudPublishErrorCode } from './publish-error.ts';

/** What the user can do about a publishing that has stopped. The last two are a cleanup, the others a start. */
export type CloudInitializationAction =
  | 'retry-push'
  | 'push-latest'
  | 'choose-source'
  | 'reconcile'
  | 'delete-empty-project'
  | 'finish-cleanup';

export const CLOUD_START_ACTIONS = [
  'initialize',
  'retry-push',
  'push-latest',
  'choose-source',
  'reconcile',
] as const;
export type CloudStartAction = (typeof CLOUD_START_ACTIONS)[number];

export const CLOUD_PROJECT_STATES = [
  'absent',
  'creating',
  'empty',
  'published',
  'deleting',
  'deleted',
  'unavailable',
] as const;
export type CloudProjectState = (typeof CLOUD_PROJECT_STATES)[number];

export const ENDED_ATTEMPT_STATES = ['accepted', 'failed', 'uncertain', 'conflict'] as const;
export type EndedAttemptState = (typeof ENDED_ATTEMPT_STATES)[number];
export const CLOUD_ATTEMPT_STATES = [
  'preparing',
  'uploading',
  'confirming',
  ...ENDED_ATTEMPT_STATES,
] as const;
export type CloudAttemptState = (typeof CLOUD_ATTEMPT_STATES)[number];
export type CloudPushState = 'idle' | CloudAttemptState;

export const CLOUD_CLEANUP_STATES = ['none', 'requested', 'deleting', 'failed', 'completed'] as const;
export type CloudCleanupState = (typeof CLOUD_CLEANUP_STATES)[number];

export type CloudLocalState =
  | 'clean'
  | 'dirty'
  | 'branch-switched'
  | 'source-advanced'
  | 'source-missing'
  | 'remote-conflict';

/** A publishing that is under way, or has stopped, as pages see it. */
export interface CloudInitializationState {
  readonly operationId: string;
  readonly session: 'signed-in';
  readonly project: CloudProjectState;
  readonly push: CloudPushState;
  readonly local: CloudLocalState;
  readonly cleanup: CloudCleanupState;
  /** Null before the project exists. */
  readonly projectId: string | null;
  readonly projectName: string;
  readonly organizationId: string;
  readonly selectedSourceBranch: string;
  readonly selectedSourceRef: string;
  /** The end of that branch; null when nobody has looked, or there is none. */
  readonly latestSourceCommitOid: string | null;
  readonly attemptId: string;
  readonly attemptCommitOid: string;
  readonly attemptCount: number;
  readonly destinationBranch: 'main';
  readonly hasUncommittedChanges: boolean;
  readonly currentBranch: string | null;
  readonly lastError: {
    readonly code: CloudPublishErrorCode;
    readonly retryable: boolean;
    readonly occurredAt: string;
  } | null;
  readonly availableActions: readonly CloudInitializationAction[];
  readonly createdAt: string;
  readonly updatedAt: string;
}

/** Which folder, and in whose name. */
export interface CloudFolderRequest {
  readonly rootPath: string;
  readonly apiBaseUrl: string;
  readonly userId: string;
}

export interface CloudStartRequest extends CloudFolderRequest {
  readonly organizationId: string;
  readonly projectName: string;
  readonly sourceBranch: string;
  /** Of the publishing to go on with. */
  readonly operationId?: string | null;
  readonly action?: CloudStartAction;
  /** The name of a folder above the project, once the user agrees that all of its repository is published. */
  readonly confirmedFolder?: string | null;
}

export interface CloudCleanupRequest extends CloudFolderRequest {
  readonly operationId: string;
}

export interface CloudConnectRequest extends CloudFolderRequest {
  readonly projectId: string;
}

export interface CloudAbandonRequest extends CloudConnectRequest {
  readonly operationId: string;
}

/** Failures are data: pages branch on the code, and show what can be done next. */
export interface CloudPublishFailure extends Failure {
  readonly code: CloudPublishErrorCode;
  /** The same request may go well later. */
  readonly retryable: boolean;
  /** Of `UPPER_FOLDER_UNCONFIRMED`: the folder above the project that would be published as a whole. */
  readonly folder?: string;
  /** Why the service refuses, in its own words: the storage may be full, or a file too large. */
  readonly refusal?: string;
}

export type CloudInitializationResult =
  | {
      readonly ok: true;
      /** Null when nothing is under way. */
      readonly state: CloudInitializationState | null;
      readonly gitStatus?: WorkspaceGitStatus;
      /** How far a start has come that goes on now, perhaps in another window. */
      readonly runningStage?: CloudPublishStage;
      /** After a cleanup that was not allowed to delete the project. */
      readonly emptyProjectMayRemain?: true;
    }
  | {
      readonly ok: false;
      readonly state: CloudInitializationState | null;
      readonly error: CloudPublishFailure;
    };

export type CloudConnectResult =
  | {
      readonly ok: true;
      readonly gitStatus: WorkspaceGitStatus;
      readonly projectId: string;
      readonly target: { readonly kind: 'project_root'; readonly project_id: string };
    }
  | {
      readonly ok: false;
      readonly state: null;
      readonly error: CloudPublishFailure;
      /** Of the connection that has stopped, to go on with or to abandon; null when there is none. */
      readonly operationId: string | null;
    };

/** In the order in which they come. Publishing ends with one of the last two. */
export type CloudPublishStage =
  | 'validating'
  | 'creating-project'
  | 'securing-credential'
  | 'configuring-remote'
  | 'checking-remote'
  | 'uploading'
  | 'confirming'
  | 'finalizing'
  | 'completed'
  | 'stopped';

export interface CloudPublishProgress {
  readonly rootPath: string;
  /** Null as long as nothing has begun. */
  readonly operationId: string | null;
  readonly stage: CloudPublishStage;
  readonly state: CloudInitializationState | null;
  readonly updatedAt: string;
}
