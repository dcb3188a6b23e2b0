import type { GitBranch } from '#shared/git/workspace-git-status.ts';
import { askGit } from '../ask-git.ts';
import { shortenText } from '../git-texts.ts';

/** How a status names a HEAD that is on no branch. */
export const DETACHED = 'detached';

const FIELDS = [
  'refname',
  'refname:lstrip=2', // the short name has "heads/" in front where a tag is called like the branch
  'HEAD',
  'upstream:lstrip=2',
  'upstream:track,nobracket',
  'objectname:short',
  'contents:subject',
  'committerdate:iso-strict',
  'authorname',
];
const FORMAT = FIELDS.map((field) => `%(${field})`).join('%00');

/** Empty when none is checked out. */
export async function readCurrentBranch(rootPath: string): Promise<string> {
  return (await askGit(rootPath, ['symbolic-ref', '--quiet', 'HEAD'])).replace(/^refs\/heads\//, '');
}

/** The project's own branches, then those of its remotes; none when git cannot tell. */
export async function readGitBranches(
  rootPath: string,
  signal: AbortSignal | undefined,
): Promise<readonly GitBranch[]> {
  const lines = await askGit(
    rootPath,
    ['for-each-ref', 'refs/heads', 'refs/remotes', `--format=${FORMAT}`],
    signal,
  );
  return lines.split('\n').flatMap((line) => parseGitBranchLine(line) ?? []);
}

function parseGitBranchLine(line: string): GitBranch | null {
  const [ref = '', name = '', head, upstream, track = '', id, subject, date, author] = line.split('\0');
  const remote = ref.startsWith('refs/remotes/');
  // A remote's HEAD only repeats one of its branches.
  if (!name || (remote && ref.endsWith('/HEAD'))) return null;
  return {
    name,
    current: head === '*',
    remote,
    upstream: upstream || null,
    ahead: Number(/ahead (\d+)/.exec(track)?.[1] ?? 0),
    behind: Number(/behind (\d+)/.exec(track)?.[1] ?? 0),
    lastCommitId: id || null,
    lastCommitMessage: subject ? shortenText(subject) : null,
    lastCommitDate: date || null,
    lastCommitAuthorName: author ? shortenText(author) : null,
  };
}

/** Marks the current branch, which git does not list before its first commit. */
export function normalizeGitBranches(
  branches: readonly GitBranch[],
  currentName: string,
  headCommitId: string,
): readonly GitBranch[] {
  if (currentName === DETACHED) return branches;
  const isCurrent = (branch: GitBranch) => !branch.remote && branch.name === currentName;
  if (branches.some(isCurrent)) {
    return branches.map((branch) => (isCurrent(branch) ? { ...branch, current: true } : branch));
  }
  const unborn: GitBranch = {
    name: currentName,
    current: true,
    remote: false,
    upstream: null,
    ahead: 0,
    behind: 0,
    lastCommitId: headCommitId || null,
    lastCommitMessage: null,
    lastCommitDate: null,
    lastCommitAuthorName: null,
  };
  return [unborn, ...branches];
}
