/*
 * Adds up, from the tiles to the root, how much room a split tree needs, and turns the needs of
 * two neighbours into the range in which their divider may stand. Ratios are the first child's
 * share of the room left after the divider.
 */
import {
  isWorkbenchSplit,
  type WorkbenchSplitDirection,
  type WorkbenchSplitLeaf,
  type WorkbenchSplitNode,
} from './split-tree-model.ts';

export interface WorkbenchSplitMinimumSize {
  readonly width: number;
  readonly height: number;
}

export interface WorkbenchSplitRatioBounds {
  readonly minimum: number;
  readonly maximum: number;
}

/**
 * The room that all tiles of the node need, with a divider in every split.
 */
export function workbenchSplitNodeMinimumSize<Leaf extends WorkbenchSplitLeaf>(
  node: WorkbenchSplitNode<Leaf>,
  getLeafMinimum: (leaf: Leaf) => WorkbenchSplitMinimumSize,
  dividerSize: number,
): WorkbenchSplitMinimumSize {
  if (!isWorkbenchSplit(node)) return getLeafMinimum(node);
  const first = workbenchSplitNodeMinimumSize(node.first, getLeafMinimum, dividerSize);
  const second = workbenchSplitNodeMinimumSize(node.second, getLeafMinimum, dividerSize);
  // Sizes add up along the split, and the larger one counts across it. Side by side, 200×100 and
  // 300×150 with a divider of 4 need 504×150.
  return Object.freeze(
    node.direction === 'horizontal'
      ? { width: first.width + dividerSize + second.width, height: Math.max(first.height, second.height) }
      : { width: Math.max(first.width, second.width), height: first.height + dividerSize + second.height },
  );
}

/**
 * Between which ratios both children have the room they need. Where there is too little, they share the lack.
 */
export function workbenchSplitRatioBounds(
  direction: WorkbenchSplitDirection,
  totalSize: number,
  dividerSize: number,
  firstMinimum: WorkbenchSplitMinimumSize,
  secondMinimum: WorkbenchSplitMinimumSize,
): WorkbenchSplitRatioBounds {
  const side = direction === 'horizontal' ? 'width' : 'height';
  const first = firstMinimum[side];
  const second = secondMinimum[side];
  // At least 1, so that the divisions below never meet zero.
  const available = Math.max(1, totalSize - Math.max(0, dividerSize));
  if (first + second > available) {
    // Needs of 300 and 100 in a room of 200 give 0.75 for both bounds: each child gets half of
    // what it needs, and the divider has one place.
    const ratio = roundRatio(first / Math.max(1, first + second));
    return Object.freeze({ minimum: ratio, maximum: ratio });
  }
  // With 1000 available and needs of 200 and 300, the ratio runs from 0.2 to 0.7.
  return Object.freeze({
    minimum: roundRatio(first / available),
    maximum: roundRatio(1 - second / available),
  });
}

/**
 * Three decimals, kept within 0.01 and 0.99, so a child that needs nothing still keeps a
 * hundredth.
 */
function roundRatio(ratio: number): number {
  return Math.min(0.99, Math.max(0.01, Math.round(ratio * 1000) / 1000));
}
