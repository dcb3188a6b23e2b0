import { resolveWorkspacePath } from '../files/path-policy.ts';
import { approveCredential, CLOUD_GIT_USERNAME, rejectCredential } from './cloud-credential.ts';
import { isCloudGitAddress, normalizeGitRemoteName, normalizeGitRemoteUrl } from './cloud-remote-address.ts';
import { execGit, GIT_MUTATION_TIMEOUT_MS } from './git-command.ts';
import { explainedByGit } from './git-failure.ts';

/**
 * Ties the folder to a project on the cloud. After a failure the remote is as it was.
 * @public for the cloud
 */
export async function configureWorkspaceCloudRemote(
  rootPath: string,
  remoteUrl: string,
  remoteName = 'marrovek',
  credential: string | null = null,
  username = CLOUD_GIT_USERNAME,
): Promise<void> {
  const root = resolveWorkspacePath(rootPath);
  const name = normalizeGitRemoteName(remoteName);
  const url = normalizeGitRemoteUrl(remoteUrl);
  const isRepository = (await ask(root, 'rev-parse', '--is-inside-work-tree')) === 'true';
  if (!isRepository) await explainedByGit('Unable to initialize repository', change(root, 'init'));
  const previousUrl = await ask(root, 'remote', 'get-url', name);

  const undo: (() => Promise<unknown>)[] = [];
  async function connect(): Promise<void> {
    if (credential !== null) {
      await approveCredential(root, url, username, credential);
      undo.push(() => rejectCredential(root, url, username));
    }
    if (previousUrl) {
      undo.push(() => change(root, 'remote', 'set-url', name, previousUrl));
      await change(root, 'remote', 'set-url', name, url);
    } else {
      await change(root, 'remote', 'add', name, url);
      undo.push(() => change(root, 'remote', 'remove', name));
    }
    if (credential !== null) await change(root, 'ls-remote', url); // proves that the credential is good
  }
  try {
    await explainedByGit('Unable to configure Cloud remote', connect());
  } catch (error) {
    for (const step of undo) await step().catch(() => {}); // the failure itself is what the user must know
    throw error;
  }
}

/** Unties the folder, and has git forget the credential. */
export async function removeWorkspaceGitRemote(
  rootPath: string,
  remoteName: unknown = 'marrovek',
): Promise<void> {
  const root = resolveWorkspacePath(rootPath);
  const name = normalizeGitRemoteName(remoteName);
  const url = await ask(root, 'remote', 'get-url', name);
  if (url) {
    // Whoever has no helper has nothing to forget.
    if (isCloudGitAddress(url)) await rejectCredential(root, url, CLOUD_GIT_USERNAME).catch(() => {});
    await explainedByGit('Unable to remove Cloud remote', change(root, 'remote', 'remove', name));
  }
}

function change(rootPath: string, ...args: readonly string[]): Promise<unknown> {
  return execGit(rootPath, args, { timeout: GIT_MUTATION_TIMEOUT_MS });
}

function ask(rootPath: string, ...args: readonly string[]): Promise<string> {
  return execGit(rootPath, args).then(
    ({ stdout }) => stdout.trim(),
    () => '',
  );
}
