import { codedError, type CodedError } from '../coded-error.ts';

/** What can stop the publishing of a project, or its connection with one on the cloud. */
export const CLOUD_PUBLISH_ERROR_CODES = [
  'SESSION_REQUIRED',
  'IDENTITY_MISMATCH',
  'ORGANIZATION_REQUIRED',
  'REPOSITORY_REQUIRED',
  'COMMIT_REQUIRED',
  'BRANCH_REQUIRED',
  'SOURCE_MISSING',
  'MERGE_TIP_UNSUPPORTED',
  'LFS_UNSUPPORTED',
  'SHALLOW_UNSUPPORTED',
  'UPPER_FOLDER_UNCONFIRMED',
  'REMOTE_CONFLICT',
  'REMOTE_REF_CONFLICT',
  'PROJECT_CREATE_FAILED',
  'PROJECT_UNAVAILABLE',
  'CREDENTIAL_FAILED',
  'CREDENTIAL_HELPER_MISSING',
  'SECURE_STORAGE_UNAVAILABLE',
  'SERVICE_UPGRADE_REQUIRED',
  'REMOTE_CONFIG_FAILED',
  'PUSH_FAILED',
  'PUSH_UNCERTAIN',
  'LOCAL_FINALIZE_FAILED',
  'CLEANUP_FAILED',
  'COMPENSATION_FAILED',
  'JOURNAL_CORRUPT',
  'JOURNAL_IO_FAILED',
  'PUBLISHING_ELSEWHERE',
  'PERMISSION_DENIED',
  'UNKNOWN',
] as const;

export type CloudPublishErrorCode = (typeof CLOUD_PUBLISH_ERROR_CODES)[number];

export interface CloudPublishError extends CodedError {
  readonly code: CloudPublishErrorCode;
  /** The same request may go well later. */
  readonly retryable: boolean;
  /** The repository's, where the user has to agree to it. */
  readonly folder?: string;
}

export function createPublishError(
  code: CloudPublishErrorCode,
  message: string,
  retryable = false,
  cause?: unknown,
): CloudPublishError {
  return Object.assign(codedError(code, message, cause), { code, retryable });
}

export function isPublishError(error: unknown): error is CloudPublishError {
  const { code, retryable } = Object(error);
  return CLOUD_PUBLISH_ERROR_CODES.includes(code) && typeof retryable === 'boolean';
}
