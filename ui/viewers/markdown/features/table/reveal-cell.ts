/** Of the table to its edge, where the frame of a cell is seen. */
const TABLE_INSET = 12;

/** Scrolls the table and the text until a cell is seen. The browser's own way could move the window, too. */
export function revealCell(cell: Element, table: Element, text: Element): void {
  const { left, right, top, bottom } = cell.getBoundingClientRect();
  const across = table.getBoundingClientRect();
  const along = text.getBoundingClientRect();
  table.scrollLeft += getDistance(left - TABLE_INSET, right + TABLE_INSET, across.left, across.right);
  text.scrollTop += getDistance(top, bottom, along.top, along.bottom);
}

function getDistance(start: number, end: number, viewStart: number, viewEnd: number): number {
  if (start < viewStart) return start - viewStart;
  return end > viewEnd ? Math.min(end - viewEnd, start - viewStart) : 0;
}
