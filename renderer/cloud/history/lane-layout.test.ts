/*
 * Checks the lane layout with small commit graphs written as strings, and turns each row into a
 * text that is easy to compare. One test spells out the rows of a merge, the other cuts a history
 * in two and expects the same rows as in one go.
 */
import { expect, test } from 'vitest';
import {
  HISTORY_LANE_PALETTE,
  buildHistoryLaneLayout,
  type GraphCommit,
  type RowGraph,
} from './lane-layout.ts';

/** "c3 c2 b1" is a commit with its parents. */
const graph = (...lines: readonly string[]): readonly GraphCommit[] =>
  lines.map((line) => {
    const [id = '', ...parents] = line.split(' ');
    return { commit_id: id, parent_ids: parents };
  });

/** Colours are numbers, in the order in which they are used. */
const describeRow = ({ segments, laneCount }: RowGraph): string =>
  `${laneCount}: ${segments
    .map(
      ({ fromLane, from, toLane, to, color }) =>
        `${fromLane} ${from}-${toLane} ${to} ${HISTORY_LANE_PALETTE.indexOf(color)}`,
    )
    .join(', ')}`;

// The last parent link recolours a lane: b1 finds c1 already awaited in lane 0 and, as c1 is its
// first parent, gives that lane its own colour, so the last row ends in colour 1 and not 0.
test('a merged branch has a lane of its own until it joins the other one', () => {
  const { graphs } = buildHistoryLaneLayout(graph('c3 c2 b1', 'c2 c1', 'b1 c1', 'c1'));
  expect(graphs.map(describeRow)).toEqual([
    '2: 0 middle-0 bottom 0, 0 middle-1 bottom 1',
    '2: 1 top-1 bottom 1, 0 top-0 middle 0, 0 middle-0 bottom 0',
    '2: 0 top-0 bottom 0, 1 top-1 middle 1, 1 middle-0 bottom 1',
    '1: 0 top-0 middle 1',
  ]);
});

test('page by page, the lanes are the same as at once', () => {
  const commits = graph('e d c', 'd b', 'x b', 'c b a', 'b a', 'a');
  const first = buildHistoryLaneLayout(commits.slice(0, 3));
  // After x, lanes still await b and c, so the second page only fits if it starts from first.walk
  // with these lanes and the next colour.
  const second = buildHistoryLaneLayout(commits.slice(3), first.walk);
  expect([...first.graphs, ...second.graphs].map(describeRow)).toEqual(
    buildHistoryLaneLayout(commits).graphs.map(describeRow),
  );
});
