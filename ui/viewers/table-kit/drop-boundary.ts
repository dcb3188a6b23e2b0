/** A row or a column before which another one can land. */
interface EditableTableDropSegment {
  /** Its place among all. */
  readonly boundary: number;
  /** In the window, in the direction of the drag. */
  readonly start: number;
  readonly size: number;
}

/** Before which one something lands; behind the last one it is one more. Null when there is none. */
export function getEditableTableDropBoundary(
  segments: readonly EditableTableDropSegment[],
  pointer: number,
): number | null {
  const next = segments.find(({ start, size }) => pointer < start + size / 2);
  const last = segments.at(-1);
  return next?.boundary ?? (last ? last.boundary + 1 : null);
}

/** @param cells One of each column, in their order; the first one may be on the right. */
export function getEditableTableColumnDropBoundary(
  cells: readonly Element[],
  pointer: number,
  direction: 'ltr' | 'rtl',
): number | null {
  const segments = cells.map((cell, boundary) => {
    const { left, right, width } = cell.getBoundingClientRect();
    return { boundary, start: direction === 'rtl' ? -right : left, size: width };
  });
  return getEditableTableDropBoundary(segments, direction === 'rtl' ? -pointer : pointer);
}
