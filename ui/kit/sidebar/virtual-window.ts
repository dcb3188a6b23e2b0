import { findPlace } from '../../core/find-place.ts';

/** Which rows of a long list are worth mounting. All lengths are in pixels. */
export interface VirtualRows {
  /** The first mounted row. */
  readonly startIndex: number;
  /** One past the last mounted row. */
  readonly endIndex: number;
  readonly totalHeight: number;
  readonly offsetTop: number;
  readonly endOffset: number;
}

/** Where each row begins, and after the last one where it ends. */
export type RowOffsets = readonly number[];

interface Viewport {
  readonly height: number;
  readonly scrollTop: number;
}

interface MountedRowLimits {
  readonly maxMountedRows: number;
  /** Rows beyond each edge of the viewport. */
  readonly overscan: number;
}

export function computeRowOffsets(
  rowCount: number,
  rowSize: number,
  rowSizes: readonly number[],
): RowOffsets {
  const offsets = [0];
  for (let index = 0; index < rowCount; index += 1) {
    offsets.push(offsets[index]! + (rowSizes[index] ?? rowSize));
  }
  return offsets;
}

/** Near the end it begins earlier, so that the number of mounted rows stays the same. */
export function findRowsOfOneSize(
  { height, scrollTop }: Viewport,
  rowCount: number,
  rowSize: number,
  { maxMountedRows, overscan }: MountedRowLimits,
): VirtualRows {
  const firstVisible = Math.floor(scrollTop / rowSize);
  const visibleRows = Math.max(1, Math.ceil(height / rowSize));
  const wantedRows = Math.min(maxMountedRows, visibleRows + 2 * overscan);
  const startIndex = Math.max(0, Math.min(firstVisible - overscan, rowCount - wantedRows));
  const endIndex = Math.min(rowCount, startIndex + wantedRows);
  return {
    startIndex,
    endIndex,
    totalHeight: rowCount * rowSize,
    offsetTop: startIndex * rowSize,
    endOffset: endIndex * rowSize,
  };
}

export function findRowsOfOwnSizes(
  { height, scrollTop }: Viewport,
  offsets: RowOffsets,
  { maxMountedRows, overscan }: MountedRowLimits,
): VirtualRows {
  const rowCount = offsets.length - 1;
  const firstVisible = findFirstVisibleRow(offsets, scrollTop);
  let visibleEnd = Math.min(rowCount, firstVisible + 1);
  while (visibleEnd < rowCount && offsets[visibleEnd]! < scrollTop + height) visibleEnd += 1;

  let startIndex = Math.max(0, firstVisible - overscan);
  let endIndex = Math.min(rowCount, visibleEnd + overscan);
  if (endIndex - startIndex > maxMountedRows) {
    const spareRows = Math.max(0, maxMountedRows - (visibleEnd - firstVisible));
    startIndex = firstVisible - Math.min(firstVisible, Math.floor(spareRows / 2));
    endIndex = Math.min(rowCount, startIndex + maxMountedRows);
    if (spareRows > 0) startIndex = Math.max(0, endIndex - maxMountedRows);
  }
  return {
    startIndex,
    endIndex,
    totalHeight: offsets[rowCount]!,
    offsetTop: offsets[startIndex]!,
    endOffset: offsets[endIndex]!,
  };
}

/** The first row whose bottom edge lies below the scroll offset. */
function findFirstVisibleRow(offsets: RowOffsets, scrollTop: number): number {
  return Math.max(0, findPlace(offsets, (offset) => offset > scrollTop) - 1);
}
