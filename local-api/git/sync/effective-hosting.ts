/*
 * Decides which hosting service a repository is shown under, and why. The candidates are tried
 * from the most explicit to the least: the configured service, then the configured, followed and
 * upstream remotes, then whichever remote has a known address. The first hit is turned into the
 * result together with its reason, so the order of the steps is the rule itself.
 */
import type { MarrovekWorkspaceConfig } from '#shared/git/marrovek-workspace-config.ts';
import type {
  GitBranch,
  GitEffectiveHosting,
  GitRemote,
  GitSyncTarget,
} from '#shared/git/workspace-git-status.ts';
import { DETACHED } from '../status/git-branches.ts';
import {
  buildGithubHostingIdentity,
  buildMarrovekHostingIdentity,
  isGithubRemote,
  isMarrovekRemote,
} from './hosting-identity.ts';
import {
  chooseMarrovekRemoteName,
  findUpstream,
  isMarrovekHostingConfig,
  MARROVEK_CLOUD_DEFAULT_BRANCH,
} from './sync-target-policy.ts';

interface HostedRepository {
  readonly remotes: readonly GitRemote[];
  readonly branches: readonly GitBranch[];
  readonly branchName: string;
  readonly syncTarget: GitSyncTarget;
  readonly config: MarrovekWorkspaceConfig | null;
}

/**
 * Also the base of the "local-only" answer below, which overrides the branch, ready and reason.
 */
export const NO_REPOSITORY_HOSTING: GitEffectiveHosting = {
  kind: 'local-only',
  remoteName: null,
  branchName: null,
  ref: null,
  ready: false,
  reason: 'no-repository',
  identity: null,
};

/** The service that counts as the project's home: the configured one, else that of the remote it follows. */
export function resolveGitEffectiveHosting(repository: HostedRepository): GitEffectiveHosting {
  const { remotes, branches, syncTarget, config } = repository;
  const currentBranch = repository.branchName === DETACHED ? null : repository.branchName;
  const branchName = syncTarget.branch ?? currentBranch;
  const find = (wanted: string | null | undefined) => remotes.find(({ name }) => name === wanted);
  const { service, remote: configuredName } = config?.sync.sourceOfTruth ?? {};
  // Tells whether the configuration names a remote at all, even one that does not exist here.
  const whyThis = configuredName ? 'configured' : 'remote-detected';

  // Configured for the cloud but without a fitting remote, the search goes on below.
  const cloud = isMarrovekHostingConfig(config) && find(chooseMarrovekRemoteName(remotes, config));
  if (cloud) return buildRemoteHosting('marrovek-cloud', cloud, branchName, 'configured');

  const configured = find(configuredName);
  // The configured remote goes first: with "origin" and "fork" both on GitHub and "fork"
  // configured, "fork" wins. Its second appearance in the list does no harm, as only the first
  // match is taken.
  const [github] = [configured, ...remotes].filter((remote) => remote && isGithubRemote(remote));
  if (service === 'github' && github) return buildRemoteHosting('github', github, branchName, whyThis);

  const followed = find(syncTarget.remote);
  const upstream = find(
    findUpstream(
      branches,
      remotes.map(({ name }) => name),
    )?.remote,
  );
  // All three come from the same array, so comparing them by identity works. A remote that is both
  // configured and upstream is reported as "upstream-detected".
  for (const remote of [configured, followed, upstream]) {
    const kind = remote && recognizeService(remote);
    if (kind) {
      return buildRemoteHosting(
        kind,
        remote,
        branchName,
        remote === upstream ? 'upstream-detected' : whyThis,
      );
    }
  }
  if (github) return buildRemoteHosting('github', github, branchName, 'remote-detected');
  const onCloud = remotes.find(isMarrovekRemote);
  if (onCloud) return buildRemoteHosting('marrovek-cloud', onCloud, branchName, 'remote-detected');
  // No remote has a known service by now, so the followed one counts as plain git.
  if (followed) {
    return buildRemoteHosting(
      'generic-git',
      followed,
      branchName,
      configuredName ? 'configured' : 'upstream-detected',
    );
  }
  return { ...NO_REPOSITORY_HOSTING, branchName: currentBranch, ready: true, reason: 'local-only' };
}

function recognizeService(remote: GitRemote): 'github' | 'marrovek-cloud' | null {
  if (isGithubRemote(remote)) return 'github';
  return isMarrovekRemote(remote) ? 'marrovek-cloud' : null;
}

/**
 * Plain git has no service to describe, hence no identity.
 */
const IDENTITIES = {
  github: buildGithubHostingIdentity,
  'marrovek-cloud': buildMarrovekHostingIdentity,
  'generic-git': () => null,
};

function buildRemoteHosting(
  kind: keyof typeof IDENTITIES,
  remote: GitRemote,
  knownBranch: string | null,
  reason: GitEffectiveHosting['reason'],
): GitEffectiveHosting {
  // Without a known branch the cloud falls back to its single one, while the others keep null, and
  // the ref is then null too. "origin" with "main" gives "origin/main".
  const branchName = knownBranch ?? (kind === 'marrovek-cloud' ? MARROVEK_CLOUD_DEFAULT_BRANCH : null);
  return {
    kind,
    remoteName: remote.name,
    branchName,
    ref: branchName && `${remote.name}/${branchName}`,
    ready: true,
    reason,
    identity: IDENTITIES[kind](remote),
  };
}
