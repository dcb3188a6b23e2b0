import { getGitErrorOutput, readRefusalOfHook } from '#local-api/git/git-failure.ts';
import { hideCredentials } from '#local-api/git/hide-credentials.ts';
import type { CloudPublishFailure } from '#shared/cloud/cloud-publishing.ts';
import {
  createPublishError,
  isPublishError,
  type CloudPublishError,
  type CloudPublishErrorCode,
} from '#shared/cloud/publish-error.ts';
import { codeOf } from '#shared/coded-error.ts';
import { describeError } from '#shared/describe-error.ts';
import { statusOf } from '../account/cloud-api.ts';

const MAX_MESSAGE_LENGTH = 500;
/** The service will say the same again. */
const FINAL_STATUSES = [400, 403, 404, 409, 410, 422];
/** These alone do not say why. */
const REFUSABLE: readonly CloudPublishErrorCode[] = [
  'PROJECT_CREATE_FAILED',
  'CREDENTIAL_FAILED',
  'PUSH_FAILED',
];
/** What git passes on from the server, or at least the status of its answer. */
const REFUSED_PUSH = /^(?:remote: *(\S.*)|error: RPC failed; (HTTP 4.*))$/gm;

/**
 * What the page learns of a failure: nothing secret, and of a fault that nobody has foreseen only what the system says, such
 * as that the disk is full.
 */
export function describePublishFailure(error: unknown): CloudPublishFailure {
  if (codeOf(error) === 'SECURE_STORAGE_UNAVAILABLE') {
    return { code: 'SECURE_STORAGE_UNAVAILABLE', retryable: true, message: describeError(error) };
  }
  if (!isPublishError(error)) {
    const isOfSystem = /^E[A-Z]+$/.test(codeOf(error) ?? '');
    const message = isOfSystem ? describeError(error) : 'Unable to complete MarroVek Cloud initialization.';
    return { code: 'UNKNOWN', retryable: true, message: hideCredentials(message) };
  }
  const message = hideCredentials(error.message).slice(0, MAX_MESSAGE_LENGTH);
  const { code, retryable, folder } = error;
  const refusal = REFUSABLE.includes(code) ? readRefusal(error.cause) : '';
  return { code, retryable, message, ...(folder !== undefined && { folder }), ...(refusal && { refusal }) };
}

/** Empty where nobody gives a reason. */
function readRefusal(cause: unknown): string {
  const status = statusOf(cause);
  const said =
    status === null
      ? readRefusedPush(getGitErrorOutput(cause)) || readWordsOfHook(cause)
      : status < 500
        ? describeError(cause).replace(/^Request failed \(\d+\): /, '')
        : '';
  return hideCredentials(said).slice(0, MAX_MESSAGE_LENGTH);
}

function readRefusedPush(output: string): string {
  return [...output.matchAll(REFUSED_PUSH)].map(([, remote, http]) => remote ?? http).join(' ');
}

/** The last of them: after a long run of tests, those tell what is wrong. */
function readWordsOfHook(cause: unknown): string {
  return hideCredentials(readRefusalOfHook(cause) ?? '').slice(-MAX_MESSAGE_LENGTH);
}

/** The service has understood, and will say the same again. */
export function isFinalRefusal(error: unknown): boolean {
  return isPublishError(error) && !error.retryable && statusOf(error.cause) !== null;
}

/** Of a request that has failed: what it means for the publishing. */
export function mapCloudMutationError(
  defaultCode: CloudPublishErrorCode,
  message: string,
  error: unknown,
): CloudPublishError {
  const status = statusOf(error);
  const code = codeOf(error) ?? '';
  const mapped = (ownCode: CloudPublishErrorCode, text: string, retryable = false) =>
    createPublishError(ownCode, text, retryable, error);
  if (status === 401 || ['SIGNED_OUT', 'SESSION_SIGNING_OUT', 'SESSION_CHANGED'].includes(code)) {
    return mapped('SESSION_REQUIRED', 'Sign in to MarroVek Cloud to continue.', true);
  }
  if (status === 403) {
    return mapped('PERMISSION_DENIED', 'You do not have permission to access this Cloud Project.');
  }
  if (status === 404) {
    return mapped('PROJECT_UNAVAILABLE', 'The Cloud Project no longer exists or is unavailable.');
  }
  if (code === 'organization_required') {
    return mapped('ORGANIZATION_REQUIRED', 'Select a MarroVek organization before publishing.');
  }
  if (['database_schema_outdated', 'schema_migration_required', 'service_upgrade_required'].includes(code)) {
    const text = 'MarroVek Cloud is being upgraded. Resume publishing shortly.';
    return mapped('SERVICE_UPGRADE_REQUIRED', text, true);
  }
  return mapped(defaultCode, message, status === null || !FINAL_STATUSES.includes(status));
}
