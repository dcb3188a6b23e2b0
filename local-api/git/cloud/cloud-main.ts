import { createPublishError } from '#shared/cloud/publish-error.ts';
import { getGitErrorOutput } from '../git-failure.ts';
import { credentialSettings, keepSecret, type ManagedCredential } from './managed-credential.ts';
import { runForCloud } from './run-for-cloud.ts';

/** The one branch of a project on the cloud that a published repository begins with. */
export const CLOUD_DESTINATION_REF = 'refs/heads/main';
const COMMIT_ID_PATTERN = /^(?:[\da-f]{40}|[\da-f]{64})$/i;

/** How long the cloud may be silent. */
export const CLOUD_NETWORK_TIMEOUT_MS = 60_000;

/**
 * The commit at the end of the project's main branch; null when it has none yet. Changes nothing here, unless the keyring
 * has to be told the credential again.
 */
export async function readCloudMain(
  rootPath: string,
  credential: ManagedCredential,
  secret: string,
  signal?: AbortSignal,
): Promise<string | null> {
  const { canonical_remote_url: url } = credential;
  const args = [...credentialSettings(credential), 'ls-remote', '--refs', url, CLOUD_DESTINATION_REF];
  const options = { timeout: CLOUD_NETWORK_TIMEOUT_MS, signal };
  const read = async () => (await runForCloud(rootPath, args, options)).stdout;
  const answer = await read().catch(async (error: unknown) => {
    if (!isLoginRefused(error)) throw error;
    await keepSecret(rootPath, credential, secret);
    return read();
  });
  const lines = answer.split('\n').map((line) => line.split('\t'));
  const [id] = lines.find(([, name]) => name === CLOUD_DESTINATION_REF) ?? [];
  if (id === undefined) return null;
  if (!COMMIT_ID_PATTERN.test(id))
    throw createPublishError('PUSH_FAILED', 'Cloud main ref response is invalid.');
  return id.toLowerCase();
}

/** The keyring lacks the credential, or the server does not take it. */
export function isLoginRefused(error: unknown): boolean {
  return /could not read (?:Username|Password)|Authentication failed/i.test(getGitErrorOutput(error));
}
