import { randomBytes } from 'node:crypto';
import { isLoginRefused } from '#local-api/git/cloud/cloud-main.ts';
import {
  assertCloudAccess,
  assertNoCloudRemote,
  configureCloudRemote,
  inspectCloudRemote,
  removeOwnCloudRemote,
  type CloudRemoteOperation,
} from '#local-api/git/cloud/cloud-remote.ts';
import type { CloudTie } from '#local-api/git/cloud/cloud-tie.ts';
import { prepareManagedCredential } from '#local-api/git/cloud/managed-credential.ts';
import { CLOUD_GIT_CREDENTIAL_PREFIX } from '#local-api/git/hide-credentials.ts';
import type { CloudPublishStage } from '#shared/cloud/cloud-publishing.ts';
import type { RepositoryChanges } from '../../git/repository-changes.ts';
import type { HeldRecord } from './held-record.ts';
import type { CloudPublishApi } from './publish-api.ts';
import { isFinalRefusal } from './publish-failure.ts';
import type { CloudPublishSecretVault } from './secret-vault.ts';

/** What ties a folder to a project, and unties it. */
export interface TieServices {
  readonly api: CloudPublishApi;
  readonly vault: CloudPublishSecretVault;
  /** Held only while the repository's settings change: commits never wait for a network. */
  readonly changes: Pick<RepositoryChanges, 'run'>;
}

interface TieOptions {
  /** An earlier run has already come to the end, but the user may have removed the remote. */
  readonly isConfigured: boolean;
  /** What else stands in the record from each step on. */
  readonly marks: { readonly issued: object; readonly configured: object };
  readonly report?: (stage: CloudPublishStage) => void;
  readonly signal: AbortSignal;
}

/**
 * From a project on the cloud to a folder that can pull and push:
 *
 *     make a credential ──> the cloud knows it ──> git knows where it lies ──> the remote is there
 *
 * Each step stands in the record, and begins where an earlier run has stopped. Answers the credential.
 */
export async function tieToProject(
  rootPath: string,
  held: HeldRecord<CloudTie>,
  { api, vault, changes }: TieServices,
  { isConfigured, marks, report = () => {}, signal }: TieOptions,
): Promise<string> {
  report('securing-credential');
  const secret = await ensureSecret(held, vault);
  if (held.entry.credential_id === null) {
    const isFirst = held.entry.canonical_remote_url === null;
    const { id, username, remoteUrl } = await api.issueCredential(held.entry, secret);
    const issued = { credential_id: id, canonical_remote_url: remoteUrl, credential_username: username };
    await held.save({ ...issued, ...(isFirst && marks.issued) });
  }

  report('configuring-remote');
  const url = held.entry.canonical_remote_url!;
  if (held.entry.credential_config_snapshot === null) {
    await held.save({ credential_config_snapshot: await prepareManagedCredential(rootPath, url) });
  }
  if (!held.entry.remote_add_intent) {
    await assertNoCloudRemote(rootPath);
    await held.save({ remote_add_intent: true });
  }
  const remote = await inspectCloudRemote(rootPath);
  const isDone = isConfigured && remote.kind === 'exact' && remote.url === url;
  if (!isDone) {
    const operation = remoteOperationOf(held.entry)!;
    await changes.run(rootPath, 'repository', () => configureCloudRemote(rootPath, operation, secret));
    await assertCloudAccess(rootPath, operation, secret, signal).catch((error: unknown) =>
      dropRefusedSecret(held, vault, error),
    );
  }
  if (!isConfigured) await held.save({ ...marks.configured });
  return secret;
}

/**
 * The credential is made once: the cloud may know it already, although nobody has heard so. Another one follows only where
 * it is lost, such as in a folder that was copied to another computer.
 */
async function ensureSecret(held: HeldRecord<CloudTie>, vault: CloudPublishSecretVault): Promise<string> {
  const { operation_id, secret_ref: known, secret_stored: isStored } = held.entry;
  let secret = known && (await vault.get(known));
  if (!secret) {
    if (known === null) await held.save({ secret_ref: operation_id });
    else if (isStored) {
      await held.save({ secret_ref: vault.createRef(), secret_stored: false, credential_id: null });
    }
    secret = CLOUD_GIT_CREDENTIAL_PREFIX + randomBytes(32).toString('base64url');
    await vault.put(held.entry.secret_ref!, secret);
  }
  if (!held.entry.secret_stored) await held.save({ secret_stored: true });
  return secret;
}

/** Fails as before. A credential that the cloud no longer takes is as good as lost: the next try makes another. */
export async function dropRefusedSecret(
  { entry: { secret_ref: reference } }: HeldRecord<CloudTie>,
  vault: CloudPublishSecretVault,
  error: unknown,
): Promise<never> {
  if (reference !== null && isLoginRefused(Object(error).cause)) await vault.clear(reference);
  throw error;
}

/** The folder is as before. Whoever may not speak for the project any more leaves its credential to the cloud. */
export async function untieFromProject(
  rootPath: string,
  { entry }: HeldRecord<CloudTie>,
  { api, vault, changes }: TieServices,
  isOwn = true,
): Promise<void> {
  if (isOwn) {
    await api.revokeCredential(entry).catch((error: unknown) => {
      if (!isFinalRefusal(error)) throw error;
    });
  }
  const operation = remoteOperationOf(entry);
  if (operation) await changes.run(rootPath, 'repository', () => removeOwnCloudRemote(rootPath, operation));
  if (entry.secret_ref !== null) await vault.clear(entry.secret_ref);
}

/** The operation has ended: nothing of it stays but what it has made. */
export async function forgetOperation(
  held: HeldRecord<CloudTie>,
  vault: CloudPublishSecretVault,
): Promise<void> {
  if (held.entry.secret_ref !== null) await vault.clear(held.entry.secret_ref);
  await held.clear();
}

/** Null before git was told anything. */
export function remoteOperationOf(tie: CloudTie): CloudRemoteOperation | null {
  const { operation_id, remote_add_intent } = tie;
  const { canonical_remote_url, credential_username, credential_config_snapshot } = tie;
  if (!canonical_remote_url || !credential_username || !credential_config_snapshot) return null;
  return {
    operation_id,
    remote_add_intent,
    canonical_remote_url,
    credential_username,
    credential_config_snapshot,
  };
}
