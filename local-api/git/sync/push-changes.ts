import { askGit } from '../ask-git.ts';
import { changeGit, exchangeWithRemote } from '../change-git.ts';
import { normalizeGitRemoteName } from './cloud-remote-address.ts';
import { readCurrentSyncTarget } from './current-sync-target.ts';
import { explainedByGit } from '../git-failure.ts';
import { assertNoInProgressGitOperation } from '../unfinished/git-operation.ts';
import { assertSafeCommitId } from '../git-texts.ts';
import { normalizeGitBranchName } from '../changes/switch-branch.ts';
import { readCurrentBranch } from '../status/git-branches.ts';

/** Sends the current branch to where the window shows that it belongs. */
export async function pushWorkspaceGit(rootPath: string, signal?: AbortSignal): Promise<void> {
  await assertNoInProgressGitOperation(rootPath, 'push');
  await explainedByGit('Unable to push changes', push(rootPath, null, signal));
}

/** The same, or to a remote of the user's choice. */
export async function publishWorkspaceGitBranch(
  rootPath: string,
  remoteName?: unknown,
  signal?: AbortSignal,
): Promise<void> {
  await assertNoInProgressGitOperation(rootPath, 'publish');
  const requested =
    remoteName === undefined || remoteName === null ? null : normalizeGitRemoteName(remoteName);
  await explainedByGit('Unable to push changes', push(rootPath, requested, signal));
}

async function push(rootPath: string, requested: string | null, signal?: AbortSignal): Promise<void> {
  const target = await readCurrentSyncTarget(rootPath);
  if (!target) throw new Error('no Git remote is configured.');
  const { currentBranch, remoteNames } = target;
  if (currentBranch === null) throw new Error('current workspace is not on a branch.');
  if (requested !== null && !remoteNames.includes(requested)) {
    throw new Error(`remote '${requested}' is not configured.`);
  }
  const isElsewhere = requested !== null && requested !== target.remote;
  const branch = isElsewhere || target.pullOnly ? currentBranch : target.branch;
  const keepsUpstream = target.hasUpstream && !target.isOnCloud && (isElsewhere || !target.pullOnly);
  const upstream = keepsUpstream ? [] : ['--set-upstream'];
  // Some pull from one repository and push to their own copy of it, as they have told git.
  const own =
    target.isUpstream &&
    (await askGit(rootPath, ['for-each-ref', '--format=%(push:remotename)', `refs/heads/${currentBranch}`]));
  const remote = requested ?? (own || target.remote);
  const refs = `refs/heads/${currentBranch}:refs/heads/${branch}`;
  await exchangeWithRemote(rootPath, ['push', ...upstream, remote, refs], { signal });
}

interface CommitToPush {
  readonly remoteName?: unknown;
  readonly destinationBranch?: unknown;
  readonly expectedBranch?: unknown;
  readonly expectedHeadCommitId?: unknown;
}

/** Sends exactly this commit to a new cloud project, whatever is checked out meanwhile. */
export async function pushWorkspaceGitCommitToRemote(
  rootPath: string,
  request: CommitToPush,
  signal?: AbortSignal,
): Promise<void> {
  const remote = normalizeGitRemoteName(request.remoteName);
  const destination = await normalizeGitBranchName(rootPath, request.destinationBranch);
  const expectedBranch = await normalizeGitBranchName(rootPath, request.expectedBranch);
  const { expectedHeadCommitId: commitId } = request;
  assertSafeCommitId(commitId);

  async function assertUnchanged(failure: string, when: string): Promise<void> {
    const [branch, head] = await Promise.all([
      readCurrentBranch(rootPath),
      askGit(rootPath, ['rev-parse', '--verify', 'HEAD^{commit}']),
    ]);
    if (!head) throw new Error(`${failure}: the repository no longer has a HEAD commit.`);
    if (branch !== expectedBranch) throw new Error(`${failure}: the current branch changed ${when} push.`);
    if (head !== (commitId as string).toLowerCase())
      throw new Error(`${failure}: HEAD changed ${when} push.`);
  }

  await assertUnchanged('Unable to initialize Cloud project', 'before');
  if (!(await askGit(rootPath, ['remote', 'get-url', remote]))) {
    throw new Error(`Unable to initialize Cloud project: remote '${remote}' is not configured.`);
  }
  const pushing = exchangeWithRemote(rootPath, ['push', remote, `${commitId}:refs/heads/${destination}`], {
    signal,
  });
  await explainedByGit('Unable to push Cloud project', pushing);
  await assertUnchanged('Unable to finish Cloud initialization', 'after');
  const upstream = `--set-upstream-to=${remote}/${destination}`;
  await explainedByGit(
    'Unable to configure the Cloud branch upstream',
    changeGit(rootPath, ['branch', upstream, expectedBranch]),
  );
}
