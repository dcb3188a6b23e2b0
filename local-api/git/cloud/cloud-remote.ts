import { createPublishError, isPublishError } from '#shared/cloud/publish-error.ts';
import { CLOUD_REMOTE_NAME } from '#shared/git/cloud-remotes.ts';
import { askGit } from '../ask-git.ts';
import { changeGit } from '../change-git.ts';
import { normalizeGitRemoteUrl } from '../sync/cloud-remote-address.ts';
import { execGit } from '../git-command.ts';
import { asForbidden, explainDiagnostic } from './run-for-cloud.ts';
import { readCloudMain } from './cloud-main.ts';
import {
  approveManagedCredential,
  assertManagedCredential,
  cleanupManagedCredential,
  type ManagedCredential,
} from './managed-credential.ts';

export type CloudRemoteInspection =
  | { readonly kind: 'missing' }
  /** Somebody else's, or one that fetches from and pushes to different places. */
  | { readonly kind: 'conflict' }
  | { readonly kind: 'exact'; readonly url: string };

/** What an operation knows of the remote that it adds. */
export interface CloudRemoteOperation extends ManagedCredential {
  /** Written before the remote is added: from then on it belongs to the operation. */
  readonly remote_add_intent: boolean;
}

export async function inspectCloudRemote(rootPath: string): Promise<CloudRemoteInspection> {
  const read = async (...args: readonly string[]) => {
    const { stdout } = await execGit(rootPath, ['remote', ...args], { optionalLocks: false });
    return stdout.split('\n').filter(Boolean);
  };
  const names = (await read()).filter((name) => name.toLowerCase() === CLOUD_REMOTE_NAME);
  if (names.length === 0) return { kind: 'missing' };
  if (names.length > 1 || names[0] !== CLOUD_REMOTE_NAME) return { kind: 'conflict' };
  const [fetched, pushed] = await Promise.all([
    read('get-url', '--all', CLOUD_REMOTE_NAME),
    read('get-url', '--push', '--all', CLOUD_REMOTE_NAME),
  ]);
  const [url] = fetched;
  const isOnePlace = fetched.length === 1 && pushed.length === 1 && pushed[0] === url;
  return isOnePlace && url ? { kind: 'exact', url } : { kind: 'conflict' };
}

/** Before an operation begins. */
export async function assertNoCloudRemote(rootPath: string): Promise<void> {
  if ((await inspectCloudRemote(rootPath)).kind === 'missing') return;
  throw conflict("A Git remote named 'marrovek' already exists. Rename or remove it before publishing.");
}

export async function assertExactCloudRemote(rootPath: string, url: string): Promise<void> {
  const remote = await inspectCloudRemote(rootPath);
  if (remote.kind === 'exact' && remote.url === url) return;
  throw conflict('Canonical MarroVek Git remote changed during publish.');
}

/**
 * Ties the repository to its project on the cloud, so that pull and push work from now on. Begins where an earlier try has
 * stopped.
 */
export async function configureCloudRemote(
  rootPath: string,
  operation: CloudRemoteOperation,
  secret: string,
): Promise<void> {
  const url = normalizeGitRemoteUrl(operation.canonical_remote_url);
  const remote = await inspectCloudRemote(rootPath);
  const isOwn = remote.kind === 'exact' && remote.url === url && operation.remote_add_intent;
  if (remote.kind !== 'missing' && !isOwn) {
    throw conflict("A Git remote named 'marrovek' already exists with a different canonical URL.");
  }
  await during('storing the Git credential', approveManagedCredential(rootPath, operation, secret));
  await during('creating the local Cloud remote', addRemote(rootPath, url, isOwn));
  await during('verifying the local Cloud remote', assertExactCloudRemote(rootPath, url));
  await during(
    'verifying the managed credential configuration',
    assertManagedCredential(rootPath, operation),
  );
}

/** Fails unless git gets into the project with what it has just been told. The cloud may take its time to answer. */
export async function assertCloudAccess(
  rootPath: string,
  operation: CloudRemoteOperation,
  secret: string,
  signal: AbortSignal,
): Promise<void> {
  await during('verifying Cloud Git access', readCloudMain(rootPath, operation, secret, signal));
}

/** Git writes the address and what is fetched one after the other, and can be stopped in between. */
async function addRemote(rootPath: string, url: string, isThere: boolean): Promise<void> {
  if (!isThere) {
    await changeGit(rootPath, ['remote', 'add', CLOUD_REMOTE_NAME, url]);
    return;
  }
  const key = `remote.${CLOUD_REMOTE_NAME}.fetch`;
  const isFetched = await askGit(rootPath, ['config', '--get-all', key]);
  const rule = `+refs/heads/*:refs/remotes/${CLOUD_REMOTE_NAME}/*`;
  if (!isFetched) await changeGit(rootPath, ['config', '--local', key, rule]);
}

async function during(stage: string, step: Promise<unknown>): Promise<void> {
  try {
    await step;
  } catch (error) {
    if (isPublishError(error)) throw error;
    const message = `Unable to configure the canonical MarroVek Cloud Git remote while ${stage}.`;
    const explained = `${message} ${explainDiagnostic(error)}`;
    throw asForbidden(error) ?? createPublishError('REMOTE_CONFIG_FAILED', explained, true, error);
  }
}

/** After an operation was given up. What the user has changed meanwhile stays. */
export async function removeOwnCloudRemote(rootPath: string, operation: CloudRemoteOperation): Promise<void> {
  await cleanupManagedCredential(rootPath, operation);
  const remote = await inspectCloudRemote(rootPath);
  if (!operation.remote_add_intent || remote.kind !== 'exact') return;
  if (remote.url !== operation.canonical_remote_url) return;
  await changeGit(rootPath, ['remote', 'remove', CLOUD_REMOTE_NAME]);
}

/** Of a branch: what it has followed before the cloud. */
const FORMER_UPSTREAM = 'marrovekformerupstream';

/** From now on the branch is pulled from the cloud and pushed there. A look at a publishing that was cut off also ends it. */
export async function followCloudMain(rootPath: string, branch: string, remoteHead: string): Promise<void> {
  const change = (...args: readonly string[]) => changeGit(rootPath, args, { isUnasked: true });
  const cloudMain = `refs/remotes/${CLOUD_REMOTE_NAME}/main`;
  const former = await findUpstreamOf(rootPath, branch);
  if (former && former !== cloudMain) {
    await change('config', '--local', `branch.${branch}.${FORMER_UPSTREAM}`, former);
  }
  await change('update-ref', cloudMain, remoteHead);
  await change('branch', `--set-upstream-to=${cloudMain}`, branch);
}

/** Once the remote is gone, its branches follow again what they did before, as far as that is still there. */
export async function followFormerUpstreams(rootPath: string): Promise<void> {
  const pattern = `^branch\\..*\\.${FORMER_UPSTREAM}$`;
  const notes = await askGit(rootPath, ['config', '--local', '--null', '--get-regexp', pattern]);
  for (const note of notes.split('\0').filter(Boolean)) {
    const [key = '', former = ''] = note.split('\n');
    const branch = key.slice('branch.'.length, -`.${FORMER_UPSTREAM}`.length);
    await changeGit(rootPath, ['config', '--local', '--unset-all', key]);
    if (await findUpstreamOf(rootPath, branch)) continue; // somebody has chosen another one
    await changeGit(rootPath, ['branch', `--set-upstream-to=${former}`, branch]).catch(() => {});
  }
}

/** Such as "refs/remotes/origin/main"; empty when it follows nothing. */
function findUpstreamOf(rootPath: string, branch: string): Promise<string> {
  return askGit(rootPath, ['for-each-ref', '--format=%(upstream)', `refs/heads/${branch}`]);
}

function conflict(message: string): Error {
  return createPublishError('REMOTE_CONFLICT', message);
}
