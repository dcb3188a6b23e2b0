import { useLayoutEffect, useMemo, useRef, useState, type RefObject } from 'react';
import { flushSync } from 'react-dom';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import {
  buildTabularProjectionItems,
  calculateFixedTabularWindow,
  calculateVariableTabularWindow,
  calculateVelocityAwareTabularOverscan,
  createTabularOffsets,
  SCROLL_PREDICTION_HORIZON_MS,
  type TabularProjectionItem,
  type TabularWindowRange,
} from './tabular-window.ts';

interface TabularViewportOptions {
  readonly scrollRef: RefObject<HTMLElement | null>;
  /** Without the header. */
  readonly rowCount: number;
  readonly rowSize: number;
  readonly columnWidths: readonly number[];
  readonly hasHeader: boolean;
  /** Stands before the first column and never scrolls away sidewards. */
  readonly gutterWidth: number;
  /** Stay drawn wherever the table is scrolled to, so that whoever writes there keeps the focus. */
  readonly pinnedRow: number | null;
  readonly pinnedColumn: number | null;
}

export interface TabularViewport {
  readonly rows: TabularWindowRange;
  readonly columns: TabularWindowRange;
  readonly rowItems: readonly TabularProjectionItem[];
  readonly columnItems: readonly TabularProjectionItem[];
  /** The first window has been drawn as large as it is. */
  readonly isMeasured: boolean;
  /** Scrolls as little as it takes to show the cell. */
  readonly revealCell: (row: number, column: number) => void;
  /** Scrolls by so many rows. */
  readonly scrollRows: (count: number) => void;
  /** The uppermost one that can be seen. */
  readonly getFirstRow: () => number;
}

interface ShownWindow {
  readonly rows: TabularWindowRange;
  readonly columns: TabularWindowRange;
  /** Above the drawn rows; null where that is the height of all the others. */
  readonly spaceAbove: number | null;
  readonly isMeasured: boolean;
}

interface Movement {
  readonly deltaOffset: number;
  readonly elapsedMs: number;
  /** So far the columns will move within the next frames. */
  readonly aside: number;
}

const TABULAR_VIEWPORT_MOUNTED_ROW_CAP = 80;
const TABULAR_VIEWPORT_MOUNTED_CELL_CAP = 2000;
const COLUMN_OVERSCAN_PX = 100;
const MAXIMUM_COLUMN_OVERSCAN_PX = 900;
const SCROLL_END_DELAY_MS = 150;
/**
 * Chromium draws nothing further down than 33,554,432 pixels, and from here on not at whole pixels. A longer table shares
 * this room out among its rows.
 */
const MAX_ROWS_SIZE = 8_000_000;

const RESTING: Movement = { deltaOffset: 0, elapsedMs: 16, aside: 0 };
/** One cell is enough to measure by; nobody sees it. */
const FIRST_WINDOW: ShownWindow = {
  rows: { start: 0, end: 1 },
  columns: { start: 0, end: 1 },
  spaceAbove: null,
  isMeasured: false,
};

/** Draws only those rows and columns of a large table that can be seen, and some around them. */
export function useTabularViewport(options: TabularViewportOptions): TabularViewport {
  const { scrollRef, rowCount, rowSize, columnWidths, hasHeader, gutterWidth } = options;
  const { pinnedRow, pinnedColumn } = options;
  const [shown, setShown] = useState(FIRST_WINDOW);
  const offsets = useMemo(() => createTabularOffsets(columnWidths), [columnWidths]);
  const headerSize = hasHeader ? rowSize : 0;
  const place = useRef({ top: 0, left: 0, time: 0 });
  /** Of all rows so many pixels lie above the window. */
  const rowOffset = useRef(0);

  const rowsSize = rowCount * rowSize;
  const isSpread = rowsSize > MAX_ROWS_SIZE;
  /** How many pixels of rows there are for one that can be scrolled. */
  const getPace = (room: number): number => (isSpread ? (rowsSize - room) / (MAX_ROWS_SIZE - room) : 1);

  const update = useStableEventCallback(({ aside, ...movement }: Movement): void => {
    const scroller = scrollRef.current;
    if (!scroller) return;
    const { scrollTop, clientHeight, clientWidth } = scroller;
    const room = Math.max(rowSize, clientHeight - headerSize);
    if (!isSpread) rowOffset.current = scrollTop;
    const offset = rowOffset.current;
    const rows = calculateFixedTabularWindow({
      ...calculateVelocityAwareTabularOverscan({ ...movement, itemSize: rowSize }),
      count: rowCount,
      itemSize: rowSize,
      maximumItems: TABULAR_VIEWPORT_MOUNTED_ROW_CAP - 2, // the header and a row that stays
      scrollOffset: offset,
      viewportSize: room,
    });
    const drawnRows = rows.end - rows.start + 2;
    const columns = calculateVariableTabularWindow({
      offsets,
      maximumItems: Math.max(1, Math.floor(TABULAR_VIEWPORT_MOUNTED_CELL_CAP / drawnRows) - 1),
      overscanSize: Math.max(COLUMN_OVERSCAN_PX, Math.min(aside, MAXIMUM_COLUMN_OVERSCAN_PX)),
      scrollOffset: Math.abs(scroller.scrollLeft), // below zero where the first column is on the right
      viewportSize: Math.max(1, clientWidth - gutterWidth),
    });
    const spaceAbove = isSpread ? Math.max(0, scrollTop + rows.start * rowSize - offset) : null;
    const isMeasured = shown.isMeasured || (clientWidth > 0 && clientHeight > 0);
    const isSame =
      isSameRange(rows, shown.rows) &&
      isSameRange(columns, shown.columns) &&
      spaceAbove === shown.spaceAbove &&
      isMeasured === shown.isMeasured;
    if (!isSame) setShown({ rows, columns, spaceAbove, isMeasured });
  });

  const scroll = useStableEventCallback((): void => {
    const { scrollTop, scrollLeft, clientHeight, scrollHeight } = scrollRef.current!;
    const now = performance.now();
    const { top, left, time } = place.current;
    // A wheel moves rows as far as in any other table, a scroll bar to their share of the whole.
    const isStep = Math.abs(scrollTop - top) < clientHeight && scrollTop > 0;
    const isEnd = scrollTop + clientHeight >= scrollHeight - 1;
    rowOffset.current =
      isStep && !isEnd ? rowOffset.current + scrollTop - top : scrollTop * getPace(clientHeight - headerSize);
    place.current = { top: scrollTop, left: scrollLeft, time: now };
    const elapsedMs = Math.max(1, now - time);
    const aside = (Math.abs(scrollLeft - left) / elapsedMs) * SCROLL_PREDICTION_HORIZON_MS;
    // Before the next frame, or there would be nothing to see in it.
    flushSync(() => update({ deltaOffset: scrollTop - top, elapsedMs, aside }));
  });

  /** The scroll bar shows where the rows are, so that there is always room to scroll on. */
  const settle = useStableEventCallback((): void => {
    const scroller = scrollRef.current;
    if (scroller && isSpread) {
      scroller.scrollTop = rowOffset.current / getPace(scroller.clientHeight - headerSize);
      place.current = { ...place.current, top: scroller.scrollTop };
    }
    update(RESTING);
  });

  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- whatever changes what can be seen
  useLayoutEffect(() => update(RESTING), [update, rowCount, rowSize, offsets, headerSize, gutterWidth]);
  useLayoutEffect(() => {
    const scroller = scrollRef.current;
    if (!scroller) return;
    let end: ReturnType<typeof setTimeout> | undefined;
    const onScroll = (): void => {
      scroll();
      clearTimeout(end);
      end = setTimeout(settle, SCROLL_END_DELAY_MS);
    };
    scroller.addEventListener('scroll', onScroll, { passive: true });
    const observer = new ResizeObserver(() => update(RESTING));
    observer.observe(scroller);
    return () => {
      clearTimeout(end);
      scroller.removeEventListener('scroll', onScroll);
      observer.disconnect();
    };
  }, [scrollRef, scroll, settle, update]);

  function scrollTo(scroller: HTMLElement, offset: number): void {
    if (offset === rowOffset.current) return;
    scroller.scrollTop = offset / getPace(scroller.clientHeight - headerSize);
    rowOffset.current = offset;
    place.current = { ...place.current, top: scroller.scrollTop };
  }
  const scrollRows = useStableEventCallback((count: number): void => {
    if (scrollRef.current) scrollTo(scrollRef.current, rowOffset.current + count * rowSize);
    update(RESTING);
  });
  const getFirstRow = useStableEventCallback(() => Math.floor(rowOffset.current / rowSize));
  const revealCell = useStableEventCallback((row: number, column: number): void => {
    const scroller = scrollRef.current;
    if (!scroller) return;
    const room = scroller.clientHeight - headerSize;
    const offset = fitIn(rowOffset.current, room, row * rowSize, (row + 1) * rowSize);
    const width = scroller.clientWidth - gutterWidth;
    const sign = getComputedStyle(scroller).direction === 'rtl' ? -1 : 1;
    const start = Math.abs(scroller.scrollLeft);
    const scrollLeft = sign * fitIn(start, width, offsets[column] ?? 0, offsets[column + 1] ?? 0);
    if (scrollLeft !== scroller.scrollLeft) scroller.scrollLeft = scrollLeft;
    scrollTo(scroller, offset);
    update(RESTING);
  });

  const { rows, columns, spaceAbove, isMeasured } = shown;
  const rowItems = useMemo(() => {
    const pinned = pinnedRow === null ? [] : [pinnedRow];
    const drawn = (rows.end - rows.start) * rowSize;
    return buildTabularProjectionItems(rowCount, rows, pinned, (start, end) => {
      if (spaceAbove === null) return (end - start) * rowSize;
      if (end === rows.start) return spaceAbove;
      return start === rows.end ? Math.max(0, MAX_ROWS_SIZE - spaceAbove - drawn) : 0;
    });
  }, [rowCount, rows, pinnedRow, rowSize, spaceAbove]);
  const columnItems = useMemo(
    () =>
      buildTabularProjectionItems(
        offsets.length - 1,
        columns,
        pinnedColumn === null ? [] : [pinnedColumn],
        (start, end) => offsets[end]! - offsets[start]!,
      ),
    [offsets, columns, pinnedColumn],
  );
  return { rows, columns, rowItems, columnItems, isMeasured, revealCell, scrollRows, getFirstRow };
}

function isSameRange(one: TabularWindowRange, other: TabularWindowRange): boolean {
  return one.start === other.start && one.end === other.end;
}

/** The nearest scroll position from which all of it can be seen. */
function fitIn(scroll: number, room: number, start: number, end: number): number {
  if (start < scroll) return start;
  return end > scroll + room ? end - room : scroll;
}
