/*
 * Checks how buildGitTopologyRows turns git's own drawing into rows. A drawing with two-digit
 * commit ids is read into commits with their prefixes, and the first test follows the resulting
 * segments from place to place, to see that each commit is joined to its parents and the two
 * histories stay apart. The other tests cover where branch labels land, which branches become
 * separate heads, and how the shape is told.
 */
import { expect, test } from 'vitest';
import type { GitBranchGraph, GitHistoryCommit } from '#shared/git/workspace-git-history.ts';
import type { GitBranch } from '#shared/git/workspace-git-status.ts';
import { buildGitTopologyRows } from './git-graph-rows.ts';

/** As git draws it, with each commit and its parents. The last two share nothing with the others. */
const DRAWN = String.raw`
*   13 11 10
|\
| *   10 09 08
| |\
| * | 09 03
* | | 11 08
| |/
|/|
| |
|  \
*-. \   08 07 06 05
|\ \ \
| * | | 06 04
| * | | 04 03
| | |/
| |/|
* / | 07 03
|/ /
| | * 12 05
| |/
| * 05 03
|/
* 03
* 02 01
* 01`;

/**
 * A line with ids begins a commit, its own id first and its parents after it. A line without ids
 * is added to the commit above, so a drawing has to begin with a commit.
 */
function readCommits(drawn: string): readonly GitHistoryCommit[] {
  const commits: (GitHistoryCommit & { readonly graph_continuation_prefixes: string[] })[] = [];
  for (const line of drawn.split('\n').slice(1)) {
    // The lazy first group leaves the blanks before the ids to the middle part: "| *   10 09 08"
    // gives the prefix "| *" and the ids "10 09 08".
    const [, prefix = '', ids] = /^(\D*?)\s*((?:\d\d ?)*)$/.exec(line)!;
    const [id, ...parents] = ids!.split(' ');
    if (!id) {
      commits.at(-1)!.graph_continuation_prefixes.push(prefix);
      continue;
    }
    commits.push({
      commit_id: id,
      parent_ids: parents,
      author_name: 'Ada',
      author_email: '',
      created_at: null,
      message: id,
      changes: [],
      graph_prefix: prefix,
      graph_continuation_prefixes: [],
    });
  }
  return commits;
}

const branch = (name: string, lastCommitId: string | null, more: Partial<GitBranch> = {}): GitBranch => ({
  name,
  current: false,
  remote: false,
  upstream: null,
  ahead: 0,
  behind: 0,
  lastCommitId,
  lastCommitMessage: null,
  lastCommitDate: null,
  lastCommitAuthorName: null,
  ...more,
});

const graphOf = (more: Partial<GitBranchGraph>): GitBranchGraph => ({
  isRepo: true,
  branch: 'main',
  headCommitId: null,
  branches: [],
  commits: [],
  allCommits: readCommits(DRAWN),
  ...more,
});

test('each commit hangs together with its ancestors, and with nobody else', () => {
  const commits = readCommits(DRAWN);
  const { rows } = buildGitTopologyRows(graphOf({}));
  /** Where lines lead down to, by "line lane height". */
  const ways = new Map<string, string[]>();
  const nodes = new Map<string, string>();
  // Counts drawn lines, not commits, since each line below a commit takes one as well.
  let line = 0;
  for (const { id, graph } of rows) {
    nodes.set(`${line} ${graph.nodeLane} middle`, id);
    for (const segments of [graph.segments, ...(graph.below ?? [])]) {
      const place = (lane: number, height: string) =>
        height === 'middle' ? `${line} ${lane} middle` : `${line + (height === 'top' ? 0 : 1)} ${lane}`;
      for (const { fromLane, toLane, from, to } of segments) {
        const [start, end] = [place(fromLane, from), place(toLane, to)];
        ways.set(start, [...(ways.get(start) ?? []), end]);
        if (from === 'bottom') ways.set(end, [...(ways.get(end) ?? []), start]); // git goes to the left there
      }
      line += 1;
    }
  }
  // The recursion shares one set of seen places, without which the two-way steps would never end.
  function findBelow(place: string, seen = new Set<string>()): ReadonlySet<string> {
    for (const next of ways.get(place) ?? []) {
      if (seen.has(next)) continue;
      seen.add(next);
      findBelow(next, seen);
    }
    return seen;
  }
  for (const [place, id] of nodes) {
    const reached = [...findBelow(place)].flatMap((found) => nodes.get(found) ?? []);
    for (const parent of commits.find((commit) => commit.commit_id === id)!.parent_ids) {
      expect(reached, `${id} → ${parent}`).toContain(parent);
    }
    // Only 02 may reach 01 or 02, by way of its parent. 03 is drawn right above 02 in the same
    // lane and must not lead into it.
    expect(reached.some((found) => Number(found) < 3)).toBe(id === '02');
  }
});

test('branches stand at their commits, or below all that is shown', () => {
  // The drawing has no abc1234. The current branch has no commit id of its own, so the head places
  // it.
  const branches = [
    branch('old', 'abc1234', { lastCommitMessage: 'Long ago' }),
    branch('origin/old', 'abc1234', { remote: true }),
    branch('main', null, { current: true }),
    branch('empty', null),
    branch('side', '12'),
  ];
  const { rows, heads } = buildGitTopologyRows(graphOf({ headCommitId: '13', branches }));
  const labelled = rows.filter(({ labels }) => labels.length > 0);
  expect(labelled.map(({ id, labels }) => `${id} ${labels.map(({ name }) => name).join()}`)).toEqual([
    '13 main',
    '12 side',
  ]);
  // Neither has a date, so the names decide the order.
  expect(heads.map(({ id, message }) => [id, message])).toEqual([
    ['ref:local:empty', ''],
    ['ref:abc1234:old|origin/old', 'Long ago'],
  ]);
});

test.each([
  ['drawn', DRAWN],
  ['missing', '\n* 03 02 01\n* 02\n* 01'], // git could not draw it in time
  ['missing', '\n* 03 01\n* 02 01\n* 01'],
  ['linear', '\n* 02 01\n* 01'],
])('the shape of a graph is known: %s', (shape, drawn) => {
  // In the last three cases each prefix is a bare "*", so the parents decide: a merge, a parent
  // that is not the next commit, and a straight line.
  const branches = [branch('main', '02', { current: true }), branch('marrovek/main', '01', { remote: true })];
  expect(buildGitTopologyRows(graphOf({ branches, allCommits: readCommits(drawn) })).shape).toBe(shape);
});
