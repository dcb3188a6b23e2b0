import type { Unchecked } from '#shared/bridge-member.ts';
import { normalizeCloudApiBaseUrl } from '#shared/cloud/cloud-address.ts';
import {
  CLOUD_START_ACTIONS,
  type CloudConnectRequest,
  type CloudFolderRequest,
  type CloudStartAction,
  type CloudStartRequest,
} from '#shared/cloud/cloud-publishing.ts';
import { createPublishError, type CloudPublishErrorCode } from '#shared/cloud/publish-error.ts';
import { usableText, UUID } from '#shared/fields.ts';

/** What pages ask for, checked. The folder has been authorised before. */

export const PROJECT_ID_PATTERN = /^[a-z\d][\w-]{0,199}$/i;
/** Git would take these for an option, an expression or another kind of name. */
// oxlint-disable-next-line no-control-regex -- git refuses them in names
const NO_BRANCH = /^(?:head|detached)$|^-|^refs\/|\.\.|[~^:?*[\\\0- \x7F]|[/.]$|@\{/i;
const MAX_NAME_LENGTH = 200;

/** A start with every field. */
export interface StartRequest extends CloudFolderRequest {
  readonly organizationId: string;
  readonly projectName: string;
  readonly sourceBranch: string;
  readonly operationId: string | null;
  readonly action: CloudStartAction;
  readonly confirmedFolder: string | null;
}

export function normalizeReadRequest(request: Unchecked<CloudFolderRequest>): CloudFolderRequest {
  const rootPath = requireText(request.rootPath, 'REPOSITORY_REQUIRED', 'Workspace path is required.');
  const apiBaseUrl = normalizeCloudApiBaseUrl(request.apiBaseUrl);
  if (apiBaseUrl === null) throw createPublishError('SESSION_REQUIRED', 'Cloud API origin is invalid.');
  const userId = requireText(request.userId, 'SESSION_REQUIRED', 'Cloud user identity is required.');
  return { rootPath, apiBaseUrl, userId };
}

export function normalizeStartRequest(request: Unchecked<CloudStartRequest>): StartRequest {
  const folder = normalizeReadRequest(request);
  const organizationId = requireText(
    request.organizationId,
    'ORGANIZATION_REQUIRED',
    'Select a MarroVek organization before publishing.',
  );
  const projectName = requireText(
    request.projectName,
    'IDENTITY_MISMATCH',
    'Cloud Project name is required.',
  );
  if (projectName.length > MAX_NAME_LENGTH) {
    throw createPublishError('IDENTITY_MISMATCH', 'Cloud Project name is too long.');
  }
  const { operationId } = request;
  const isNew = operationId === undefined || operationId === null || operationId === '';
  return {
    ...folder,
    organizationId,
    projectName,
    sourceBranch: normalizeBranch(request.sourceBranch),
    operationId: isNew ? null : normalizeOperationId(operationId, 'Publish operation id is invalid.'),
    action: CLOUD_START_ACTIONS.find((action) => action === request.action) ?? 'initialize',
    confirmedFolder: usableText(request.confirmedFolder),
  };
}

export function normalizeConnectRequest(request: Unchecked<CloudConnectRequest>): CloudConnectRequest {
  const folder = normalizeReadRequest(request);
  const projectId = usableText(request.projectId) ?? '';
  if (PROJECT_ID_PATTERN.test(projectId)) return { ...folder, projectId };
  throw createPublishError('IDENTITY_MISMATCH', 'Cloud Project id is invalid.');
}

export function normalizeOperationId(value: unknown, message: string): string {
  const id = usableText(value)?.toLowerCase() ?? '';
  if (UUID.test(id)) return id;
  throw createPublishError('IDENTITY_MISMATCH', message);
}

function normalizeBranch(value: unknown): string {
  const branch = requireText(value, 'BRANCH_REQUIRED', 'Select a local Git branch before publishing.');
  if (!NO_BRANCH.test(branch)) return branch;
  throw createPublishError('BRANCH_REQUIRED', 'Selected source branch is invalid.');
}

function requireText(value: unknown, code: CloudPublishErrorCode, message: string): string {
  const text = usableText(value);
  if (text === null) throw createPublishError(code, message);
  return text;
}
