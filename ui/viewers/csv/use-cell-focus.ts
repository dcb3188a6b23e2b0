import { useLayoutEffect, useMemo, useReducer, useRef, useState, type RefObject } from 'react';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import type { TabularViewport } from '../table-kit/use-tabular-viewport.ts';
import type { CsvDocumentModel, CsvDocumentModelSnapshot } from './csv-document-model.ts';
import type { CsvModelRow } from './delimited-text.ts';
import type { CsvTableFocusTarget } from './table-operations.ts';

/** By names that move along with the row and the column. */
interface NamedCell {
  readonly row: number;
  readonly column: number;
  /** Where its row was. */
  readonly rowIndex: number;
}

interface ActiveCell {
  /** Null when its row or its column has gone. */
  readonly place: CsvTableFocusTarget | null;
  readonly activate: (place: CsvTableFocusTarget) => void;
}

/** The cell in which somebody writes, or whose menu is open, wherever others move it meanwhile. */
export function useActiveCell(
  { getSnapshot }: CsvDocumentModel,
  { rows, columns }: CsvDocumentModelSnapshot,
): ActiveCell {
  const [cell, setCell] = useState<NamedCell | null>(null);
  const place = useMemo(() => {
    const rowIndex = cell ? findRow(rows, cell.row, cell.rowIndex) : -1;
    const columnIndex = cell ? columns.indexOf(cell.column) : -1;
    return rowIndex < 0 || columnIndex < 0 ? null : { rowIndex, columnIndex };
  }, [rows, columns, cell]);
  const activate = useStableEventCallback(({ rowIndex, columnIndex }: CsvTableFocusTarget): void => {
    const newest = getSnapshot();
    setCell({ row: newest.rows[rowIndex]!.id, column: newest.columns[columnIndex]!, rowIndex });
  });
  return { place, activate };
}

interface CellFocusOptions {
  readonly scrollRef: RefObject<HTMLElement | null>;
  readonly tableRef: RefObject<HTMLElement | null>;
  readonly state: CsvDocumentModelSnapshot;
  readonly active: ActiveCell;
  readonly viewport: TabularViewport;
  /** With a header 1. */
  readonly headerRows: number;
  /** Others have taken away the cell in which somebody writes. */
  readonly onCellTaken: () => void;
}

/** @param isReturn Whoever comes back writes on at their letter; otherwise the next one takes the place of the text. */
type FocusCell = (target: CsvTableFocusTarget, isReturn?: boolean) => void;

/** Returns what puts the focus into a cell, wherever that is. Whoever writes keeps it, whatever happens around them. */
export function useCellFocus(options: CellFocusOptions): FocusCell {
  const { scrollRef, tableRef, state, active, viewport, headerRows, onCellTaken } = options;
  const { rows, epoch } = state;
  const { place } = active;

  const wanted = useRef<(CsvTableFocusTarget & { readonly isReturn: boolean | undefined }) | null>(null);
  const [, redraw] = useReducer((turn: number) => turn + 1, 0);
  const focusCell = useStableEventCallback((target: CsvTableFocusTarget, isReturn?: boolean): void => {
    wanted.current = { ...target, isReturn };
    active.activate(target);
    redraw();
  });
  useLayoutEffect(() => {
    const target = wanted.current;
    const field = target && findField(tableRef.current, target);
    if (!field) return; // not drawn yet
    wanted.current = null;
    viewport.revealCell(Math.max(0, target.rowIndex - headerRows), target.columnIndex);
    field.focus({ preventScroll: true });
    if (!target.isReturn) field.select();
  });

  // Rows that others add or take away above the window move nothing in it. Only whoever writes goes along with one row.
  const anchor = useRef<{ readonly id: number; readonly index: number; readonly below?: number } | null>(
    null,
  );
  const hasFocus = (): boolean => tableRef.current?.contains(document.activeElement) ?? false;
  useLayoutEffect(() => {
    if (!anchor.current) return;
    const { id, index, below } = anchor.current;
    const next = findRow(rows, id, index);
    const isAlone = below !== undefined && rows[next + 1]?.id !== below;
    if (next >= 0 && next !== index && !isAlone) viewport.scrollRows(next - index);
  }, [rows, viewport]);
  useLayoutEffect(() => {
    const isWriting = place !== null && hasFocus();
    const index = isWriting ? place.rowIndex : viewport.getFirstRow() + headerRows;
    const row = index > headerRows ? rows[index] : undefined;
    const below = isWriting ? undefined : rows[index + 1]?.id;
    anchor.current = row ? { id: row.id, index, ...(below !== undefined && { below }) } : null;
  });

  // Who writes in a cell that others take away must not write on in another one.
  const wrote = useRef<{ readonly epoch: number; readonly field: Element } | null>(null);
  useLayoutEffect(() => {
    // A field that is still there has been left by its writer.
    if (wrote.current && !wrote.current.field.isConnected && document.activeElement === document.body) {
      const { field: earlier } = wrote.current;
      const field = place && findField(tableRef.current, place);
      if (field && earlier instanceof HTMLTextAreaElement) {
        field.focus({ preventScroll: true }); // its row is the header now, or no longer
        field.setSelectionRange(earlier.selectionStart, earlier.selectionEnd);
      } else if (!place) {
        scrollRef.current?.focus({ preventScroll: true });
        if (wrote.current.epoch !== epoch) onCellTaken(); // else by the writer's own undo
      }
    }
    wrote.current = place !== null && hasFocus() ? { epoch, field: document.activeElement! } : null;
  });
  return focusCell;
}

/** @param known Where it was. */
function findRow(rows: readonly CsvModelRow[], wanted: number, known: number): number {
  return rows[known]?.id === wanted ? known : rows.findIndex(({ id }) => id === wanted);
}

function findField(
  table: HTMLElement | null,
  { rowIndex, columnIndex }: CsvTableFocusTarget,
): HTMLTextAreaElement | null {
  return (
    table?.querySelector(`textarea[data-csv-row="${rowIndex}"][data-csv-column="${columnIndex}"]`) ?? null
  );
}
