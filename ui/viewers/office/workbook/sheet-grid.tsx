/*
 * Draws one sheet as a table in a scrolling region, with a bar for the chosen cell above it and
 * notes below. Row heights and column widths are summed into offsets, and from these come the rows
 * to draw, the places of frozen cells and the scrolling after a key. Offsets are in unscaled
 * pixels while the table is zoomed, so values from the scroller are divided by the scale, or
 * offsets multiplied by it, before the two meet. The frozen counts are first fitted to the window,
 * and the code after that works with the fitted copy of the sheet. Keys and clicks change the
 * chosen position or the marked range, which the rows get as props.
 */
import {
  memo,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type ClipboardEvent,
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type RefObject,
} from 'react';
import { flushSync } from 'react-dom';
import { useLocalization } from '#localization/localization-provider.tsx';
import {
  useRetainedEditorScroll,
  useRetainedEditorViewState,
} from '../../../documents/models/use-retained-editor-view-state.ts';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import { copyCell } from '../../table-kit/copy-cell.ts';
import { createTabularOffsets } from '../../table-kit/tabular-window.ts';
import {
  createSpreadsheetCellCssStyle,
  createTextMeasure,
  DEFAULT_FONT_SIZE,
  type TextMeasure,
} from './cell-css.ts';
import { spreadsheetColumnLabel } from './cell-reference.ts';
import {
  findMerge,
  findSpreadsheetCellPosition,
  getSpreadsheetNavigationTarget,
  getSpreadsheetRenderRows,
  getSpreadsheetVisibleRowWindow,
  type SpreadsheetRenderCell,
  type SpreadsheetRenderRow,
  type SpreadsheetRowWindow,
} from './grid-model.ts';
import { findCell, useMarkedCells, type MarkedCells } from './marked-cells.ts';
import { createSpreadsheetPreviewNotes } from './preview-notes.ts';
import type {
  SpreadsheetCellPosition,
  SpreadsheetPreviewResult,
  SpreadsheetSheet,
} from './workbook-model.ts';

/**
 * Used for drawing as well as in the sums of reveal and of the frozen offsets. If the drawn header
 * had another size, cells would stop beneath it or leave a gap.
 */
const SPREADSHEET_COLUMN_HEADER_HEIGHT = 32;
const SPREADSHEET_ROW_HEADER_WIDTH = 44;
const SPREADSHEET_OVERSCAN_ROWS = 12;
const PAGE_ROW_HEIGHT = 28;
/** Of the window. */
const MOST_FROZEN = 0.7;
/**
 * On the left and on the right of a cell: a column of 64 pixels leaves 58 for its text.
 */
const CELL_PADDING = 3;
/**
 * 60 rows of 28 pixels, 1680 in all. Stands in for the height of the window until that has been
 * measured, so that the first drawing already has rows.
 */
const UNMEASURED_HEIGHT = 60 * PAGE_ROW_HEIGHT;

interface SheetGridProps {
  readonly workbook: SpreadsheetPreviewResult;
  readonly sheet: SpreadsheetSheet;
}

/** One sheet, with the chosen cell above it and what is missing below. */
export function SheetGrid({ workbook, sheet: whole }: SheetGridProps): ReactNode {
  const { t, formatList } = useLocalization();
  const { rows, columns, merges, displayScale: scale, rightToLeft } = whole;
  const scroller = useRef<HTMLDivElement>(null);
  // Entry n is where row n begins, and the last entry is the size of the whole: heights of 20 and
  // 30 give 0, 20 and 50. So there is one entry more than rows, and position + 1 can be read for
  // the last row too.
  const rowOffsets = useMemo(() => createTabularOffsets(rows.map(({ height }) => height)), [rows]);
  const columnOffsets = useMemo(() => createTabularOffsets(columns.map(({ width }) => width)), [columns]);
  // From here on the frozen counts must be read from this copy, not from the whole sheet, or rows,
  // columns and scrolling would disagree on what is frozen.
  const sheet = useFittingSheet(scroller, whole, rowOffsets, columnOffsets);
  const [chosen, setChosen] = useRetainedEditorViewState<SpreadsheetCellPosition | null>(
    `workbook:cell:${whole.name}`,
    null,
  );
  useRetainedEditorScroll(`workbook:scroll:${whole.name}`, scroller);
  // The choice is kept under the name of the sheet and may come from a workbook that had more rows
  // or columns. One that lies outside now is passed over in favour of the initial selection, since
  // reading its row would fail.
  const isThere = chosen && chosen.rowPosition < rows.length && chosen.columnPosition < columns.length;
  const selection = useMemo(
    () => (isThere ? chosen : findSpreadsheetCellPosition(sheet, sheet.initialSelection)),
    [isThere, chosen, sheet],
  );
  const styles = useMemo(() => workbook.styles.map(createSpreadsheetCellCssStyle), [workbook.styles]);
  const measureText = useMemo(() => createTextMeasure(workbook), [workbook]);
  const { startRow, endRow, topSpacerHeight, bottomSpacerHeight } = useRowWindow(scroller, sheet, rowOffsets);
  // Frozen rows are drawn apart from the window, because they have to be in the table however far
  // it is scrolled.
  const frozenRows = useMemo(() => getSpreadsheetRenderRows(sheet, 0, sheet.frozenRows), [sheet]);
  const windowRows = useMemo(
    () => getSpreadsheetRenderRows(sheet, startRow, endRow),
    [sheet, startRow, endRow],
  );

  const marks = useMarkedCells(sheet, setChosen);

  // Scrolls just as far as needed to show a cell, and not at all in a direction where it can be
  // seen already.
  function reveal({ rowPosition, columnPosition }: SpreadsheetCellPosition): void {
    const { scrollTop, scrollLeft, clientHeight, clientWidth } = scroller.current!;
    const fit = (
      offsets: readonly number[],
      position: number,
      frozen: number,
      header: number,
      scroll: number,
      room: number,
    ): number => {
      // What the header and the frozen part cover. With a scale of 1, a header of 32 and two
      // frozen rows of 28 this is 88. The row at position 5 then goes from 172 to 200; at a scroll
      // of 100 it begins above 188, so the result is 84, which puts it right below the frozen
      // rows.
      const before = (header + offsets[frozen]!) * scale;
      const start = (header + offsets[position]!) * scale;
      const end = (header + offsets[position + 1]!) * scale;
      // A frozen cell is in sight at any scroll, so there is nothing to move for it.
      if (position < frozen) return scroll;
      if (start < scroll + before) return start - before;
      return end > scroll + room ? end - room : scroll;
    };
    const left = fit(
      columnOffsets,
      columnPosition,
      sheet.frozenColumns,
      SPREADSHEET_ROW_HEADER_WIDTH,
      Math.abs(scrollLeft), // below zero where the first column is on the right
      clientWidth,
    );
    // The sums were made with a positive distance from the first column, so the sign is put back
    // for a sheet that runs from right to left.
    scroller.current!.scrollTo({
      top: fit(
        rowOffsets,
        rowPosition,
        sheet.frozenRows,
        SPREADSHEET_COLUMN_HEADER_HEIGHT,
        scrollTop,
        clientHeight,
      ),
      left: rightToLeft ? -left : left,
    });
  }

  // Keys that lead nowhere are left to the browser: preventDefault is called once it is clear that
  // the grid takes the key.
  function onKeyDown(event: KeyboardEvent): void {
    if (!selection || event.altKey) return;
    if (event.ctrlKey || event.metaKey) {
      if (event.key.toLowerCase() !== 'a') return;
      event.preventDefault();
      // Marks by position, from the first row to the last, so rows that are not drawn at the
      // moment belong to the range too. The chosen cell stays as it is.
      marks.mark(
        { rowPosition: 0, columnPosition: 0 },
        { rowPosition: rows.length - 1, columnPosition: columns.length - 1 },
      );
      return;
    }
    // A page is what fits into the window at the scale of the sheet: 400 pixels at a scale of 0.5
    // are 800 of the sheet, or 28 rows. A height of 0 counts as ten rows.
    const { clientHeight } = scroller.current!;
    const target = getSpreadsheetNavigationTarget({
      key: findKey(event, rightToLeft),
      selection,
      rowCount: rows.length,
      columnCount: columns.length,
      pageRows: Math.floor((clientHeight / scale || 10 * PAGE_ROW_HEIGHT) / PAGE_ROW_HEIGHT),
      merges,
    });
    if (!target) return;
    // At the end of a row the key leads on to what follows the sheet.
    if (event.key === 'Tab' && target.columnPosition === selection.columnPosition) return;
    event.preventDefault();
    getSelection()?.empty(); // of words in the former cell, which would be copied in place of this one
    // The marked range goes away before the selection moves; otherwise a copy would still take the
    // range, which comes before the chosen cell in onCopy.
    marks.unmark();
    setChosen(target);
    reveal(target);
  }

  function onClick(event: MouseEvent): void {
    const cell = findCell(event);
    if (!cell) return;
    // With Shift the chosen cell stays where it is and serves as the fixed corner, so a further
    // click with Shift marks anew from the same cell.
    if (event.shiftKey && selection) marks.mark(selection, cell);
    else setChosen(cell);
    // The keys are heard on the scroller, so it needs the focus. Without preventScroll the browser
    // might move the page to bring the region into sight.
    scroller.current!.focus({ preventScroll: true });
  }

  function onCopy(event: ClipboardEvent): void {
    // A marked range comes first; the chosen cell is copied if there was none to take.
    if (marks.copy(event)) event.preventDefault();
    else if (selection) copyCell(event, readCell(sheet, selection).value);
  }

  // A row gets the selection if it may show it, and null otherwise, so that moving the selection
  // leaves the memoized rows elsewhere alone. Merged rows get it in any case, because the selected
  // cell can begin in another row.
  const drawRow = (row: SpreadsheetRenderRow): ReactNode => (
    <SheetRow
      key={row.rowPosition}
      row={row}
      sheet={sheet}
      styles={styles}
      top={row.rowPosition < sheet.frozenRows ? rowOffsets[row.rowPosition]! : null}
      columnOffsets={columnOffsets}
      measureText={measureText}
      selection={row.isMerged || row.rowPosition === selection?.rowPosition ? selection : null}
      marked={marks.marked}
    />
  );
  const notes = createSpreadsheetPreviewNotes(workbook, sheet, t, formatList);
  return (
    <>
      <FormulaBar sheet={sheet} selection={selection} />
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- they move the selection */}
      <div
        ref={scroller}
        className="office-workbook__grid"
        role="region"
        aria-label={sheet.name}
        tabIndex={0}
        dir={rightToLeft ? 'rtl' : 'ltr'}
        data-mv-scrollbar="content"
        data-marked={marks.marked !== null || undefined}
        onKeyDown={onKeyDown}
        onClick={onClick}
        onPointerDown={marks.onPointerDown}
        onPointerOver={marks.onPointerOver}
        onCopy={onCopy}
      >
        <table
          // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-to-interactive-role -- a cell can be selected
          role="grid"
          aria-readonly
          aria-multiselectable
          aria-rowcount={rows.length + 1}
          aria-colcount={columns.length + 1}
          data-display-scale={scale}
          data-show-grid-lines={sheet.showGridLines}
          style={{ zoom: scale, width: SPREADSHEET_ROW_HEADER_WIDTH + columnOffsets.at(-1)! }}
        >
          <caption className="mv-visually-hidden">{sheet.name}</caption>
          <colgroup>
            <col style={{ width: SPREADSHEET_ROW_HEADER_WIDTH }} />
            {columns.map(({ columnIndex, width }) => (
              <col key={columnIndex} style={{ width }} />
            ))}
          </colgroup>
          <thead>
            <tr style={{ height: SPREADSHEET_COLUMN_HEADER_HEIGHT }}>
              <th aria-hidden />
              {columns.map(({ columnIndex }, position) => (
                <th
                  key={columnIndex}
                  scope="col"
                  aria-colindex={position + 2}
                  data-selected={position === selection?.columnPosition || undefined}
                  {...freezeColumn(position, sheet, columnOffsets)}
                >
                  {spreadsheetColumnLabel(columnIndex)}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {frozenRows.map(drawRow)}
            <Spacer height={topSpacerHeight} span={columns.length + 1} />
            {windowRows.map(drawRow)}
            <Spacer height={bottomSpacerHeight} span={columns.length + 1} />
          </tbody>
        </table>
      </div>
      {notes.length > 0 && (
        <p className="office-workbook__note" role="note">
          {notes.join(' ')}
        </p>
      )}
    </>
  );
}

/**
 * Translates keys into the order of the columns. Shift and Tab go back one column in both writing
 * directions, which is why that is settled before the arrows are swapped. In a sheet from right to
 * left the next column is on the left, so ArrowLeft becomes ArrowRight.
 */
function findKey({ key, shiftKey }: KeyboardEvent, rightToLeft: boolean): string {
  if (key === 'Tab') return shiftKey ? 'ArrowLeft' : key;
  if (!rightToLeft) return key;
  return { ArrowLeft: 'ArrowRight', ArrowRight: 'ArrowLeft' }[key] ?? key;
}

/** In a small window the frozen part would leave no room for the others, which nobody could read then. */
function useFittingSheet(
  scroller: RefObject<HTMLElement | null>,
  sheet: SpreadsheetSheet,
  rowOffsets: readonly number[],
  columnOffsets: readonly number[],
): SpreadsheetSheet {
  // Begins with everything frozen; the layout effect below corrects this before the browser
  // paints.
  const [fits, setFits] = useState({ rows: true, columns: true });
  const { displayScale: scale, frozenRows, frozenColumns } = sheet;
  const measure = useStableEventCallback((): void => {
    const { clientWidth, clientHeight } = scroller.current!;
    // A room of 0 means that there is no layout to judge by, and changes nothing. Otherwise, at a
    // scale of 1, frozen rows of 300 pixels in a window of 400 are too many, as 0.7 of it is 280.
    // The headers are not counted.
    const isFine = (size: number, room: number) => room === 0 || size * scale <= MOST_FROZEN * room;
    const next = {
      rows: isFine(rowOffsets[frozenRows]!, clientHeight),
      columns: isFine(columnOffsets[frozenColumns]!, clientWidth),
    };
    // The object is new at each measurement, so its fields are compared; setting it regardless
    // would draw the grid again for every resize.
    if (next.rows !== fits.rows || next.columns !== fits.columns) setFits(next);
  });
  // Another sheet can have other frozen sizes while the element keeps its own, and then the
  // observer below would not report anything.
  useLayoutEffect(measure, [measure, sheet]);
  useLayoutEffect(() => {
    const observer = new ResizeObserver(measure);
    observer.observe(scroller.current!);
    return () => observer.disconnect();
  }, [scroller, measure]);
  // Rows and columns are judged apart, so one can stay frozen without the other. The copy must
  // keep its identity as long as nothing changes: SheetRow compares the sheet by reference, and
  // the lists of rows are memoized by it.
  return useMemo(
    () => ({
      ...sheet,
      frozenRows: fits.rows ? frozenRows : 0,
      frozenColumns: fits.columns ? frozenColumns : 0,
    }),
    [sheet, fits, frozenRows, frozenColumns],
  );
}

/** The rows that can be seen, and some around them. */
function useRowWindow(
  scroller: RefObject<HTMLElement | null>,
  { frozenRows, displayScale }: SpreadsheetSheet,
  rowOffsets: readonly number[],
): SpreadsheetRowWindow {
  // Both are in unscaled pixels, like the offsets. They are those of the last change of the
  // window, not of the last scroll event.
  const [{ scrollTop, viewportHeight }, setViewport] = useState({ scrollTop: 0, viewportHeight: 0 });
  const findWindow = (top: number, height: number): SpreadsheetRowWindow =>
    getSpreadsheetVisibleRowWindow({
      rowOffsets,
      scrollTop: top,
      viewportHeight: height || UNMEASURED_HEIGHT,
      frozenRows,
      overscanRows: SPREADSHEET_OVERSCAN_ROWS,
    });
  // Worked out at each rendering, so other offsets or another frozen count take effect without
  // waiting for a scroll.
  const shown = findWindow(scrollTop, viewportHeight);
  const measure = useStableEventCallback((): void => {
    const { scrollTop: top, clientHeight } = scroller.current!;
    // At a scale of 0.5 a row of 28 pixels takes 14 on the screen, so a scroll of 1400 is 2800 in
    // the offsets, where row 100 begins.
    const next = { scrollTop: top / displayScale, viewportHeight: clientHeight / displayScale };
    const { startRow, endRow } = findWindow(next.scrollTop, next.viewportHeight);
    // Most scrolling stays within the overscan rows and changes neither end of the window, so
    // nothing is drawn for it.
    if (startRow !== shown.startRow || endRow !== shown.endRow) setViewport(next);
  });
  useLayoutEffect(() => {
    const element = scroller.current!;
    // Before the next frame, or there would be nothing to see in it.
    const onScroll = (): void => flushSync(measure);
    element.addEventListener('scroll', onScroll, { passive: true });
    // An observer also reports when it starts to observe, which gives the first real height in
    // place of the assumed one.
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => {
      element.removeEventListener('scroll', onScroll);
      observer.disconnect();
    };
  }, [scroller, measure]);
  return shown;
}

/**
 * The position must lie within the sheet. Any place inside a merge yields the merge itself, as
 * that is a cell with its own value and formula; a column without an entry reads as empty.
 */
function readCell({ rows, merges }: SpreadsheetSheet, place: SpreadsheetCellPosition) {
  const { rowPosition, columnPosition: column } = place;
  const { values, formulas } = rows[rowPosition]!;
  const merge = findMerge(merges, rowPosition, column);
  return merge ?? { value: values[column] ?? '', formula: formulas[column] ?? null };
}

function FormulaBar({
  sheet,
  selection,
}: {
  readonly sheet: SpreadsheetSheet;
  readonly selection: SpreadsheetCellPosition | null;
}): ReactNode {
  const { t } = useLocalization();
  const label = t('editor.office.formulaBar');
  const { rows, columns } = sheet;
  // The address is made of indexes, not positions, to agree with the file. If the fourth row is
  // hidden, the row at position 3 has the index 4 and is called 5.
  const address = selection
    ? `${spreadsheetColumnLabel(columns[selection.columnPosition]!.columnIndex)}${rows[selection.rowPosition]!.rowIndex + 1}`
    : '';
  const { value, formula } = selection ? readCell(sheet, selection) : { value: '', formula: null };
  return (
    <div className="office-workbook__formula" role="group" aria-label={label} aria-live="polite">
      <output aria-label={`${label}: ${address}`}>{address}</output>
      <span aria-hidden>ƒx</span>
      <output dir="auto">{formula === null ? value : `=${formula}`}</output>
    </div>
  );
}

/**
 * Takes the room of the rows that are not drawn, so that the length of the scroll bar and the
 * offsets stay right. A height of 0 yields no row at all.
 */
function Spacer({ height, span }: { readonly height: number; readonly span: number }): ReactNode {
  return (
    height > 0 && (
      <tr aria-hidden data-spacer>
        <td aria-hidden colSpan={span} style={{ height }} />
      </tr>
    )
  );
}

interface SheetRowProps {
  readonly row: SpreadsheetRenderRow;
  readonly sheet: SpreadsheetSheet;
  readonly styles: readonly CSSProperties[];
  /** Where it stays while the others move; null for the others. */
  readonly top: number | null;
  readonly columnOffsets: readonly number[];
  readonly measureText: TextMeasure;
  /** Null where it is surely in another row. */
  readonly selection: SpreadsheetCellPosition | null;
  /**
   * Both ends belong to the range; null while nothing is marked.
   */
  readonly marked: MarkedCells | null;
}

/**
 * A row is drawn again if one of the compared props is another object. The top and the column
 * offsets are not compared, as they follow from the sheet. Merged rows are drawn each time. A new
 * prop that does not follow from the compared ones has to be added below, or rows would keep its
 * old value.
 */
const SheetRow = memo(
  function SheetRow({
    row,
    sheet,
    styles,
    top,
    columnOffsets,
    measureText,
    selection,
    marked,
  }: SheetRowProps) {
    const { formatNumber } = useLocalization();
    const { rowPosition, cells } = row;
    // Indexes for assistive technology count from 1 and include the headers, so position 0 has the
    // index 2. They have to be given because a part of the rows is missing from the table.
    return (
      <tr
        aria-rowindex={rowPosition + 2}
        data-frozen-row={top !== null || undefined}
        style={
          {
            '--office-sheet-row-height': `${sheet.rows[rowPosition]!.height}px`,
            ...(top !== null && {
              '--office-sheet-frozen-top': `${SPREADSHEET_COLUMN_HEADER_HEIGHT + top}px`,
            }),
          } as CSSProperties
        }
      >
        <th scope="row" aria-colindex={1} data-selected={rowPosition === selection?.rowPosition || undefined}>
          {formatNumber(sheet.rows[rowPosition]!.rowIndex + 1)}
        </th>
        {cells.map((cell, index) => {
          // Selection and marks are compared with the position that the cell itself carries, not
          // with that of the row being drawn. The data attributes carry the same position.
          const { rowPosition: ownRow, columnPosition, value, kind, styleId, colSpan, rowSpan } = cell;
          const fitted = fitText(cells, index, sheet, styles[styleId]!, columnOffsets, measureText);
          const frozen = freezeColumn(columnPosition, sheet, columnOffsets);
          const isSelected = ownRow === selection?.rowPosition && columnPosition === selection.columnPosition;
          const isMarked =
            marked !== null &&
            isBetween(marked.startRow, ownRow, marked.endRow) &&
            isBetween(marked.startColumn, columnPosition, marked.endColumn);
          return (
            <td
              key={columnPosition}
              colSpan={colSpan > 1 ? colSpan : undefined}
              rowSpan={rowSpan > 1 ? rowSpan : undefined}
              aria-colindex={columnPosition + 2}
              aria-selected={isSelected || isMarked || undefined}
              data-cell-kind={kind}
              data-row-position={ownRow}
              data-column-position={columnPosition}
              data-selected={isSelected || undefined}
              data-marked={isMarked || undefined}
              data-clipped={fitted !== null || undefined}
              {...frozen}
              style={{ ...styles[styleId], ...frozen.style }}
              title={value || undefined}
            >
              {fitted ? <span style={fitted.style}>{fitted.text}</span> : value}
            </td>
          );
        })}
      </tr>
    );
  },
  (before, after) =>
    !before.row.isMerged &&
    !after.row.isMerged &&
    before.sheet === after.sheet &&
    before.row.rowPosition === after.row.rowPosition &&
    before.selection === after.selection &&
    before.marked === after.marked &&
    before.styles === after.styles,
);

const isBetween = (start: number, position: number, end: number) => start <= position && position <= end;

/** Of a letter, when a line has the height 1. */
const LETTER_WIDTH = 0.6;
/** Numbers in still smaller letters can't be read. */
const LEAST_SHARE = 0.65;
/** Some systems round the widths of small letters. */
const SCALING_SLACK = 0.97;

/**
 * What stands in a cell whose text may not fit. Null where it surely fits, as nearly all do: cells without a box of their
 * own are drawn twice as fast.
 */
function fitText(
  cells: readonly SpreadsheetRenderCell[],
  index: number,
  { rows, rightToLeft }: SpreadsheetSheet,
  style: CSSProperties,
  columnOffsets: readonly number[],
  measureText: TextMeasure,
): { readonly text: string; readonly style?: CSSProperties } | null {
  const { rowPosition, columnPosition, colSpan, rowSpan, kind, value } = cells[index]!;
  const { fontSize, whiteSpace, textAlign } = style;
  const size = Number(fontSize ?? DEFAULT_FONT_SIZE);
  const getEnd = (cell: SpreadsheetRenderCell) => columnOffsets[cell.columnPosition + cell.colSpan]!;
  const end = getEnd(cells[index]!);
  const room = end - columnOffsets[columnPosition]! - 2 * CELL_PADDING;
  // A cheap estimate, to spare most cells a measurement. Eleven Latin letters at 14 pixels count
  // as 92.4, too much for a room of 58. A single character from the wide range makes all of them
  // count in full, which at worst gives a box to a text that would have fitted.
  const isLong = value.length * size * (/[\u1100-\uffe6]/.test(value) ? 1 : LETTER_WIDTH) > room;
  // A line is taken to need 1.25 times its letter size: letters of 16 pixels just fit into a row
  // of 20.
  const isHigh = value.includes('\n') || size * 1.25 > rows[rowPosition]!.height;
  if (value === '' || (!isLong && !isHigh)) return null;

  // A number of which some digits are missing would be another one.
  if (kind === 'number' || kind === 'date') {
    // The part of the text that fits, now really measured. A room of 58 for a text of 80 gives
    // 0.725, and with the slack about 0.70.
    const share = (room / measureText(value, style)) * SCALING_SLACK;
    if (share >= 1 && !isHigh) return null;
    // Ten characters at a share of 0.70 leave room for 7. Dates are not rounded, as their digits
    // are no decimals.
    const rounded = share < 1 && kind === 'number' && roundToFit(value, Math.floor(value.length * share));
    if (rounded) return { text: rounded };
    // As many signs as the room holds by the estimate: 58 pixels at a letter size of 14 take 6.
    if (share < LEAST_SHARE) return { text: '#'.repeat(Math.floor(room / (LETTER_WIDTH * size))) };
    // Reached with a share of at least 0.65, or by a number that is merely too high for its row;
    // the latter keeps its size, since the factor stops at 1.
    return { text: value, style: { fontSize: size * Math.min(1, share) } };
  }
  // A long text goes on over the empty cells beside it.
  const isPlain = kind === 'text' && whiteSpace === undefined && colSpan * rowSpan === 1;
  const startSide = rightToLeft ? 'right' : 'left';
  // The text must begin at the side where the row begins, and its script must run the way of the
  // sheet. Otherwise it would grow away from the empty cells that follow, so it stays in its own
  // cell.
  const isAtStart = /[\u0590-\u08ff]/.test(value) === rightToLeft && (textAlign ?? startSide) === startSide;
  if (!isPlain || !isAtStart) return { text: value };
  // Moves on until a cell has a value, is merged, or the row ends.
  let last = index;
  while (cells[last + 1]?.value === '' && cells[last + 1]!.colSpan * cells[last + 1]!.rowSpan === 1)
    last += 1;
  // Zero or negative. With columns of 64 pixels, a text in the first and two empty cells after it,
  // this is 64 - 192 = -128, so the box reaches 128 pixels past its cell.
  return { text: value, style: { [rightToLeft ? 'left' : 'right']: end - getEnd(cells[last]!) } };
}

/**
 * As office programs show a number without a format of its own: with as many decimals as there is room for. Null if that
 * is no way to write this one.
 */
function roundToFit(value: string, length: number): string | null {
  // Takes plain numbers with four decimals or more. Anything else, such as one with an exponent or
  // with grouped digits, leaves whole empty and ends in null.
  const [, whole = '', point = '', decimals = ''] = /^(-?\d+)([.,])(\d{4,})$/.exec(value) ?? [];
  if (whole === '' || whole.length > length) return null;
  // The sign and the separator take up room as well. For 17,12849737161 and a length of 8 there
  // are 8 - 2 - 1 = 5 places, which gives 17.12850 and, without the last zero, 17,1285.
  const places = Math.max(0, length - whole.length - point.length);
  const rounded = Number(Number(`${whole}.${decimals}`).toFixed(places));
  // A small number that would be rounded to 0 is refused, as it would read as nothing; the caller
  // then shrinks it or fills the cell with signs.
  return rounded === 0 ? null : String(rounded).replace('.', point);
}

/**
 * Attributes for a header or a body cell, none if its column moves with the rest. The distance
 * includes the row header: after a first column of 64 pixels the second one stays at 44 + 64 =
 * 108.
 */
function freezeColumn(position: number, sheet: SpreadsheetSheet, columnOffsets: readonly number[]) {
  if (position >= sheet.frozenColumns) return {};
  const left = SPREADSHEET_ROW_HEADER_WIDTH + columnOffsets[position]!;
  return {
    'data-frozen-column': true,
    style: { '--office-sheet-frozen-left': `${left}px` } as CSSProperties,
  };
}
