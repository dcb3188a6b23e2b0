import type { CloudFolderRequest } from '#shared/cloud/cloud-publishing.ts';
import type { SteppedEntry } from '../journals/operation-journal.ts';
import type { CredentialConfigSnapshot } from './credential-scope.ts';
import {
  countFrom,
  credentialSnapshot,
  flag,
  optional,
  text,
  time,
  uuid,
  type RecordRules,
} from './journal-fields.ts';

/**
 * What a journal knows of the credential and the remote by which a folder is tied to its project. It is the same for a
 * project that is being published and for one that was there before.
 */
export interface CloudTie extends SteppedEntry {
  readonly api_base_url: string;
  readonly api_origin: string;
  readonly user_id: string;
  readonly project_id: string | null;
  readonly repository_fingerprint: string;
  /** Where the vault keeps the credential. */
  readonly secret_ref: string | null;
  readonly secret_stored: boolean;
  readonly credential_id: string | null;
  readonly canonical_remote_url: string | null;
  readonly credential_username: string | null;
  readonly credential_config_snapshot: CredentialConfigSnapshot | null;
  /** Written before the remote is added: from then on it belongs to the operation. */
  readonly remote_add_intent: boolean;
  readonly created_at: string;
}

export const TIE_RULES: RecordRules<CloudTie> = {
  operation_id: uuid,
  revision: countFrom(0),
  api_base_url: text,
  api_origin: text,
  user_id: text,
  project_id: optional(text),
  repository_fingerprint: text,
  secret_ref: optional(uuid),
  secret_stored: flag,
  credential_id: optional(text),
  canonical_remote_url: optional(text),
  credential_username: optional(text),
  credential_config_snapshot: optional(credentialSnapshot),
  remote_add_intent: flag,
  created_at: time,
  updated_at: time,
};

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
