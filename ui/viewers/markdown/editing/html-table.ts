type Cell = HTMLTableCellElement | null;

/** A wider table is not drawn. */
const MAX_COLUMNS = 64;

/** The cells by line and column. A merged one is followed by nulls, so that the others stay in their columns. */
export function layOutCells({ rows }: HTMLTableElement): readonly (readonly Cell[])[] {
  const lines = Array.from(rows, (): Cell[] => []);
  for (const [top, row] of [...rows].entries()) {
    for (const cell of row.cells) {
      const line = lines[top]!;
      const free = line.findIndex((known) => known === undefined); // lines from above may reach beyond it
      const left = free < 0 ? line.length : free;
      for (const covered of lines.slice(top, top + cell.rowSpan)) {
        for (let column = left; column < left + Math.min(cell.colSpan, MAX_COLUMNS); column += 1)
          covered[column] = null;
      }
      line[left] = cell;
    }
  }
  return lines.map((line) => Array.from(line, (cell) => cell ?? null));
}
