/*
 * Compares each layout of the rows with the one before it and, when the list has been replaced,
 * has a plan made for the motion from old to new. The plan is held as state until a timer or a
 * change of the window of rows removes it.
 */
import { useLayoutEffect, useRef, useState } from 'react';
import { EXPLORER_MOTION_DURATION_MS } from './explorer-motion-animation.ts';
import { createExplorerMotionPlan, type ExplorerMotionPlan } from './explorer-motion-plan.ts';
import type { ExplorerVisibleRow } from './explorer-visible-model.ts';

/**
 * Outlasts the animation a little, so that removing the plan does not cut off its end.
 */
const PLAN_LIFETIME_MS = EXPLORER_MOTION_DURATION_MS + 40;

export interface ActiveExplorerMotionPlan extends ExplorerMotionPlan {
  /** Another one starts every animation anew. */
  readonly generation: number;
}

interface Layout {
  readonly rows: readonly ExplorerVisibleRow[];
  readonly mountedRows: readonly ExplorerVisibleRow[];
  readonly startIndex: number;
  readonly endIndex: number;
}

/** Plans a motion whenever the list of rows changes, and drops it when it is over or the user scrolls. */
export function useExplorerMotion(
  layout: Layout & { readonly rowSize: number; readonly maxMountedRows: number },
): ActiveExplorerMotionPlan | null {
  const { rows, mountedRows, startIndex, endIndex, rowSize, maxMountedRows } = layout;
  const [plan, setPlan] = useState<ActiveExplorerMotionPlan | null>(null);
  const last = useRef<Layout | null>(null);
  const generation = useRef(0);
  const timer = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);

  // Runs before the browser paints, so the new rows are not first seen without their plan.
  useLayoutEffect(() => {
    const previous = last.current;
    last.current = { rows, mountedRows, startIndex, endIndex };
    if (previous === null) return;
    // Lists are compared by identity. New mounted rows alone leave a running plan untouched.
    if (previous.rows === rows && previous.startIndex === startIndex && previous.endIndex === endIndex)
      return;
    clearTimeout(timer.current);
    // The same list with other indexes is a scroll, and after an empty list there is nothing to
    // move from.
    if (previous.rows === rows || previous.rows.length === 0) {
      setPlan(null);
      return;
    }
    generation.current += 1;
    const next = createExplorerMotionPlan({
      previousRows: previous.rows,
      nextRows: rows,
      previousMountedRows: previous.mountedRows,
      nextMountedRows: mountedRows,
      rowSize,
      maxMountedRows,
    });
    setPlan({ ...next, generation: generation.current });
    timer.current = setTimeout(() => setPlan(null), PLAN_LIFETIME_MS);
  }, [rows, mountedRows, startIndex, endIndex, rowSize, maxMountedRows]);
  useLayoutEffect(() => () => clearTimeout(timer.current), []);
  return plan;
}
