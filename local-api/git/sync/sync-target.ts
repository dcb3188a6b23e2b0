import type { MarrovekWorkspaceConfig } from '#shared/git/marrovek-workspace-config.ts';
import type { GitBranch, GitRemote, GitSyncTarget } from '#shared/git/workspace-git-status.ts';
import { askGit, findHeadOrEmptyTree, UNASKED } from '../ask-git.ts';
import { readChangedFiles, summarizeFiles } from '../status/changed-files.ts';
import { execGit, GIT_MUTATION_TIMEOUT_MS } from '../git-command.ts';
import { parseGitAheadBehindCounts } from '../git-texts.ts';
import { buildGitSourceControlResource, NO_FILES } from '../status/source-control-resource.ts';
import { chooseGitSyncTarget } from './sync-target-policy.ts';

interface KnownRepository {
  readonly remotes: readonly GitRemote[];
  readonly branches: readonly GitBranch[];
  readonly branchName: string;
  readonly headCommitId: string;
  readonly config: MarrovekWorkspaceConfig | null;
}

/** Files that are shown of what would come or go. */
const GIT_REMOTE_PREVIEW_LIMIT = 12;

/** How far the project and the branch it is kept in step with are apart, by what git last heard of that branch. */
export async function readGitSyncTarget(
  rootPath: string,
  { remotes, branches, branchName, headCommitId, config }: KnownRepository,
  signal: AbortSignal | undefined,
): Promise<GitSyncTarget> {
  const { remote, branch, pullOnly } = chooseGitSyncTarget(remotes, branches, branchName, config);
  const ref = remote && branch && `${remote}/${branch}`;
  const missing: GitSyncTarget = {
    remote,
    branch,
    ref: ref || null,
    pullOnly,
    exists: false,
    ahead: 0,
    behind: 0,
    incomingFileSummary: NO_FILES,
    incomingPreview: [],
    outgoingPreview: [],
  };
  const theirs = `refs/remotes/${ref}`;
  if (!ref || !(await askGit(rootPath, ['rev-parse', '--verify', '--quiet', theirs], signal))) return missing;

  // Whatever is wrong with that branch, the changes here are shown all the same.
  const { ahead, behind } = headCommitId
    ? await readGitAheadBehindCounts(rootPath, theirs, signal).catch(() => ({ ahead: 0, behind: 0 }))
    : { ahead: 0, behind: Number(await askGit(rootPath, ['rev-list', '--count', theirs], signal)) };
  if (ahead + behind === 0) return { ...missing, exists: true };
  const ranges = await readGitComparison(rootPath, theirs, signal);
  const [incoming, outgoing] = await Promise.all([
    behind > 0 ? readChangedFiles(rootPath, ranges.incoming.join('..'), signal) : [],
    ahead > 0 ? readChangedFiles(rootPath, ranges.outgoing.join('..'), signal, GIT_REMOTE_PREVIEW_LIMIT) : [],
  ]);
  const preview = (list: string, files: typeof incoming) =>
    files
      .slice(0, GIT_REMOTE_PREVIEW_LIMIT)
      .map((file) => buildGitSourceControlResource('workingTree', file, file.status, list));
  return {
    ...missing,
    exists: true,
    ahead,
    behind,
    incomingFileSummary: summarizeFiles(incoming),
    incomingPreview: preview('remote', incoming),
    outgoingPreview: preview('committed', outgoing),
  };
}

type Range = readonly [before: string, after: string];

/** What a pull would bring and a push would send: each side's changes since both had the same. */
export async function readGitComparison(
  rootPath: string,
  theirs: string,
  signal: AbortSignal | undefined,
): Promise<{ readonly incoming: Range; readonly outgoing: Range }> {
  const ask = (...args: string[]) => askGit(rootPath, args, signal);
  const base = await ask('merge-base', 'HEAD', theirs);
  if (base) return { incoming: [base, theirs], outgoing: [base, 'HEAD'] };
  // Histories that began apart are compared as they are, and one that has not begun is empty.
  const ours = await findHeadOrEmptyTree(rootPath, signal);
  return { incoming: [ours, theirs], outgoing: [theirs, ours] };
}

/** How far HEAD and another branch are apart. Fails when git cannot tell, or they would seem to be the same. */
export async function readGitAheadBehindCounts(
  rootPath: string,
  theirs: string,
  signal?: AbortSignal,
): Promise<{ ahead: number; behind: number }> {
  const args = ['rev-list', '--left-right', '--count', `HEAD...${theirs}`];
  const run = { ...UNASKED, signal, timeout: GIT_MUTATION_TIMEOUT_MS };
  return parseGitAheadBehindCounts((await execGit(rootPath, args, run)).stdout);
}
