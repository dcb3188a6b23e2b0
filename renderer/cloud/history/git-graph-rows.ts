/*
 * Turns the commits and branches of a repository into rows for the history. Branches are matched
 * to commits first, then the characters that git printed beside each commit become line segments
 * between numbered lanes, and both are joined into one row for each commit. Branches whose commit
 * is not in the list come back as separate heads. The shape tells whether git's drawing has lanes
 * and, if not, whether the parents call for them.
 */
import type { GitBranchGraph, GitHistoryCommit } from '#shared/git/workspace-git-history.ts';
import type { GitBranch } from '#shared/git/workspace-git-status.ts';
import {
  buildRefOnlyHistoryRows,
  HEAD,
  sortLabels,
  type HistoryLaneRow,
  type HistoryRefLabel,
  type RefEntry,
} from './history-row.ts';
import { HISTORY_LANE_PALETTE, type HistoryLaneSegment, type RowGraph } from './lane-layout.ts';

export interface GitTopology {
  readonly rows: readonly HistoryLaneRow[];
  /** The branches whose commits are older than those. */
  readonly heads: readonly HistoryLaneRow[];
  /** "missing": the commits don't follow one another, but git has drawn nothing of that. */
  readonly shape: 'drawn' | 'missing' | 'linear';
}

/** The commits of a repository as git draws them. */
export function buildGitTopologyRows(graph: GitBranchGraph): GitTopology {
  // The shorter way out is taken only if allCommits is empty.
  const commits = graph.allCommits.length > 0 ? graph.allCommits : graph.commits;
  const { labels, outside } = labelCommits(graph, commits);
  // Has one entry for each commit in the same order, which the lookup by index below relies on.
  const graphs = buildGitGraphRows(commits);
  const rows = commits.map((commit, index): HistoryLaneRow => {
    const { commit_id: id, message, author_name: author, created_at: createdAt, changes } = commit;
    const count = (wanted: string): number => changes.filter(({ status }) => status === wanted).length;
    // Changes without a line count add 0.
    const sum = (side: 'additions' | 'deletions'): number =>
      changes.reduce((lines, change) => lines + (change[side] ?? 0), 0);
    return {
      id,
      kind: 'commit',
      commitId: id,
      message,
      author,
      createdAt,
      stats: {
        files: changes.length,
        addedFiles: count('added'),
        deletedFiles: count('deleted'),
        additions: sum('additions'),
        deletions: sum('deletions'),
      },
      labels: sortLabels(labels.get(id) ?? []),
      graph: graphs[index]!,
    };
  });
  // An undrawn commit has an empty prefix or a lone "*", so anything longer is taken as lanes.
  const isDrawn = commits.some(({ graph_prefix: prefix }) => prefix.length > 1);
  // Finds a merge, or a parent other than the commit listed next. The last commit has no next one,
  // so a single parent beyond the end of the list doesn't count.
  const isBranched = commits.some(({ parent_ids: parents }, index) => {
    const next = commits[index + 1]?.commit_id;
    return parents.length > 1 || (next !== undefined && parents.some((parent) => parent !== next));
  });
  return {
    rows,
    heads: buildRefOnlyHistoryRows(outside),
    shape: isDrawn ? 'drawn' : isBranched ? 'missing' : 'linear',
  };
}

function labelCommits(
  { headCommitId: head, branches }: GitBranchGraph,
  commits: readonly GitHistoryCommit[],
) {
  const labels = new Map<string, HistoryRefLabel[]>();
  // Keyed by commit id, so that branches at the same unlisted commit share one entry. A branch
  // without an id gets a key from its kind and name.
  const outside = new Map<string, RefEntry & { readonly labels: HistoryRefLabel[] }>();
  // Ids may be shortened, so the first commit that begins with the given one is taken. An empty id
  // is turned away first, because every id would begin with it.
  const findCommit = (shortId: string | null): string | undefined =>
    shortId ? commits.find(({ commit_id: id }) => id.startsWith(shortId))?.commit_id : undefined;
  const addTo = (commitId: string, label: HistoryRefLabel): void => {
    labels.set(commitId, [...(labels.get(commitId) ?? []), label]);
  };
  for (const branch of branches) {
    const label = describeBranch(branch);
    // Only the current branch may borrow the head; others without an id go outside.
    const commitId = findCommit(branch.lastCommitId ?? (branch.current ? head : null));
    const key = branch.lastCommitId ?? `${label.kind}:${branch.name}`;
    const entry = outside.get(key);
    if (commitId !== undefined) addTo(commitId, label);
    else if (entry) entry.labels.push(label);
    else {
      // Message and date come from the first branch met, and later ones at that commit add just
      // their label.
      outside.set(key, {
        commitId: branch.lastCommitId,
        message: branch.lastCommitMessage ?? '',
        createdAt: branch.lastCommitDate,
        labels: [label],
      });
    }
  }
  const headCommit = findCommit(head);
  // When no current branch stands at the head commit, as with a detached head, this label marks
  // it. Otherwise the branch's own label does.
  if (headCommit !== undefined && !labels.get(headCommit)?.some((label) => label.current)) {
    addTo(headCommit, { name: HEAD, kind: 'local', current: true });
  }
  return { labels, outside: [...outside.values()] };
}

function describeBranch({ name, remote, current }: GitBranch): HistoryRefLabel {
  return { name, kind: remote ? 'remote' : 'local', current };
}

/** Each lane has one colour all the way down. */
function buildGitGraphRows(commits: readonly GitHistoryCommit[]): readonly RowGraph[] {
  /** Git draws the first commit of a history right below the last one of another. */
  const expected = new Set<string>();
  // Has to go from top to bottom: the set holds the parents of the commits above, so it tells
  // whether a line may come in from there. A commit that nobody above names gets no upper half,
  // even if another stands right over it.
  return commits.map(({ commit_id: id, parent_ids: parents, graph_prefix, graph_continuation_prefixes }) => {
    const prefix = graph_prefix || '*';
    // Lanes lie in the even columns: in "| | *" the star is in column 4, so the node is in lane 2.
    const nodeLane = Math.floor(prefix.indexOf('*') / 2);
    const ends = { hasChild: expected.has(id), hasParent: parents.length > 0 };
    for (const parent of parents) expected.add(parent);
    const segments = parseHistoryGraphPrefix(prefix, ends);
    const below = graph_continuation_prefixes.map((line) => parseHistoryGraphPrefix(line));
    // Lines below count too, as a lane may open only there: "*" followed by "|\" reaches lane 1,
    // which makes two lanes.
    const lanes = [...segments, ...below.flat()].flatMap(({ fromLane, toLane }) => [fromLane, toLane]);
    return {
      nodeLane,
      nodeColor: colorOf(nodeLane),
      laneCount: Math.max(nodeLane, ...lanes) + 1,
      segments,
      below,
    };
  });
}

/**
 * The lines of "| |\", in which each second column is a lane, and those between lead from one to the other.
 */
function parseHistoryGraphPrefix(
  prefix: string,
  { hasChild = false, hasParent = false } = {},
): readonly HistoryLaneSegment[] {
  return prefix.split('').flatMap((character, column): readonly HistoryLaneSegment[] => {
    // Both are equal in an even column. In "| |\" the backslash is in column 3, so it leads from
    // lane 1 to lane 2.
    const [left, right] = [Math.floor(column / 2), Math.ceil(column / 2)];
    const down = { fromLane: left, toLane: left, color: colorOf(left) };
    switch (character) {
      case '|':
        return [{ ...down, from: 'top', to: 'bottom' }];
      case '*':
        // Each half needs its neighbour, so a tip has no line above it and a root none below.
        return [
          ...(hasChild ? [{ ...down, from: 'top', to: 'middle' } as const] : []),
          ...(hasParent ? [{ ...down, from: 'middle', to: 'bottom' } as const] : []),
        ];
      case '/':
        return [{ fromLane: right, toLane: left, color: colorOf(right), from: 'top', to: 'bottom' }];
      case '\\':
        return [{ fromLane: left, toLane: right, color: colorOf(left), from: 'top', to: 'bottom' }];
      case '_':
        return [{ ...down, toLane: right, from: 'bottom', to: 'bottom' }];
      case '-':
      case '.': // "*-." is a merge of three branches
        // In "*-." the dash in column 1 runs sideways from lane 0 to lane 1, and the dot in column
        // 2 goes down from there.
        return left === right
          ? [{ ...down, from: 'middle', to: 'bottom' }]
          : [{ ...down, toLane: right, from: 'middle', to: 'middle' }];
      default:
        return [];
    }
  });
}

function colorOf(lane: number): string {
  // Lanes beyond the palette start again with its first colour.
  return HISTORY_LANE_PALETTE[lane % HISTORY_LANE_PALETTE.length]!;
}
