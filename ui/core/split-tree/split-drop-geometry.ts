import type { AppTextDirection } from '#shared/localization-contract.ts';
import type { WorkbenchSplitDirection, WorkbenchSplitPlacement } from './split-tree-model.ts';

export type WorkbenchSplitDropEdge = 'left' | 'right' | 'top' | 'bottom';

export interface WorkbenchSplitDropDefinition {
  readonly direction: WorkbenchSplitDirection;
  readonly placement: WorkbenchSplitPlacement;
}

/** How a tile is split when something is dropped at one of its edges. */
const DEFINITIONS: Readonly<Record<WorkbenchSplitDropEdge, WorkbenchSplitDropDefinition>> = {
  left: { direction: 'horizontal', placement: 'first' },
  right: { direction: 'horizontal', placement: 'second' },
  top: { direction: 'vertical', placement: 'first' },
  bottom: { direction: 'vertical', placement: 'second' },
};

/** In a page that runs from right to left, the first child of a split lies on the right. */
export function workbenchSplitDefinition(
  edge: WorkbenchSplitDropEdge,
  textDirection: AppTextDirection = 'ltr',
): WorkbenchSplitDropDefinition {
  const mirrored = { left: 'right', right: 'left', top: 'top', bottom: 'bottom' } as const;
  return DEFINITIONS[textDirection === 'rtl' ? mirrored[edge] : edge];
}

/** The two diagonals cut a tile of any shape into the four zones; a point on them belongs to the left or the right. */
export function closestWorkbenchSplitDropEdge(
  rectangle: Pick<DOMRectReadOnly, 'left' | 'right' | 'top' | 'bottom' | 'width' | 'height'>,
  x: number,
  y: number,
): WorkbenchSplitDropEdge {
  const width = Math.max(1, rectangle.width);
  const height = Math.max(1, rectangle.height);
  const distances = {
    left: Math.abs(x - rectangle.left) / width,
    right: Math.abs(rectangle.right - x) / width,
    top: Math.abs(y - rectangle.top) / height,
    bottom: Math.abs(rectangle.bottom - y) / height,
  };
  const edges = ['left', 'right', 'top', 'bottom'] as const;
  return edges.reduce((closest, edge) => (distances[edge] < distances[closest] ? edge : closest));
}
