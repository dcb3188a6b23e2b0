import type { MarrovekWorkspaceConfig } from '#shared/git/marrovek-workspace-config.ts';
import type { GitBranch, GitRemote } from '#shared/git/workspace-git-status.ts';
import { DETACHED } from './git-branches.ts';
import { isMarrovekRemote } from './hosting-identity.ts';

/** The cloud keeps one branch of a project, whatever it is called here. */
export const MARROVEK_CLOUD_DEFAULT_BRANCH = 'main';

interface RemoteBranch {
  readonly remote: string;
  readonly branch: string;
}

/** The branch to keep in step with: what the project's configuration says, else what is most likely meant. */
export function chooseGitSyncTarget(
  remotes: readonly GitRemote[],
  branches: readonly GitBranch[],
  currentBranchName: string,
  config: MarrovekWorkspaceConfig | null,
): { readonly remote: string | null; readonly branch: string | null } {
  const cloudRemote = isMarrovekHostingConfig(config) && chooseMarrovekRemoteName(remotes, config);
  if (cloudRemote) return { remote: cloudRemote, branch: MARROVEK_CLOUD_DEFAULT_BRANCH };

  const current = currentBranchName === DETACHED ? null : currentBranchName;
  const names = remotes.map(({ name }) => name);
  const [firstName = null] = names;
  const usualRemote = ['origin', 'marrovek'].find((name) => names.includes(name)) ?? firstName;
  const known = branches.flatMap(({ remote, name }) => (remote ? (splitRemoteBranchName(name) ?? []) : []));
  const find = (remote: string | null, branch: string | null) =>
    known.find((each) => each.remote === remote && each.branch === branch);
  const upstream = findUpstream(branches, names);

  const { remote: wantedRemote = null, branch: wantedBranch = null } = config?.sync.sourceOfTruth ?? {};
  const configuredRemote = names.find((name) => name === wantedRemote);
  if (wantedBranch) {
    const holder = known.find(({ remote, branch }) => branch === wantedBranch && names.includes(remote));
    return { remote: configuredRemote ?? holder?.remote ?? usualRemote, branch: wantedBranch };
  }
  if (wantedRemote) {
    const remote = configuredRemote ?? usualRemote;
    if (upstream && upstream.remote === remote) return upstream;
    return { remote, branch: current ?? findDefaultBranch(remote) };
  }
  return (
    upstream ??
    find('origin', 'main') ??
    find('marrovek', 'main') ??
    find('origin', current) ??
    find('marrovek', current) ?? { remote: usualRemote, branch: findDefaultBranch(usualRemote) ?? current }
  );

  function findDefaultBranch(remote: string | null): string | null {
    const found =
      find(remote, 'main') ?? find(remote, 'master') ?? known.find((each) => each.remote === remote);
    return found?.branch ?? null;
  }
}

/** Where the current branch is pushed to; null as well when that is a branch of this very repository. */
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
    remotes.find(({ name }) => name.toLowerCase() === 'marrovek');
  return remote?.name ?? null;
}

/**
 * The branch that a push without an upstream goes to.
 * @public for source control
 */
export function getConfiguredSyncBranch(
  config: MarrovekWorkspaceConfig | null,
  fallback: string | null = MARROVEK_CLOUD_DEFAULT_BRANCH,
  isOnCloud = isMarrovekHostingConfig(config),
): string | null {
  if (isOnCloud) return MARROVEK_CLOUD_DEFAULT_BRANCH;
  return config?.sync.sourceOfTruth.branch ?? config?.backup.branch ?? fallback;
}

/** "origin/feature/x" is the branch "feature/x" of "origin". */
function splitRemoteBranchName(name: string): RemoteBranch | null {
  const [, remote, branch] = /^([^/]+)\/(.+)$/.exec(name) ?? [];
  return remote && branch ? { remote, branch } : null;
}
