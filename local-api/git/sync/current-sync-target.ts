/*
 * Works out which remote branch the checked-out branch is kept in step with, and how that choice
 * relates to git's own upstream. Branch, remotes and configuration are read together, then handed
 * to the shared policy that makes the choice.
 */
import {
  DETACHED,
  normalizeGitBranches,
  readCurrentBranch,
  readGitBranches,
} from '../status/git-branches.ts';
import { readGitRemotes } from './git-remotes.ts';
import { chooseGitSyncTarget, findUpstream, isMarrovekHostingConfig } from './sync-target-policy.ts';
import { readMarrovekWorkspaceConfig } from './workspace-config.ts';

interface CurrentSyncTarget {
  /** Null when no branch is checked out. */
  readonly currentBranch: string | null;
  readonly remote: string;
  readonly branch: string;
  readonly pullOnly: boolean;
  readonly remoteNames: readonly string[];
  /**
   * Follows the configured service, not the address of the chosen remote.
   */
  readonly isOnCloud: boolean;
  readonly hasUpstream: boolean;
  /** Git itself would take the same one. */
  readonly isUpstream: boolean;
}

/** Where the current branch comes from and goes to; null without a remote. */
export async function readCurrentSyncTarget(rootPath: string): Promise<CurrentSyncTarget | null> {
  const [currentBranch, known, remotes, config] = await Promise.all([
    readCurrentBranch(rootPath),
    readGitBranches(rootPath, undefined),
    readGitRemotes(rootPath),
    readMarrovekWorkspaceConfig(rootPath).catch(() => null),
  ]);
  // An empty branch name means that none is checked out; the policy knows that state as DETACHED.
  const branches = normalizeGitBranches(known, currentBranch || DETACHED, '');
  const target = chooseGitSyncTarget(remotes, branches, currentBranch || DETACHED, config);
  const { remote, branch, pullOnly } = target;
  if (remote === null || branch === null) return null;
  const remoteNames = remotes.map(({ name }) => name);
  // The two flags can differ: with the upstream "origin/feature" and the target "main" of
  // "origin", hasUpstream is true and isUpstream false.
  const upstream = findUpstream(branches, remoteNames);
  return {
    currentBranch: currentBranch || null,
    remote,
    branch,
    pullOnly,
    remoteNames,
    isOnCloud: isMarrovekHostingConfig(config),
    hasUpstream: upstream !== null,
    isUpstream: upstream?.remote === remote && upstream.branch === branch,
  };
}
