/*
 * Removes a remote from the repository of a folder, and for a cloud address also the managed
 * credential. The address decides which way is taken, not the remote's name; the cloud's way runs
 * under a lease.
 */
import { CLOUD_REMOTE_NAME } from '#shared/git/cloud-remotes.ts';
import { resolveWorkspacePath } from '../../files/path-policy.ts';
import { askGit } from '../ask-git.ts';
import { changeGit } from '../change-git.ts';
import { isCloudGitAddress } from '../sync/cloud-remote-address.ts';
import { explainedByGit } from '../git-failure.ts';
import { withCloudGitLease } from './cloud-git-lease.ts';
import { followFormerUpstreams } from './cloud-remote.ts';
import { detachManagedCredential } from './managed-credential.ts';

/** Unties the folder. Of a project on the cloud, git also forgets the credential that the application has given it. */
export async function removeWorkspaceGitRemote(
  rootPath: string,
  remoteName: unknown = CLOUD_REMOTE_NAME,
): Promise<void> {
  const root = resolveWorkspacePath(rootPath);
  const name = String(remoteName);
  // Whole names are compared, and an unknown remote is no error, so removing twice does no harm.
  if (!(await askGit(root, ['remote'])).split('\n').includes(name)) return;
  const url = await askGit(root, ['remote', 'get-url', name]);
  const remove = () =>
    explainedByGit('Unable to remove Cloud remote', changeGit(root, ['remote', 'remove', name]));
  if (isCloudGitAddress(url)) {
    await withCloudGitLease(root, async () => {
      // The credential goes first: if that fails, the remote is still listed, and another call can
      // try again.
      await explainedByGit('Unable to remove Cloud remote', detachManagedCredential(root, url));
      await remove();
      if (name === CLOUD_REMOTE_NAME) await followFormerUpstreams(root);
    });
  } else {
    await remove();
  }
}
