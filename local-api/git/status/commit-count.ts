import { askGit } from '../ask-git.ts';
import { parseGitAheadBehindCounts } from '../git-texts.ts';

interface Count {
  readonly headCommitId: string;
  readonly totalCommits: number;
}

/** By root path. Counting takes longer the older the project is, and every save asks for it. */
const totalCommitsByHead = new Map<string, Count>();

/** The commits that HEAD can reach; 0 without a repository, without a commit and when git cannot tell. */
export async function getWorkspaceCommitCount(rootPath: string, signal?: AbortSignal): Promise<number> {
  if ((await askGit(rootPath, ['rev-parse', '--is-inside-work-tree'], signal)) !== 'true') return 0;
  return countCommits(rootPath, 'HEAD', signal);
}

/**
 * The same for a HEAD that is known. When it has moved, git counts only what is new or gone. A shallow clone has few
 * commits, and may get the older ones at any time.
 */
export async function readCachedTotalCommits(
  rootPath: string,
  headCommitId: string,
  isShallow: boolean,
  signal: AbortSignal | undefined,
): Promise<number> {
  if (!headCommitId || isShallow) {
    totalCommitsByHead.delete(rootPath);
    return headCommitId ? countCommits(rootPath, headCommitId, signal) : 0;
  }
  const known = totalCommitsByHead.get(rootPath);
  if (known?.headCommitId === headCommitId) return known.totalCommits;
  const totalCommits =
    (known && (await countFrom(known, rootPath, headCommitId, signal))) ||
    (await countCommits(rootPath, headCommitId, signal));
  if (totalCommits > 0) totalCommitsByHead.set(rootPath, { headCommitId, totalCommits });
  return totalCommits;
}

async function countCommits(rootPath: string, commit: string, signal?: AbortSignal): Promise<number> {
  return Number(await askGit(rootPath, ['rev-list', '--count', commit], signal));
}

/** Null when git no longer has the commit that was counted last. */
async function countFrom(
  { headCommitId, totalCommits }: Count,
  rootPath: string,
  commit: string,
  signal: AbortSignal | undefined,
): Promise<number | null> {
  const args = ['rev-list', '--count', '--left-right', `${headCommitId}...${commit}`];
  const answer = await askGit(rootPath, args, signal);
  const { ahead: gone, behind: added } = parseGitAheadBehindCounts(answer);
  return answer === '' ? null : totalCommits - gone + added;
}
