import type { CloudGitConnectRecord } from '#local-api/git/cloud/connect-journal.ts';
import type { CloudInitializationRecord } from '#local-api/git/cloud/publish-journal.ts';
import type { CloudFolderRequest } from '#shared/cloud/cloud-publishing.ts';

/**
 * What a journal knows of the credential and the remote by which a folder is tied to its project. It is the same for a
 * project that is being published and for one that was there before.
 */
export type CloudTie = Pick<
  CloudInitializationRecord,
  keyof CloudGitConnectRecord & Exclude<keyof CloudInitializationRecord, 'version' | 'kind'>
>;

/** The first record of an operation. */
export function createCloudTie({ apiBaseUrl, userId }: CloudFolderRequest, fingerprint: string): CloudTie {
  const now = new Date().toISOString();
  return {
    operation_id: crypto.randomUUID(),
    revision: 0,
    api_base_url: apiBaseUrl,
    api_origin: new URL(apiBaseUrl).origin,
    user_id: userId,
    project_id: null,
    repository_fingerprint: fingerprint,
    secret_ref: null,
    secret_stored: false,
    credential_id: null,
    canonical_remote_url: null,
    credential_username: null,
    credential_config_snapshot: null,
    remote_add_intent: false,
    created_at: now,
    updated_at: now,
  };
}
