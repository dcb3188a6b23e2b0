import type { ExplorerVisibleRow } from './explorer-visible-model.ts';

/** The part of the motion in which one row is revealed or hidden, from 0 to 1. */
export interface ExplorerRevealPhase {
  readonly start: number;
  readonly end: number;
}

export type ExplorerRowMotionInstruction =
  | { readonly kind: 'enter'; readonly reveal: ExplorerRevealPhase }
  /** Starts so many pixels from its place. */
  | { readonly kind: 'move'; readonly offsetY: number };

/** A removed row, still shown while it is hidden. */
interface ExplorerExitGhost {
  readonly row: ExplorerVisibleRow;
  readonly top: number;
  readonly reveal: ExplorerRevealPhase;
}

export interface ExplorerMotionPlan {
  readonly instructions: ReadonlyMap<string, ExplorerRowMotionInstruction>;
  readonly ghosts: readonly ExplorerExitGhost[];
  readonly listEndOffsetY: number;
}

interface MotionPlanInput {
  readonly previousRows: readonly ExplorerVisibleRow[];
  readonly nextRows: readonly ExplorerVisibleRow[];
  readonly previousMountedRows: readonly ExplorerVisibleRow[];
  readonly nextMountedRows: readonly ExplorerVisibleRow[];
  readonly rowSize: number;
  readonly maxMountedRows: number;
}

/** How mounted rows get from the old list to the new one. */
export function createExplorerMotionPlan(input: MotionPlanInput): ExplorerMotionPlan {
  const { previousRows, nextRows, previousMountedRows, nextMountedRows, rowSize, maxMountedRows } = input;
  const [removed, added] = withoutCommonEnds(previousRows, nextRows);
  const entering = planRevealPhases(added, removed, 'forward');
  const leaving = planRevealPhases(removed, added, 'reverse');
  const mountedBefore = new Map(previousMountedRows.map(({ key, index }) => [key, index]));

  const instructions = new Map<string, ExplorerRowMotionInstruction>();
  for (const { key, index } of nextMountedRows) {
    const reveal = entering.get(key);
    const before = mountedBefore.get(key) ?? index;
    if (reveal) instructions.set(key, { kind: 'enter', reveal });
    else if (before !== index) instructions.set(key, { kind: 'move', offsetY: (before - index) * rowSize });
  }
  const ghosts = previousMountedRows
    .flatMap((row) => {
      const reveal = leaving.get(row.key);
      return reveal ? [{ row, top: row.index * rowSize, reveal }] : [];
    })
    .slice(0, Math.max(0, maxMountedRows - nextMountedRows.length));
  return { instructions, ghosts, listEndOffsetY: (previousRows.length - nextRows.length) * rowSize };
}

/** Of two lists the parts in which they differ. Most of a long list stays as it is. */
function withoutCommonEnds(
  one: readonly ExplorerVisibleRow[],
  other: readonly ExplorerVisibleRow[],
): readonly [readonly ExplorerVisibleRow[], readonly ExplorerVisibleRow[]] {
  const shorter = Math.min(one.length, other.length);
  let start = 0;
  while (start < shorter && one[start]!.key === other[start]!.key) start += 1;
  let end = 0;
  while (end < shorter - start && one.at(-1 - end)!.key === other.at(-1 - end)!.key) end += 1;
  return [one.slice(start, one.length - end), other.slice(start, other.length - end)];
}

/**
 * Of the rows that the others lack. Those that follow each other share the motion in equal parts: they open from the
 * top and close from the bottom.
 */
function planRevealPhases(
  rows: readonly ExplorerVisibleRow[],
  others: readonly ExplorerVisibleRow[],
  order: 'forward' | 'reverse',
): ReadonlyMap<string, ExplorerRevealPhase> {
  const known = new Set(others.map(({ key }) => key));
  const phases = new Map<string, ExplorerRevealPhase>();
  let run: string[] = [];
  const endRun = (): void => {
    const inOrder = order === 'forward' ? run : run.toReversed();
    for (const [number, key] of inOrder.entries()) {
      phases.set(key, { start: number / run.length, end: (number + 1) / run.length });
    }
    run = [];
  };
  for (const { key } of rows) {
    if (!known.has(key)) run.push(key);
    else if (run.length > 0) endRun();
  }
  endRun();
  return phases;
}
