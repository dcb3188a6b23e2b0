/*
 * Connects a drawn table with its drag handles, column resizing and context menu. A layout effect
 * hands the DOM elements to the shared table helpers, which ask back for places and parts, read
 * here from data attributes, and report moves as operations. Opening a menu first activates a
 * cell, whose place is then read anew at each render. Everything the effect sets up shares one
 * abort signal, which its cleanup fires.
 */
import { useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import { listenToColumnResize } from '../table-kit/column-resize.ts';
import { getStructureSections } from '../table-kit/structure-sections.ts';
import {
  showEditableTableHandles,
  type EditableTableAxis,
  type EditableTableHost,
  type EditableTablePlace,
} from '../table-kit/table-handles.ts';
import { EditableTableMenu } from '../table-kit/table-menu.tsx';
import type { CsvColumnLayoutModel } from './column-layout-model.ts';
import type { CsvDocumentModel, CsvDocumentModelSnapshot } from './csv-document-model.ts';
import type { CsvTableStructureOperation } from './table-operations.ts';
import { useActiveCell } from './use-cell-focus.ts';

interface CsvTableControlsProps {
  /**
   * All three elements must be attached when the layout effect runs, as it reads them without a
   * check for null.
   */
  readonly scrollRef: RefObject<HTMLElement | null>;
  readonly surfaceRef: RefObject<HTMLElement | null>;
  readonly tableRef: RefObject<HTMLTableElement | null>;
  /** With a header 1. */
  readonly headerRows: number;
  readonly model: CsvDocumentModel;
  readonly state: CsvDocumentModelSnapshot;
  readonly columnLayout: CsvColumnLayoutModel;
  readonly onOperation: (operation: CsvTableStructureOperation) => void;
}

/**
 * It holds no row or column: these come from the active cell, so that an open menu follows its
 * cell when rows are put above it.
 */
interface CsvTableMenu {
  /** Opened from a cell, or from the grip of a row or a column. */
  readonly kind: 'cell' | EditableTableAxis;
  readonly point: { readonly clientX: number; readonly clientY: number };
  readonly onClose: () => void;
}

/** From the upper edge to the middle of a column's grip, which lies in the heading. */
const COLUMN_GRIP_OFFSET = 5;
/** Between a cell and the menu that a key opens. */
const MENU_GAP = 4;

/** What moves, resizes and changes whole rows and columns of a table. */
export function CsvTableControls(props: CsvTableControlsProps): ReactNode {
  const { scrollRef, surfaceRef, tableRef, headerRows, model, state, columnLayout } = props;
  const { rows, columns, epoch } = state;
  const { t, direction } = useLocalization();
  const [menu, setMenu] = useState<CsvTableMenu | null>(null);
  const { place, activate } = useActiveCell(model, state);
  // The cell is activated along with the menu, because a menu without an active place is dropped
  // while rendering.
  const openMenu = useStableEventCallback(
    ({ rowIndex, columnIndex }: EditableTablePlace, opened: CsvTableMenu): void => {
      activate({ rowIndex, columnIndex: Math.max(0, columnIndex) }); // the number of a row stands in no column
      setMenu(opened);
    },
  );
  const onOperation = useStableEventCallback(props.onOperation);
  // The handlers below read the header count from here, so that switching the header does not set
  // up all the handles again.
  const known = useRef({ headerRows });
  useLayoutEffect(() => void (known.current = { headerRows }), [headerRows]);

  useLayoutEffect(() => {
    const [scrollport, frame, table] = [scrollRef.current!, surfaceRef.current!, tableRef.current!];
    const abort = new AbortController();
    const { signal } = abort;
    // The first drawn row, a header if there is one, stands for the columns. Number cells and gaps
    // carry no column attribute and are left out.
    const getCells = () => [
      ...(getRows(table, 'thead, tbody')[0]?.querySelectorAll<HTMLElement>(':scope > [data-csv-column]') ??
        []),
    ];
    // Indexes come from the attributes and not from the position in the list, since the columns or
    // rows before a part may not be drawn.
    const getParts = (axis: EditableTableAxis) =>
      axis === 'row'
        ? getRows(table, 'tbody').map((element) => ({ index: Number(element.dataset['csvRow']), element }))
        : getCells().map((element) => ({ index: Number(element.dataset['csvColumn']), element }));
    const host: EditableTableHost = {
      frame,
      table,
      scrollport,
      signal,
      t,
      getPlace: (cell) => getPlace(cell) ?? getRecordPlace(cell),
      getParts,
      getGripPoint: (axis, part) => findGripPoint(scrollport, table, axis, part),
      // Row index 3 is shown as 3 below a header, and as 4 without one.
      getRowNumber: (rowIndex) => rowIndex + 1 - known.current.headerRows,
      move(axis, from, target) {
        if (axis === 'row') onOperation({ type: 'move-row-to', ...from, targetRowIndex: target });
        else onOperation({ type: 'move-column-to', ...from, targetColumnIndex: target });
      },
      openMenu: (of, kind, point, onClose) => openMenu(of, { kind, point, onClose }),
    };
    showEditableTableHandles(host);
    listenToColumnResize({
      ...host,
      canResize: () => true,
      getColumn: (cell) => getPlace(cell)?.columnIndex ?? null,
      getCell: (column) => getCells().find(({ dataset }) => Number(dataset['csvColumn']) === column) ?? null,
      startResize(column) {
        // Only the column moves along; drawing the whole table at every step would be felt.
        const track = table.querySelector<HTMLElement>(`col[data-csv-column="${column}"]`)!;
        // Both widths are read from inline styles, so these must be set in pixels. With a column
        // of 120 in a table of 600, a resize to 150 makes the table 630 wide.
        const before = { column: parseFloat(track.style.width), table: parseFloat(table.style.width) };
        let width = before.column;
        const resize = (next: number): void => {
          width = next;
          track.style.width = `${width}px`;
          table.style.width = `${before.table + width - before.column}px`;
        };
        return {
          resize,
          // Giving up restores both widths. A press that ends at the old width stores nothing, so
          // the column does not get a width of its own by it.
          end(isKept) {
            if (!isKept) resize(before.column);
            else if (width !== before.column) columnLayout.setColumnWidth(column, width);
          },
        };
      },
      fitToText: columnLayout.autoFitColumn,
    });
    table.addEventListener(
      'contextmenu',
      (event) => {
        const cell = (event.target as Element).closest<HTMLElement>('td, th');
        const record = cell && getRecordPlace(cell);
        const pressed = record ?? (cell && getPlace(cell));
        const isHeader = pressed && pressed.rowIndex < known.current.headerRows;
        // Where no cell was hit, or only the number cell of the header, the browser's own menu is
        // left to open.
        if (!cell || !pressed || (record && isHeader)) return;
        event.preventDefault();
        const { left, bottom } = cell.getBoundingClientRect();
        // An event at the point 0, 0 is taken for one from the keyboard, which has no pointer
        // position; the menu then opens below the cell.
        const isKey = event.clientX === 0 && event.clientY === 0;
        const point = isKey ? { clientX: left, clientY: bottom + MENU_GAP } : event;
        const kind = record ? 'row' : isHeader ? 'column' : 'cell';
        openMenu(pressed, { kind, point, onClose: () => {} });
      },
      { signal },
    );
    return () => abort.abort();
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- others may have moved what somebody drags
  }, [scrollRef, surfaceRef, tableRef, columnLayout, openMenu, onOperation, t, epoch]);

  // Setting state while rendering makes React render again at once; the menu is null by then, so
  // this does not repeat.
  if (menu && !place) setMenu(null); // others have taken its row or its column away
  if (!menu || !place) return null;
  const { kind, point, onClose } = menu;
  const sections = getStructureSections({
    t,
    direction,
    place,
    firstRow: headerRows,
    lastRow: rows.length - 1,
    lastColumn: columns.length - 1,
    // The place of the latest render goes along, so the operation hits the row that was chosen
    // even after its index has changed.
    run: (type) => onOperation({ type, ...place }),
  });
  const layout = {
    items: [
      {
        icon: 'auto-fit-column',
        label: t('editor.table.autoFitColumn'),
        run: () => columnLayout.autoFitColumn(place.columnIndex),
      },
    ],
  } as const;
  const shown = {
    cell: [sections.rows, sections.columns, layout],
    row: [sections.rows],
    column: [sections.columns, layout],
  }[kind];
  return (
    <EditableTableMenu
      point={point}
      ariaLabel={t('editor.table.actions')}
      sections={shown}
      onDismiss={() => {
        setMenu(null);
        onClose();
      }}
    />
  );
}

/**
 * The child selectors keep out rows of nested tables, and rows without an index, such as fillers,
 * are skipped.
 */
function getRows(table: HTMLElement, parts: string): readonly HTMLElement[] {
  return [...table.querySelectorAll<HTMLElement>(`:scope > :is(${parts}) > [data-csv-row]`)];
}

/**
 * Both attributes are needed: a row element has only the first, and a number cell has neither, so
 * both give null.
 */
function getPlace({ dataset }: Element & { readonly dataset?: DOMStringMap }): EditableTablePlace | null {
  const { csvRow, csvColumn } = dataset ?? {};
  return csvRow === undefined || csvColumn === undefined
    ? null
    : { rowIndex: Number(csvRow), columnIndex: Number(csvColumn) };
}

/** The number of a row belongs to no column. */
function getRecordPlace(cell: Element): EditableTablePlace | null {
  const record = cell.getAttribute('data-csv-record-index');
  return record === null ? null : { rowIndex: Number(record), columnIndex: -1 };
}

/** In the middle of what can be seen of the row or column, at its beginning. */
function findGripPoint(
  scrollport: HTMLElement,
  table: HTMLTableElement,
  axis: EditableTableAxis,
  part: HTMLElement,
): { readonly x: number; readonly y: number } | null {
  const port = scrollport.getBoundingClientRect();
  const box = part.getBoundingClientRect();
  const isRtl = getComputedStyle(table).direction === 'rtl';
  const gutter = table.querySelector('[data-csv-record-index]')?.getBoundingClientRect();
  // The inner edge of the row numbers, or the edge of the scrollport where there are none; the
  // sides swap when the text runs from right to left.
  const start = gutter ? (isRtl ? gutter.left : gutter.right) : isRtl ? port.right : port.left;
  if (axis === 'row') {
    const top = table.tHead?.rows[0]?.getBoundingClientRect().bottom ?? port.top;
    const y = (box.top + box.bottom) / 2;
    // A row whose middle lies behind the header or below the scrollport gets no grip. Without row
    // numbers the grip moves 7 pixels inwards.
    return y < top || y > port.bottom ? null : { x: gutter ? start : start + (isRtl ? -7 : 7), y };
  }
  const x = (box.left + box.right) / 2;
  const isSeen = isRtl ? x < start && x > port.left : x > start && x < port.right;
  // The grip stays in sight when the heading is scrolled out: with a box top of 80 and a port top
  // of 100, y is 105.
  return isSeen ? { x, y: Math.max(box.top, port.top) + COLUMN_GRIP_OFFSET } : null;
}
