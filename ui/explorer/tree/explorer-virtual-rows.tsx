/*
 * Lays out the mounted part of a list on a canvas as tall as the whole list, so the scroll bar
 * also counts rows that are not in the DOM. A row's place follows from its number in the full
 * list, and a shell around it plays its motion; what it shows is left to `renderRow`. Leaving rows
 * are drawn last and bring a place of their own.
 */
import type { CSSProperties, ReactNode } from 'react';
import { joinClassNames } from '../../kit/controls/class-names.ts';
import { ExplorerVirtualMotionShell } from './explorer-motion-shell.tsx';
import type { ExplorerVisibleRow } from './explorer-visible-model.ts';
import type { ActiveExplorerMotionPlan } from './use-explorer-motion.ts';

interface ExplorerVirtualRowsProps {
  /** Of all rows, also those that are not mounted. */
  readonly rowCount: number;
  readonly mountedRows: readonly ExplorerVisibleRow[];
  readonly rowSize: number;
  readonly motion: ActiveExplorerMotionPlan | null;
  readonly depthOf: (row: ExplorerVisibleRow) => number;
  readonly renderRow: (row: ExplorerVisibleRow, isLeaving: boolean) => ReactNode;
}

/** Puts the mounted rows in their places, and over them those that are leaving. */
export function ExplorerVirtualRows(props: ExplorerVirtualRowsProps): ReactNode {
  const { rowCount, mountedRows, rowSize, motion, depthOf } = props;
  // It is part of a ghost's key, so an entry that leaves again in a later motion gets a new
  // element. The `exit:` before it keeps the ghost apart from a mounted row with the same key.
  const generation = motion?.generation ?? 0;
  // With 1000 rows of 24 pixels the canvas is 24000 high, and row 500 is at 12000 whichever rows
  // are mounted around it.
  return (
    <div
      className="explorer-tree-virtual-canvas"
      style={{ height: rowCount * rowSize }}
      data-visible-row-count={rowCount}
      data-mounted-row-count={mountedRows.length + (motion?.ghosts.length ?? 0)}
      data-motion-generation={motion?.generation}
      role="presentation"
    >
      {mountedRows.map((row) => (
        <Place key={row.key} top={row.index * rowSize} depth={depthOf(row)}>
          <ExplorerVirtualMotionShell
            depth={depthOf(row)}
            generation={generation}
            instruction={motion?.instructions.get(row.key)}
          >
            {props.renderRow(row, false)}
          </ExplorerVirtualMotionShell>
        </Place>
      ))}
      {motion?.ghosts.map(({ row, top, reveal }) => (
        <Place key={`exit:${generation}:${row.key}`} top={top} depth={depthOf(row)} isGhost>
          <ExplorerVirtualMotionShell depth={depthOf(row)} generation={generation} exitPhase={reveal}>
            {props.renderRow(row, true)}
          </ExplorerVirtualMotionShell>
        </Place>
      ))}
    </div>
  );
}

function Place({
  top,
  depth,
  isGhost = false,
  children,
}: {
  /**
   * In pixels from the top of the canvas.
   */
  readonly top: number;
  readonly depth: number;
  readonly isGhost?: boolean;
  readonly children: ReactNode;
}): ReactNode {
  return (
    <div
      className={joinClassNames('explorer-tree-virtual-row', isGhost && 'explorer-tree-exit-ghost')}
      data-depth={depth}
      style={{ transform: `translateY(${top}px)`, '--depth': depth } as CSSProperties}
      aria-hidden={isGhost || undefined}
      role="presentation"
    >
      {children}
    </div>
  );
}
