import { createSteppedJournal, type SteppedEntry } from '../operation-journal.ts';
import type { CredentialConfigSnapshot } from './credential-scope.ts';
import {
  countFrom,
  credentialSnapshot,
  flag,
  oneOf,
  optional,
  parseJournalRecord,
  text,
  time,
  uuid,
  type RecordRules,
} from './journal-fields.ts';

const PHASES = [
  'prepared',
  'credential-issued',
  'remote-configured',
  'compensation-pending',
  'completed',
] as const;
type ConnectPhase = (typeof PHASES)[number];

const NEXT_PHASES: Readonly<Record<ConnectPhase, readonly ConnectPhase[]>> = {
  prepared: ['credential-issued', 'compensation-pending'],
  'credential-issued': ['remote-configured', 'compensation-pending'],
  'remote-configured': ['completed', 'compensation-pending'],
  'compensation-pending': ['completed'],
  completed: [],
};

/** How far a repository has come on its way to a project that is on the cloud already. */
export interface CloudGitConnectRecord extends SteppedEntry {
  readonly version: 1;
  readonly kind: 'configure-existing-remote';
  readonly phase: ConnectPhase;
  readonly api_base_url: string;
  readonly api_origin: string;
  readonly user_id: string;
  readonly project_id: string;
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

const RULES: RecordRules<CloudGitConnectRecord> = {
  version: oneOf([1]),
  kind: oneOf(['configure-existing-remote']),
  operation_id: uuid,
  revision: countFrom(0),
  phase: oneOf(PHASES),
  api_base_url: text,
  api_origin: text,
  user_id: text,
  project_id: text,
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

export const cloudGitConnectJournal = createSteppedJournal<CloudGitConnectRecord>(
  'pending-cloud-git-connect.v1.json',
  (value) => parseJournalRecord('Cloud Git connect journal', value, RULES),
  ({ phase }, next) => phase === next.phase || NEXT_PHASES[phase].includes(next.phase),
);
