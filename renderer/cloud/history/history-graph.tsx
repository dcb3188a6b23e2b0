/*
 * Draws the graph as one small SVG for each row, whose lines continue those of the rows above and
 * below. One measure is taken over all rows and then given to each, because the same lane must
 * have the same x everywhere. Within a row, lane numbers become x and the three heights of a
 * segment become y, and the segments are gathered into paths by colour.
 */
import type { ReactNode } from 'react';
import type { HistoryLaneRow } from './history-row.ts';
import type { HistoryLaneSegment, RowGraph } from './lane-layout.ts';

/** Where the lanes are, in pixels. */
export interface GraphSpace {
  readonly width: number;
  /**
   * From one lane to the next.
   */
  readonly step: number;
}

/** Titles need the place more. */
const MOST_WIDTH = 84;
/**
 * The room left of the first lane and right of the last, each enough for half of the largest
 * square, 5.5.
 */
const [START, END] = [11, 9];
const [LEAST_STEP, MOST_STEP] = [4, 12];
/** Of the lines that git draws between two commits. */
export const LINE_BELOW_HEIGHT = 10;

/** Many lanes move together, and those that still have no room share the last place. */
export function measureGraph(rows: readonly HistoryLaneRow[]): GraphSpace {
  // Starts at 1, so an empty history still has the width of one lane.
  const lanes = rows.reduce((most, { graph }) => Math.max(most, graph.laneCount), 1);
  // The lanes share 64 pixels. With 5 lanes, 16 is capped to 12 and the width is 68; with 11 the
  // step is 6.4 and the width 84; with 42 the step stays at 4 and the width is cut from 184 to 84.
  // The inner maximum avoids dividing by zero for a single lane.
  const step = Math.min(MOST_STEP, Math.max(LEAST_STEP, (MOST_WIDTH - START - END) / Math.max(1, lanes - 1)));
  return { step, width: Math.min(MOST_WIDTH, START + (lanes - 1) * step + END) };
}

interface HistoryGraphProps {
  readonly row: HistoryLaneRow;
  readonly space: GraphSpace;
  readonly rowHeight: number;
}

/** The lines of a row, and its commit as a square on them. A branch without its commit is filled, and counts its names. */
export function HistoryGraph({ row, space, rowHeight }: HistoryGraphProps): ReactNode {
  const { graph, kind, labels } = row;
  const below = graph.below ?? [];
  const isCurrent = labels.some(({ current }) => current);
  // With a row height of 32 and two lines below, this is 52. The node stays at 16, in the middle
  // of the upper part.
  const height = rowHeight + below.length * LINE_BELOW_HEIGHT;
  const [x, y] = [placeLane(graph.nodeLane, space), rowHeight / 2];
  const square = (size: number) => ({ x: x - size / 2, y: y - size / 2, width: size, height: size });
  return (
    <svg className="cloud-history-graph" width={space.width} height={height} aria-hidden focusable={false}>
      {[...drawLines(graph, space, rowHeight)].map(([color, path]) => (
        <path key={color} d={path} stroke={color} />
      ))}
      {kind === 'commit' ? (
        <>
          <rect className="halo" {...square(11)} rx={3} />
          <rect
            className={isCurrent ? undefined : 'open'}
            {...square(isCurrent ? 8 : 7)}
            rx={2}
            stroke={graph.nodeColor}
            fill={graph.nodeColor}
          />
        </>
      ) : (
        <rect {...square(10)} rx={3} fill={graph.nodeColor} />
      )}
      {kind === 'ref' && labels.length > 1 && (
        <text x={x} y={y}>
          {labels.length}
        </text>
      )}
    </svg>
  );
}

function placeLane(lane: number, { width, step }: GraphSpace): number {
  // At a step of 4 and a width of 84, lane 16 is at 75, and so is each lane after it.
  return Math.min(START + lane * step, width - END);
}

/** One path for each colour. */
function drawLines({ segments, below = [] }: RowGraph, space: GraphSpace, rowHeight: number) {
  // Lanes of the same colour share a path, in which each segment starts anew with M.
  const paths = new Map<string, string>();
  const draw = (lines: readonly HistoryLaneSegment[], top: number, height: number): void => {
    const places = { top, middle: top + height / 2, bottom: top + height };
    for (const { fromLane, toLane, color, from, to } of lines) {
      const [startX, endX] = [placeLane(fromLane, space), placeLane(toLane, space)];
      const [startY, endY] = [places[from], places[to]];
      // Both control points lie at half height, so a curve leaves and arrives upright, and one
      // between equal heights is flat.
      const bend = (startY + endY) / 2;
      const line = startX === endX ? `V${endY}` : `C${startX} ${bend} ${endX} ${bend} ${endX} ${endY}`;
      paths.set(color, `${paths.get(color) ?? ''}M${startX} ${startY}${line}`);
    }
  };
  draw(segments, 0, rowHeight);
  for (const [index, lines] of below.entries()) {
    draw(lines, rowHeight + index * LINE_BELOW_HEIGHT, LINE_BELOW_HEIGHT);
  }
  return paths;
}
