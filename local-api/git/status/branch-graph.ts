import type { GitBranchGraph, GitCommitChange, GitHistoryCommit } from '#shared/git/workspace-git-history.ts';
import { resolveWorkspacePath } from '../../files/path-policy.ts';
import { askGit, findHead, UNASKED } from '../ask-git.ts';
import { parseNameStatus, withRenames } from './changed-files.ts';
import { DETACHED, normalizeGitBranches, readCurrentBranch, readGitBranches } from './git-branches.ts';
import { execGitStreaming, GIT_MUTATION_TIMEOUT_MS, type GitOptions } from '../git-command.ts';
import { parseNumstatCount, shortenText } from '../git-texts.ts';

interface HistoryRange {
  readonly limit: number;
  readonly allBranches?: boolean;
}

const GIT_HISTORY_LIMIT = 100;
const GIT_ALL_BRANCH_HISTORY_LIMIT = 320;

/** No settings of the repository start a program: not for signatures, nor for what files look like. */
const LOG = ['log', '--topo-order', '--no-show-signature', '--no-color', '--encoding=UTF-8'];
const CHANGES = ['-z', '--relative', '--no-ext-diff', '--no-textconv'];
/** Git sorts all commits first, however few are wanted. */
const PATIENT = { timeout: GIT_MUTATION_TIMEOUT_MS };
/**
 * What was put aside or discarded is kept in commits too, several for each time, which nobody has made. A power cut can
 * leave a branch without its commit, and git would show none at all.
 */
const ALL_BRANCHES = ['--ignore-missing', '--exclude=refs/stash', '--exclude=refs/worktree/*', '--all'];
const COMMIT = '\u001E';
const FIELD = '\u001F';
const HEADER = `--format=format:%x1e${['%H', '%P', '%an', '%ae', '%aI', '%s'].join('%x1f')}`;

/**
 * The branches and the latest commits of the repository that holds the folder. What git cannot tell is empty.
 */
export async function getWorkspaceGitBranchGraph(rootPath: string): Promise<GitBranchGraph> {
  const root = resolveWorkspacePath(rootPath);
  if ((await askGit(root, ['rev-parse', '--is-inside-work-tree'])) !== 'true') {
    return { isRepo: false, branch: null, headCommitId: null, branches: [], commits: [], allCommits: [] };
  }
  const [branchName, headCommitId, branches, commits, allCommits] = await Promise.all([
    readCurrentBranch(root),
    findHead(root),
    readGitBranches(root, undefined),
    readGitHistory(root, { limit: GIT_HISTORY_LIMIT }),
    readGitHistory(root, { limit: GIT_ALL_BRANCH_HISTORY_LIMIT, allBranches: true }),
  ]);
  const branch = branchName || DETACHED;
  return {
    isRepo: true,
    branch,
    headCommitId: headCommitId || null,
    branches: normalizeGitBranches(branches, branch, headCommitId),
    commits,
    allCommits,
  };
}

/** Three questions, since counting lines may take too long in a large project, and the rest is wanted all the same. */
async function readGitHistory(rootPath: string, range: HistoryRange): Promise<readonly GitHistoryCommit[]> {
  const read = (args: readonly string[], options?: GitOptions) => readLog(rootPath, range, args, options);
  const count = ['--numstat', '--ignore-cr-at-eol', '--find-renames', ...CHANGES];
  const nothing = () => '';
  const [commits, counts, graph] = await Promise.all([
    withRenames((renames) => read([HEADER, '--name-status', renames, ...CHANGES], PATIENT)).catch(nothing),
    read(['--format=format:%x1e%H', ...count]).catch(nothing),
    read(['--format=format:%x1e%H', '--graph'], PATIENT).catch(nothing),
  ]);
  const countsByCommit = new Map(splitCommits(counts).map(([id, lines]) => [id, parseNumstat(lines)]));
  const graphByCommit = parseGitGraphLayout(graph);
  return splitCommits(commits).map(([header, files]) => {
    const [id = '', parents = '', name, email = '', date, ...subject] = header.split(FIELD);
    const { prefix = '', continuations = [] } = graphByCommit.get(id) ?? {};
    return {
      commit_id: id,
      parent_ids: parents.split(' ').filter(Boolean),
      author_name: shortenText(name || 'Unknown'),
      author_email: email,
      created_at: date || null,
      message: shortenText(subject.join(FIELD)) || '(no message)',
      changes: parseNameStatus(files).map((file) => ({
        ...file,
        ...(countsByCommit.get(id)?.get(file.path) ?? { additions: null, deletions: null }),
      })),
      graph_prefix: prefix,
      graph_continuation_prefixes: continuations,
    };
  });
}

async function readLog(
  rootPath: string,
  { limit, allBranches = false }: HistoryRange,
  args: readonly string[],
  options?: GitOptions,
): Promise<string> {
  const range = [...(allBranches ? ALL_BRANCHES : []), '-n', String(limit)];
  const run = { ...UNASKED, ...options };
  return (await execGitStreaming(rootPath, [...LOG, ...range, ...args], run)).stdout;
}

/** The first line of each commit, and what follows it. */
function splitCommits(output: string): readonly (readonly [header: string, files: string])[] {
  return `\0${output}`
    .split(`\0${COMMIT}`)
    .slice(1)
    .map((commit) => {
      const end = commit.indexOf('\n');
      return end < 0 ? [commit, ''] : [commit.slice(0, end), commit.slice(end + 1)];
    });
}

type LineCounts = Pick<GitCommitChange, 'additions' | 'deletions'>;

/** "3", "1", "notes.md" with tabs between; the path of a renamed file is empty, and followed by both names. */
function parseNumstat(output: string): ReadonlyMap<string, LineCounts> {
  const counts = new Map<string, LineCounts>();
  const records = output.split('\0').values();
  for (const record of records) {
    const [added = '', deleted = '', ...path] = record.split('\t');
    const name = path.join('\t') || (records.next().value && records.next().value);
    if (name)
      counts.set(name, { additions: parseNumstatCount(added), deletions: parseNumstatCount(deleted) });
  }
  return counts;
}

interface GraphLines {
  readonly prefix: string;
  readonly continuations: string[];
}

/** "| * " and the id; the lines that follow without one belong to the same commit. */
function parseGitGraphLayout(output: string): ReadonlyMap<string, GraphLines> {
  const byCommit = new Map<string, GraphLines>();
  let current: GraphLines | undefined;
  for (const line of output.split('\n')) {
    const [drawing = '', id] = line.split(COMMIT);
    const prefix = drawing.trimEnd();
    if (id) {
      current = { prefix, continuations: [] };
      byCommit.set(id, current);
    } else if (prefix) {
      current?.continuations.push(prefix);
    }
  }
  return byCommit;
}
