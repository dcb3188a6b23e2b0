import { CLOUD_REMOTE_NAME } from '#shared/git/cloud-remotes.ts';
import type { MarrovekWorkspaceConfig } from '#shared/git/marrovek-workspace-config.ts';
import type { GitBranch, GitRemote } from '#shared/git/workspace-git-status.ts';
import { DETACHED } from '../status/git-branches.ts';
import { isMarrovekRemote } from './hosting-identity.ts';

/** The cloud keeps one branch of a project, whatever it is called here. */
export const MARROVEK_CLOUD_DEFAULT_BRANCH = 'main';

interface RemoteBranch {
  readonly remote: string;
  readonly branch: string;
}

interface ChosenTarget {
  readonly remote: string | null;
  readonly branch: string | null;
  /** Commits come from it, but the current branch goes to the server under its own name. */
  readonly pullOnly: boolean;
}

/**
 * The branch to keep in step with. What the window shows, and what it pulls from and pushes to, is this one: the branch
 * that the project's configuration names belongs to the branch of the same name here, and every other branch goes its
 * own way.
 */
export function chooseGitSyncTarget(
  remotes: readonly GitRemote[],
  branches: readonly GitBranch[],
  currentBranchName: string,
  config: MarrovekWorkspaceConfig | null,
): ChosenTarget {
  const choose = (remote: string | null, branch: string | null) => ({ remote, branch, pullOnly: false });
  const cloudRemote = isMarrovekHostingConfig(config) && chooseMarrovekRemoteName(remotes, config);
  if (cloudRemote) return choose(cloudRemote, MARROVEK_CLOUD_DEFAULT_BRANCH);

  const current = currentBranchName === DETACHED ? null : currentBranchName;
  const names = remotes.map(({ name }) => name);
  const usualRemote = ['origin', CLOUD_REMOTE_NAME].find((name) => names.includes(name)) ?? names[0] ?? null;
  const known = branches.flatMap(({ remote, name }) => (remote ? (splitRemoteBranchName(name) ?? []) : []));

  const { remote: wantedRemote = null, branch: wantedBranch = null } = config?.sync.sourceOfTruth ?? {};
  const configuredRemote = names.find((name) => name === wantedRemote);
  if (wantedBranch && (current === null || current === wantedBranch)) {
    const holder = known.find(({ remote, branch }) => branch === wantedBranch && names.includes(remote));
    return choose(configuredRemote ?? holder?.remote ?? usualRemote, wantedBranch);
  }
  const upstream = findUpstream(branches, names);
  if (upstream && (configuredRemote ?? upstream.remote) === upstream.remote) {
    const isPublishedFolder =
      upstream.branch === MARROVEK_CLOUD_DEFAULT_BRANCH &&
      remotes.some((remote) => remote.name === upstream.remote && isMarrovekRemote(remote));
    if (isPublishedFolder) return choose(upstream.remote, upstream.branch);
    // "checkout -b feature origin/main" makes a branch that follows "main".
    const isOwn = upstream.branch === current;
    const isPublished = known.some(({ remote, branch }) => remote === upstream.remote && branch === current);
    return isOwn || isPublished ? choose(upstream.remote, current) : { ...upstream, pullOnly: true };
  }
  const remote = configuredRemote ?? usualRemote;
  return choose(remote, current ?? findDefaultBranch(known, remote));
}

function findDefaultBranch(known: readonly RemoteBranch[], remote: string | null): string | null {
  const names = known.flatMap((each) => (each.remote === remote ? [each.branch] : []));
  return ['main', 'master'].find((name) => names.includes(name)) ?? names[0] ?? null;
}

export function findUpstream(
  branches: readonly GitBranch[],
  remoteNames: readonly string[],
): RemoteBranch | null {
  const upstream = splitRemoteBranchName(branches.find(isCurrentBranch)?.upstream ?? '');
  return upstream && remoteNames.includes(upstream.remote) ? upstream : null;
}

export function isCurrentBranch({ current, remote }: GitBranch): boolean {
  return current && !remote;
}

export function isMarrovekHostingConfig(config: MarrovekWorkspaceConfig | null): boolean {
  return config?.sync.sourceOfTruth.service === 'marrovek';
}

/** The remote that leads to the cloud; one of the right name will do. */
export function chooseMarrovekRemoteName(
  remotes: readonly GitRemote[],
  config: MarrovekWorkspaceConfig | null,
): string | null {
  const onCloud = remotes.filter(isMarrovekRemote);
  const remote =
    onCloud.find(({ name }) => name === config?.sync.sourceOfTruth.remote) ??
    onCloud[0] ??
    remotes.find(({ name }) => name.toLowerCase() === CLOUD_REMOTE_NAME);
  return remote?.name ?? null;
}

/** "origin/feature/x" is the branch "feature/x" of "origin". */
function splitRemoteBranchName(name: string): RemoteBranch | null {
  const [, remote, branch] = /^([^/]+)\/(.+)$/.exec(name) ?? [];
  return remote && branch ? { remote, branch } : null;
}
