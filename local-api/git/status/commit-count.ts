import { askGit } from '../ask-git.ts';

/** By root path. Counting takes longer the older the project is, and every save asks for it. */
const totalCommitsByHead = new Map<
  string,
  { readonly headCommitId: string; readonly totalCommits: number }
>();

/** The commits that HEAD can reach; 0 without a repository, without a commit and when git cannot tell. */
export async function getWorkspaceCommitCount(rootPath: string, signal?: AbortSignal): Promise<number> {
  if ((await askGit(rootPath, ['rev-parse', '--is-inside-work-tree'], signal)) !== 'true') return 0;
  return countCommits(rootPath, 'HEAD', signal);
}

/** The same for a HEAD that is known; git counts only when it has moved. */
export async function readCachedTotalCommits(
  rootPath: string,
  headCommitId: string,
  signal: AbortSignal | undefined,
): Promise<number> {
  if (!headCommitId) {
    totalCommitsByHead.delete(rootPath);
    return 0;
  }
  const known = totalCommitsByHead.get(rootPath);
  if (known?.headCommitId === headCommitId) return known.totalCommits;
  const totalCommits = await countCommits(rootPath, headCommitId, signal);
  totalCommitsByHead.set(rootPath, { headCommitId, totalCommits });
  return totalCommits;
}

async function countCommits(rootPath: string, commit: string, signal?: AbortSignal): Promise<number> {
  return Number(await askGit(rootPath, ['rev-list', '--count', commit], signal));
}
