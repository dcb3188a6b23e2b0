import { setTimeout as delay } from 'node:timers/promises';
import { createPublishError, isPublishError } from '#shared/cloud/publish-error.ts';
import { CLOUD_REMOTE_NAME } from '#shared/git/cloud-remotes.ts';
import { askGit } from '../ask-git.ts';
import { execGit, GIT_MUTATION_TIMEOUT_MS } from '../git-command.ts';
import { getGitErrorOutput, GitFailure, readRefusalOfHook } from '../git-failure.ts';
import { CLOUD_DESTINATION_REF, CLOUD_NETWORK_TIMEOUT_MS, readCloudMain } from './cloud-main.ts';
import { assertExactCloudRemote } from './cloud-remote.ts';
import { credentialSettings, type ManagedCredential } from './managed-credential.ts';
import { asForbidden, explainDiagnostic, runForCloud } from './run-for-cloud.ts';

export type PushStage = 'checking-remote' | 'uploading' | 'confirming' | 'finalizing';

/** Without a word from git: the cloud may store everything before it answers. */
const CLOUD_INITIAL_PUSH_TIMEOUT_MS = 30 * 60_000;
/**
 * The cloud may still be busy with what it has received when the connection breaks. Whoever waits is told soon: the next
 * try looks again.
 */
const CONFIRM_PATIENCE_MS = 15_000;
const CONFIRM_INTERVAL_MS = 1_500;

interface FirstPush extends ManagedCredential {
  /** To be published now. */
  readonly commit: string;
  /** Of earlier tries, any of which may have arrived after all. */
  readonly earlierCommits: readonly string[];
}

interface PushOptions {
  readonly onProgress?: (stage: PushStage) => void;
  /** Leaves the outcome open: the next try finds out. */
  readonly signal?: AbortSignal;
  readonly confirmPatienceMs?: number;
}

/**
 * Gives the project to which the repository is tied its first commits, and answers what its main branch holds then. A push
 * is never sent without having read that branch, and can only create it.
 */
export async function pushExpectedCommit(
  rootPath: string,
  push: FirstPush,
  secret: string,
  { onProgress = () => {}, signal, confirmPatienceMs = CONFIRM_PATIENCE_MS }: PushOptions = {},
): Promise<string> {
  if (!(await askGit(rootPath, ['rev-parse', '--verify', '--quiet', `${push.commit}^{commit}`]))) {
    throw createPublishError('COMMIT_REQUIRED', 'The selected push commit is no longer available locally.');
  }
  try {
    await assertExactCloudRemote(rootPath, push.canonical_remote_url);
    onProgress('checking-remote');
    let head = await readCloudMain(rootPath, push, secret, signal);
    if (head === null) {
      onProgress('uploading');
      const failure = await send(rootPath, push, signal);
      onProgress('confirming');
      // Git repeats a small push by itself, and may then report its own commit as somebody else's.
      const look = (until = signal) => readCloudMain(rootPath, push, secret, until).catch(() => null);
      head = await look();
      const isOpen = failure === null || isUncertainPushFailure(failure);
      const patience = AbortSignal.any([AbortSignal.timeout(confirmPatienceMs), ...(signal ? [signal] : [])]);
      while (head === null && isOpen && !patience.aborted) {
        await delay(CONFIRM_INTERVAL_MS, undefined, { signal: patience, ref: false }).catch(() => {});
        head = await look(patience);
      }
      if (head === null) throw isOpen ? uncertain(failure) : failure;
    }
    const settled = await settle(rootPath, push, head);
    onProgress('finalizing');
    return settled;
  } catch (error) {
    if (isPublishError(error)) throw error;
    const message = 'Unable to push the initial commit to MarroVek Cloud.';
    const explained = `${message} ${explainDiagnostic(error)}`;
    throw asForbidden(error) ?? createPublishError('PUSH_FAILED', explained, true, error);
  }
}

/** Answers what went wrong. */
function send(rootPath: string, push: FirstPush, signal: AbortSignal | undefined): Promise<unknown> {
  const { canonical_remote_url: url, commit } = push;
  const lease = `--force-with-lease=${CLOUD_DESTINATION_REF}:`; // only while there is no such branch
  const args = ['push', '--progress', lease, url, `${commit}:${CLOUD_DESTINATION_REF}`];
  const options = { timeout: CLOUD_INITIAL_PUSH_TIMEOUT_MS, endsWhenSilent: true, signal };
  return runForCloud(rootPath, [...credentialSettings(push), ...args], options).then(
    () => null,
    (error: unknown) => error,
  );
}

const BROKEN_CONNECTION =
  /timed? ?out|connection reset|broken pipe|unexpected disconnect|hung up|empty reply|operation was cancelled|HTTP 5\d\d/i;
/** They sound as if somebody had hung up, too: a refusal, and a connection that broke while there was more to send. */
const NOT_TAKEN = /HTTP 4\d\d|curl 55 /;

/** The cloud may have taken the push all the same. */
function isUncertainPushFailure(error: unknown): boolean {
  const { killed, name }: Partial<GitFailure> = Object(error);
  if (killed || name === 'AbortError') return true;
  if (readRefusalOfHook(error) !== null) return false; // whatever its tests say of time and connections
  const output = getGitErrorOutput(error);
  return !NOT_TAKEN.test(output) && BROKEN_CONNECTION.test(output);
}

function uncertain(cause: unknown): Error {
  return createPublishError(
    'PUSH_UNCERTAIN',
    'The initial push result is uncertain. Reconcile Cloud main before retrying.',
    true,
    cause,
  );
}

/**
 * Somebody may have pushed on top of it meanwhile, or a slow server may have taken an earlier try: then the project is
 * published, and an ordinary pull or push brings the rest.
 */
async function settle(rootPath: string, push: FirstPush, head: string): Promise<string> {
  const own = [push.commit, ...push.earlierCommits];
  if (head === push.commit) return head;
  const tracking = `refs/remotes/${CLOUD_REMOTE_NAME}/main`;
  const rule = `+${CLOUD_DESTINATION_REF}:${tracking}`;
  const fetch = ['fetch', '--progress', '--no-tags', push.canonical_remote_url, rule];
  const options = { timeout: CLOUD_NETWORK_TIMEOUT_MS, endsWhenSilent: true };
  await runForCloud(rootPath, [...credentialSettings(push), ...fetch], options);
  const fetched = (await execGit(rootPath, ['rev-parse', tracking])).stdout.trim();
  for (const commit of own) {
    if (await isAncestor(rootPath, commit, fetched)) return fetched;
    if (await isAncestor(rootPath, fetched, commit)) return fetched;
  }
  throw createPublishError(
    'REMOTE_REF_CONFLICT',
    'The Cloud Project main branch already points to a different commit.',
  );
}

async function isAncestor(rootPath: string, commit: string, later: string): Promise<boolean> {
  try {
    await execGit(rootPath, ['merge-base', '--is-ancestor', commit, later], {
      timeout: GIT_MUTATION_TIMEOUT_MS,
    });
    return true;
  } catch (error) {
    if (error instanceof GitFailure && error.killed) throw error;
    return false; // also when the commit of an earlier try is gone
  }
}
