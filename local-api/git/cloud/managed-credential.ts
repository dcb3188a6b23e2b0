import { createPublishError } from '#shared/cloud/publish-error.ts';
import {
  chooseCredentialHelper,
  eraseCredential,
  isKnownSecureCredentialHelper,
  storeCredential,
} from './credential-helper.ts';
import {
  decodeSnapshot,
  isBeginning,
  isSame,
  managedScope,
  normalizeCredentialConfigSnapshot,
  normalizeScopeUrl,
  previousScope,
  readCredentialScope,
  writeCredentialScope,
  type CredentialConfigSnapshot,
  type CredentialScope,
} from './credential-scope.ts';

/**
 * The credential of one project on the cloud lies in the system's keyring, and git finds it there for that project's address
 * alone. The repository's own configuration says so, and holds the settings that were there before:
 *
 *     prepare ──> the caller's journal ──> approve ──> pull and push ──> cleanup or detach
 *
 * Whatever stops on the way can be begun again.
 */
export interface ManagedCredential {
  /** Of whoever has tied the repository to the cloud. */
  readonly operation_id: string;
  readonly canonical_remote_url: string;
  readonly credential_username: string;
  readonly credential_config_snapshot: CredentialConfigSnapshot;
}

/** Chooses where the credential will be kept. Changes nothing. */
export async function prepareManagedCredential(
  rootPath: string,
  remoteUrl: string,
): Promise<CredentialConfigSnapshot> {
  const url = normalizeScopeUrl(remoteUrl);
  const scope = await readCredentialScope(rootPath, url);
  if (scope.marrovekmanaged.length > 0 || scope.marroveksnapshot.length > 0) {
    throw conflict('A managed MarroVek credential scope already exists for this URL.');
  }
  return normalizeCredentialConfigSnapshot({
    version: 1,
    scope_url: url,
    helper: await chooseCredentialHelper(rootPath, url),
    previous_helpers: scope.helper,
    previous_use_http_path: scope.usehttppath,
  });
}

/** Fails when a secret would not be kept on this computer: nobody should learn that after a project has been created. */
export async function tryCredentialHelper(rootPath: string, origin: string): Promise<void> {
  const url = new URL('/git/marrovek-trial.git', origin).href;
  const settings = settingsFor(url, await chooseCredentialHelper(rootPath, url));
  const trial = { username: 'marrovek-trial', password: crypto.randomUUID() };
  await storeCredential(rootPath, settings, url, trial);
  await eraseCredential(rootPath, settings, url);
}

/** Stores the credential where git will find it. After a failure the settings are as before. */
export async function approveManagedCredential(
  rootPath: string,
  credential: ManagedCredential,
  secret: string,
): Promise<void> {
  const { canonical_remote_url: url, credential_config_snapshot: snapshot } = credential;
  const managed = managedScope(credential.operation_id, snapshot);
  const scope = await readCredentialScope(rootPath, url);
  if (!isUnchanged(scope, managed, previousScope(snapshot))) {
    throw conflict('MarroVek credential configuration changed outside the pending operation.');
  }
  try {
    await writeCredentialScope(rootPath, url, scope, managed);
    await keepSecret(rootPath, credential, secret);
  } catch (error) {
    await restore(rootPath, credential).catch(() => {}); // what went wrong first counts
    throw error;
  }
}

/** Gives the keyring the credential once more, which git has it forget whenever a server refuses it. */
export async function keepSecret(
  rootPath: string,
  credential: ManagedCredential,
  password: string,
): Promise<void> {
  const { canonical_remote_url: url, credential_username: username } = credential;
  await storeCredential(rootPath, credentialSettings(credential), url, { username, password });
}

export async function assertManagedCredential(
  rootPath: string,
  { canonical_remote_url: url, operation_id: id, credential_config_snapshot: snapshot }: ManagedCredential,
): Promise<void> {
  const managed = managedScope(id, snapshot);
  const scope = await readCredentialScope(rootPath, url);
  if (listKeys(managed).every((key) => isSame(scope[key], managed[key]))) return;
  throw conflict('Managed MarroVek credential configuration changed during the Git operation.');
}

/** Forgets the credential, and puts the earlier settings back. */
export async function cleanupManagedCredential(
  rootPath: string,
  credential: Omit<ManagedCredential, 'credential_username'>,
): Promise<void> {
  const url = credential.canonical_remote_url;
  const scope = await readCredentialScope(rootPath, url);
  const isOthers = scope.marrovekmanaged.some((id) => id !== credential.operation_id);
  if (isOthers || scope.marroveksnapshot.length === 0) return;
  await eraseCredential(rootPath, credentialSettings(credential), url);
  await restore(rootPath, credential);
}

/** The same for whoever knows only the address. Answers whether there was anything to undo. */
export async function detachManagedCredential(rootPath: string, remoteUrl: string): Promise<boolean> {
  const url = normalizeScopeUrl(remoteUrl);
  const scope = await readCredentialScope(rootPath, url);
  const [encoded] = scope.marroveksnapshot;
  if (encoded === undefined) return false;
  // Whoever has damaged it must still get rid of the remote.
  const snapshot = decodeSnapshot(encoded, url) ?? {
    version: 1,
    scope_url: url,
    helper: scope.helper.find(isKnownSecureCredentialHelper) ?? '',
    previous_helpers: [],
    previous_use_http_path: [],
  };
  await cleanupManagedCredential(rootPath, {
    operation_id: scope.marrovekmanaged[0] ?? '',
    canonical_remote_url: url,
    credential_config_snapshot: snapshot,
  });
  return true;
}

/** What a command is given so that only this helper hears of the credential, whatever others write meanwhile. */
export function credentialSettings({
  canonical_remote_url: url,
  credential_config_snapshot: { helper },
}: Pick<ManagedCredential, 'canonical_remote_url' | 'credential_config_snapshot'>): readonly string[] {
  return settingsFor(url, helper);
}

function settingsFor(url: string, helper: string): readonly string[] {
  const settings = ['helper=', `helper=${helper}`, 'useHttpPath=true'];
  return settings.flatMap((setting) => ['-c', `credential.${url}.${setting}`]);
}

/** What somebody else has set meanwhile stays. */
async function restore(
  rootPath: string,
  credential: Omit<ManagedCredential, 'credential_username'>,
): Promise<void> {
  const { canonical_remote_url: url, credential_config_snapshot: snapshot } = credential;
  const scope = await readCredentialScope(rootPath, url);
  const managed = managedScope(credential.operation_id, snapshot);
  const previous = previousScope(snapshot);
  const valuesFor = (key: 'usehttppath' | 'helper') =>
    [managed, previous].some((state) => isBeginning(scope[key], state[key])) ? previous[key] : scope[key];
  const wanted = { ...previous, usehttppath: valuesFor('usehttppath'), helper: valuesFor('helper') };
  await writeCredentialScope(rootPath, url, scope, wanted);
}

/** Each setting is as before, as it will be, or on the way between them. */
function isUnchanged(scope: CredentialScope, ...states: readonly CredentialScope[]): boolean {
  return listKeys(scope).every((key) => states.some((state) => isBeginning(scope[key], state[key])));
}

function listKeys(scope: CredentialScope): readonly (keyof CredentialScope)[] {
  return Object.keys(scope) as (keyof CredentialScope)[];
}

function conflict(message: string): Error {
  return createPublishError('CREDENTIAL_FAILED', message);
}
