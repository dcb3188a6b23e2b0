import type { TableView } from './table-view.ts';

/** The first column that is seen of a table that is scrolled, and how far it reaches beyond the edge. */
interface ColumnAtEdge {
  readonly column: number;
  /** In pixels. */
  readonly beyond: number;
}

/** How far wide tables were scrolled, for those that come back into view. */
const places = new Map<string, ColumnAtEdge>();
const MAX_PLACES = 64;

/** Null for a table that shows its beginning. */
export function readColumnAtEdge(table: HTMLTableElement): ColumnAtEdge | null {
  const scrollport = table.parentElement;
  if (!scrollport || scrollport.scrollLeft === 0) return null;
  const cells = [...table.rows[0]!.cells];
  const column = cells.findIndex((cell) => measureBeyond(cell, scrollport) < cell.offsetWidth);
  return column === -1 ? null : { column, beyond: measureBeyond(cells[column]!, scrollport) };
}

/** Scrolls so that the column stands where it was. */
export function showColumnAtEdge(table: HTMLTableElement, { column, beyond }: ColumnAtEdge): void {
  const scrollport = table.parentElement!;
  const cell = table.rows[0]!.cells[Math.min(column, table.rows[0]!.cells.length - 1)]!;
  const direction = getComputedStyle(table).direction === 'rtl' ? -1 : 1;
  scrollport.scrollLeft +=
    direction * (Math.min(beyond, cell.offsetWidth - 1) - measureBeyond(cell, scrollport));
}

function measureBeyond(cell: HTMLElement, scrollport: HTMLElement): number {
  const [box, port] = [cell.getBoundingClientRect(), scrollport.getBoundingClientRect()];
  return getComputedStyle(cell).direction === 'rtl' ? box.right - port.right : port.left - box.left;
}

export function keepScrollPlace({ columns, scrollport, element, block }: TableView): void {
  const place = columns.key === null ? undefined : places.get(columns.key);
  if (place) showColumnAtEdge(element, place);
  scrollport.addEventListener(
    'scroll',
    () => {
      const { key } = columns;
      if (key === null) return;
      places.delete(key);
      const edge = readColumnAtEdge(element);
      if (edge) places.set(key, edge);
      if (places.size > MAX_PLACES) places.delete(places.keys().next().value!);
    },
    { signal: block.signal, passive: true },
  );
}
