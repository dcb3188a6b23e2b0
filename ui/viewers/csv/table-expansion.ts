import { EDITABLE_TABLE_COLUMN_MIN_WIDTH } from '../table-kit/column-widths.ts';

/** So many rows and columns more. */
export interface CsvTableExpansion {
  readonly addedRows: number;
  readonly addedColumns: number;
}

interface ExpansionDrag {
  /** Away from the table, in pixels; less than nothing when it goes back over it. */
  readonly across: number;
  readonly down: number;
  readonly rowSize: number;
  /** The room that can be seen beside and below the table. */
  readonly room: { readonly across: number; readonly down: number };
  readonly most: CsvTableExpansion;
}

/** A row or a column is there once the pointer has passed its middle, and only where all of it can be seen. */
export function getCsvTableExpansionFromDrag({
  across,
  down,
  rowSize,
  room,
  most,
}: ExpansionDrag): CsvTableExpansion {
  const count = (distance: number, free: number, size: number, limit: number): number =>
    Math.max(0, Math.min(Math.floor(distance / size + 0.5), Math.floor(free / size), limit));
  return {
    addedRows: count(down, room.down, rowSize, most.addedRows),
    addedColumns: count(across, room.across, EDITABLE_TABLE_COLUMN_MIN_WIDTH, most.addedColumns),
  };
}
