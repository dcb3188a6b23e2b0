/** The lanes of a commit graph, row by row. A walk can go on where it stopped, so that a new page costs only itself. */

export interface GraphCommit {
  readonly commit_id: string;
  /** The branch that was merged into comes first. */
  readonly parent_ids: readonly string[];
}

/** In a row. */
type Height = 'top' | 'middle' | 'bottom';

export interface HistoryLaneSegment {
  readonly fromLane: number;
  readonly toLane: number;
  readonly color: string;
  readonly from: Height;
  readonly to: Height;
}

/** The part of the graph beside one commit. */
export interface RowGraph {
  readonly nodeLane: number;
  readonly nodeColor: string;
  readonly laneCount: number;
  /** Made when it is first read: a long history has far more lines than anybody looks at. */
  readonly segments: readonly HistoryLaneSegment[];
  /** Of the lines between this commit and the next one, which git needs to draw a merge. */
  readonly below?: readonly (readonly HistoryLaneSegment[])[];
}

interface Lane {
  readonly awaits: string;
  readonly color: string;
}

/** What a walk needs to know of the rows before. */
export interface LaneWalk {
  readonly lanes: readonly Lane[];
  readonly nextColor: number;
}

export const HISTORY_LANE_PALETTE = ['blue', 'magenta', 'cyan', 'yellow', 'green'].map(
  (name) => `var(--mv-terminal-${name})`,
);

export const START: LaneWalk = { lanes: [], nextColor: 0 };

export function buildHistoryLaneLayout(
  commits: readonly GraphCommit[],
  start: LaneWalk = START,
): { readonly graphs: readonly RowGraph[]; readonly walk: LaneWalk } {
  let { lanes, nextColor } = start;
  const takeColor = (): string => HISTORY_LANE_PALETTE[nextColor++ % HISTORY_LANE_PALETTE.length]!;
  const graphs = commits.map((commit) => {
    const incoming = lanes.findIndex(({ awaits }) => awaits === commit.commit_id);
    const before = incoming < 0 ? [...lanes, { awaits: commit.commit_id, color: takeColor() }] : lanes;
    const nodeLane = incoming < 0 ? lanes.length : incoming;
    const nodeColor = before[nodeLane]!.color;
    const after = before.filter((_, lane) => lane !== nodeLane);
    for (const [index, parent] of commit.parent_ids.entries()) {
      const known = after.findIndex(({ awaits }) => awaits === parent);
      if (known < 0) {
        const color = index === 0 ? nodeColor : takeColor();
        after.splice(Math.min(nodeLane + index, after.length), 0, { awaits: parent, color });
      } else if (index === 0) {
        after[known] = { awaits: parent, color: nodeColor };
      }
    }
    lanes = after;
    return createRowGraph({ commit, before, after, nodeLane, nodeColor, isTip: incoming < 0 });
  });
  return { graphs, walk: { lanes, nextColor } };
}

interface RowParts {
  readonly commit: GraphCommit;
  readonly before: readonly Lane[];
  readonly after: readonly Lane[];
  readonly nodeLane: number;
  readonly nodeColor: string;
  readonly isTip: boolean;
}

function createRowGraph(parts: RowParts): RowGraph {
  const { before, after, nodeLane, nodeColor } = parts;
  let segments: readonly HistoryLaneSegment[] | undefined;
  return {
    nodeLane,
    nodeColor,
    laneCount: Math.max(before.length, after.length),
    get segments() {
      return (segments ??= drawSegments(parts));
    },
  };
}

function drawSegments({
  commit,
  before,
  after,
  nodeLane,
  nodeColor,
  isTip,
}: RowParts): readonly HistoryLaneSegment[] {
  const laneOf = new Map(after.map(({ awaits }, lane) => [awaits, lane]));
  const passing = before.flatMap(({ awaits, color }, lane): HistoryLaneSegment[] =>
    lane === nodeLane
      ? []
      : [{ fromLane: lane, toLane: laneOf.get(awaits)!, color, from: 'top', to: 'bottom' }],
  );
  const incoming: HistoryLaneSegment[] = isTip
    ? []
    : [{ fromLane: nodeLane, toLane: nodeLane, color: nodeColor, from: 'top', to: 'middle' }];
  const outgoing = commit.parent_ids.map((parent): HistoryLaneSegment => {
    const lane = laneOf.get(parent)!;
    return { fromLane: nodeLane, toLane: lane, color: after[lane]!.color, from: 'middle', to: 'bottom' };
  });
  return [...passing, ...incoming, ...outgoing];
}
