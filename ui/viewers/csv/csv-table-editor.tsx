/*
 * Draws a delimited text as a table of text fields, in which rows and columns out of view are
 * replaced by gaps of the same size. The model holds the cells, and each render works on one
 * snapshot of it, the state. Typing, undo and the structure buttons call the model first; if it
 * reports a change, reportEdit follows, and then the focus moves where needed. Events of the cells
 * are caught on the table or the scroll container, and the cell is found again through data
 * attributes of its field. Row indices count the header as row 0, while the viewport counts from
 * the first row below it, so headerRows converts between the two.
 */
import {
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type ClipboardEvent,
  type FocusEvent,
  type FormEvent,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
} from 'react';
import { flushSync } from 'react-dom';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useCssPixelCustomProperty } from '../../appearance/css-pixel-custom-property.ts';
import { moveHistoryInField, readFieldText, showFieldText } from '../../kit/controls/field-text.ts';
import { ESCAPED_MS, stepOut } from '../../kit/controls/step-out.ts';
import { useEditorPaneMenuContributionPublisher } from '../pane-menu/editor-pane-menu-contribution.tsx';
import type { EditorViewItem } from '../pane-menu/editor-view-items.tsx';
import type { DocumentNavigationPort } from '../../documents/links/document-navigation.ts';
import { useRetainedEditorScroll } from '../../documents/models/use-retained-editor-view-state.ts';
import { useMadeFor } from '../../kit/hooks/use-made-for.ts';
import { useStoreState } from '../../kit/hooks/use-store-state.ts';
import { ConflictMarkerBanner } from '../conflicts/conflict-marker-banner.tsx';
import { useRegisterEditorFindAdapter } from '../find/editor-find-context.tsx';
import { useCsvFindAdapter } from './use-csv-find-adapter.ts';
import { EDITABLE_TABLE_COLUMN_MIN_WIDTH } from '../table-kit/column-widths.ts';
import { useTabularViewport } from '../table-kit/use-tabular-viewport.ts';
import { CsvColumnLayoutModel } from './column-layout-model.ts';
import { openCsvReference } from './csv-cell-reference.tsx';
import type { CsvModelTransactionResult } from './csv-document-model.ts';
import { CsvRow, type CsvRowLayout } from './csv-row.tsx';
import { CsvTableControls } from './csv-table-controls.tsx';
import './csv-table-editor.css';
import { CsvTableResizeControl } from './csv-table-resize-control.tsx';
import { CsvViewSettings } from './csv-view-settings.tsx';
import { stringifyDelimitedText } from './delimited-text.ts';
import { createNumericColumns } from './numeric-columns.ts';
import type { CsvTableExpansion } from './table-expansion.ts';
import type { CsvTableFocusTarget } from './table-operations.ts';
import { useActiveCell, useCellFocus } from './use-cell-focus.ts';
import { useCsvDocument, type CsvDocumentProps } from './use-csv-document.ts';
import { useCsvViewSettings } from './use-csv-view-settings.ts';

export interface CsvTableEditorProps extends CsvDocumentProps {
  readonly nodeName: string;
  readonly readOnly: boolean;
  /**
   * With null, no cell text counts as a reference, and Ctrl or Cmd with a click does nothing here.
   */
  readonly documentNavigation: DocumentNavigationPort | null;
  /**
   * Gets the current items after they change, and an empty list when the editor goes away, so the
   * receiver keeps no items of a closed table.
   */
  readonly onViewItemsChange: (items: readonly EditorViewItem[]) => void;
}

const ROW_SIZE = 31;
const GUTTER_WIDTH = 48;
const DIGIT_WIDTH = 8;
/** In a cell. */
const SPACE_ABOVE_TEXT = 6;

/** Shows a text of cells as a table, of which it draws only what can be seen. */
export function CsvTableEditor(props: CsvTableEditorProps): ReactNode {
  const { documentPath, nodeName, readOnly, onViewItemsChange } = props;
  const { t } = useLocalization();
  // The state is the snapshot of this render, and the handlers below close over it. After a change
  // to the model they must ask getSnapshot for the new cells, while rows and columns still hold
  // the old ones.
  const { model, state, reportEdit } = useCsvDocument(props);
  const { rows, columns } = state;
  const scrollRef = useRef<HTMLDivElement>(null);
  const surfaceRef = useRef<HTMLDivElement>(null);
  const tableRef = useRef<HTMLTableElement>(null);
  const rowSize = useCssPixelCustomProperty(scrollRef, '--mv-editable-table-row-min-height', ROW_SIZE);
  const usualGutter = useCssPixelCustomProperty(scrollRef, '--csv-table-record-index-width', GUTTER_WIDTH);
  // Widens the gutter for long tables: one DIGIT_WIDTH for each digit of the row count, and two
  // more as space around them. With a usual gutter of 48, 9999 rows need 4 * 8 + 16 = 48 and fit,
  // but 10000 rows need 5 * 8 + 16 = 56.
  const gutterSize = Math.max(usualGutter, String(rows.length).length * DIGIT_WIDTH + 2 * DIGIT_WIDTH);
  const columnLayout = useMadeFor([model], () => new CsvColumnLayoutModel(model, documentPath));
  // The layout is made for a model, not for a path. A document that gets another path while its
  // model stays hands the new path on here.
  useLayoutEffect(() => columnLayout.moveTo(documentPath), [columnLayout, documentPath]);
  const widths = useStoreState(columnLayout);
  const { hasHeader, hasRowNumbers, items } = useCsvViewSettings(documentPath, state, {
    fitToViewport() {
      // What the surface holds besides the columns, such as the row numbers, must not be given
      // away to the columns. If the surface is 700 wide and the columns are 600, then 100 lie
      // beside them, and a scroll container of 1000 leaves 900 for the columns.
      const beside = surfaceRef.current!.offsetWidth - widths.reduce((sum, width) => sum + width, 0);
      columnLayout.fitToViewport(scrollRef.current!.clientWidth - beside);
    },
    resetColumnWidths: columnLayout.resetColumnWidths,
  });
  const hasPaneMenu = useEditorPaneMenuContributionPublisher() !== null;
  useLayoutEffect(() => {
    onViewItemsChange(items);
    return () => onViewItemsChange([]);
  }, [items, onViewItemsChange]);
  // Both a count and an offset: subtracted from an index into rows it gives the index among the
  // data rows, and added it leads back.
  const headerRows = hasHeader ? 1 : 0;

  const active = useActiveCell(model, state);
  const { place: activePlace } = active;
  // The header is drawn apart from the viewport's rows, so an active cell in it needs no pinned
  // row and no scroll padding for a header above it.
  const isInHeader = activePlace !== null && activePlace.rowIndex < headerRows;
  useRetainedEditorScroll('csv:scroll', scrollRef); // first: what is seen there is drawn at once
  // Gets counts and indices without the header: with one, row 5 of rows is row 4 here. The active
  // cell is pinned, since its field holds the focus and would lose it if it were no longer drawn
  // after scrolling.
  const viewport = useTabularViewport({
    scrollRef,
    rowCount: rows.length - headerRows,
    rowSize,
    columnWidths: widths,
    hasHeader,
    gutterWidth: hasRowNumbers ? gutterSize : 0,
    pinnedRow: activePlace && activePlace.rowIndex >= headerRows ? activePlace.rowIndex - headerRows : null,
    pinnedColumn: activePlace && activePlace.columnIndex,
  });
  // Whether to show the notice that the cell was taken away. The focus hook sets it; focus in a
  // cell or an undo or redo clears it.
  const [isCellTaken, setCellTaken] = useState(false);
  const focusCell = useCellFocus({
    scrollRef,
    tableRef,
    state,
    active,
    viewport,
    headerRows,
    onCellTaken: () => setCellTaken(true),
  });
  // The rows and columns that a drag of the resize control would add, for the outline drawn
  // meanwhile. Null draws none.
  const [expansion, setExpansion] = useState<CsvTableExpansion | null>(null);

  // A null match leads back to the active cell, or to the first cell if there is none. Without
  // focus, the cell is just scrolled into view; a match in the header would be row -1 for the
  // viewport, hence the lower bound of 0.
  const find = useCsvFindAdapter(state, tableRef, (match, focus) => {
    const cell = match ?? active.place ?? { rowIndex: 0, columnIndex: 0 }; // where somebody was before the search
    if (focus) focusCell(cell, match === null);
    else viewport.revealCell(Math.max(0, cell.rowIndex - headerRows), cell.columnIndex);
  });
  useRegisterEditorFindAdapter(find.adapter);

  // The common end of the structure changes. An edit is reported before the focus moves, and the
  // two are independent: a result may name a cell to focus without having changed anything, or the
  // reverse.
  function finish({ changed, focus }: CsvModelTransactionResult, isReturn = true): void {
    if (changed) reportEdit();
    if (focus) focusCell(focus, isReturn);
  }

  // One row whose source starts with seven such signs is enough to show the banner. The search
  // runs through all rows, so it is repeated only when the list of rows is another one.
  const mayConflict = useMemo(() => rows.some(({ source }) => source.startsWith('<<<<<<<')), [rows]);
  function settleConflict(text: string): void {
    if (!model.chooseContent(text)) return;
    reportEdit();
    scrollRef.current!.focus({ preventScroll: true }); // the button goes away
  }

  function onInput({ target }: FormEvent): void {
    const field = target as HTMLTextAreaElement;
    const { rowIndex, columnIndex } = readPlace(field);
    // A row may have fewer cells than the table has columns; a missing cell reads as empty text.
    const text = rows[rowIndex]?.cells[columnIndex] ?? '';
    hasTyped.current = true;
    // The field has already taken the input when this runs. If the model does not accept it, the
    // field is set back to the text of the snapshot, or it would show something the document does
    // not contain.
    if (model.setCell(rowIndex, columnIndex, readFieldText(field, text))) reportEdit();
    else showFieldText(field, text);
  }

  function onFocus({ target }: FocusEvent): void {
    // Focus events of everything inside the table arrive here, but only the fields of cells carry
    // a place that can be read.
    if (!(target instanceof HTMLTextAreaElement)) return;
    active.activate(readPlace(target));
    setCellTaken(false);
    hasTyped.current = false;
  }

  const { documentNavigation: navigation } = props;
  // Kept stable because it is part of the row layout below: a new function in each render would
  // also make a new layout each time.
  const findReference = useCallback(
    (cell: string) => navigation?.resolveReference(documentPath, cell) ?? null,
    [navigation, documentPath],
  );
  /** With Ctrl or Cmd and a click or Enter. */
  function openReference(event: MouseEvent | KeyboardEvent): void {
    const { target, ctrlKey, metaKey, altKey, shiftKey } = event;
    if (!(target instanceof HTMLTextAreaElement) || !(ctrlKey || metaKey) || altKey || shiftKey) return;
    const { rowIndex, columnIndex } = readPlace(target);
    // Names in the header do not count as references, even if their text would resolve to one.
    const reference = rowIndex < headerRows ? null : findReference(rows[rowIndex]?.cells[columnIndex] ?? '');
    // The event is stopped only after it is certain that something can be opened. Otherwise a
    // click with Ctrl or Cmd keeps its usual effect in the field.
    if (!navigation || !reference || !navigation.canOpenReference(reference)) return;
    event.preventDefault();
    event.stopPropagation();
    openCsvReference(navigation, reference);
  }

  /** Whoever takes back the row or the column in which they are writes on in the cell before it. */
  function leaveTakenCell({ rowIndex, columnIndex }: CsvTableFocusTarget, next: typeof state): void {
    // The index before a lost one, limited to what is left. Index 5 with 5 remaining gives 4,
    // index 7 with 3 remaining gives 2, and index 0 stays 0.
    const before = (index: number, length: number): number => Math.max(0, Math.min(index, length) - 1);
    const lastColumn = next.columns.length - 1;
    // Compares ids and not indices, since another row may now stand at the old index. A lost row
    // leads to the last cell of the row before it; a lost column leads to its neighbour in the
    // same row. If both are still there, the focus is left alone.
    if (!next.rows.some(({ id }) => id === rows[rowIndex]!.id)) {
      focusCell({ rowIndex: before(rowIndex, next.rows.length), columnIndex: lastColumn }, true);
    } else if (!next.columns.includes(columns[columnIndex]!)) {
      focusCell({ rowIndex, columnIndex: before(columnIndex, next.columns.length) }, true);
    }
  }

  /**
   * After Escape, Tab leaves the table, and not only its cell. But the first Escape after a letter means what was typed, as
   * in other tables.
   */
  const escapedAt = useRef(-Infinity);
  // Set by input, and cleared by Escape or by focus in a cell.
  const hasTyped = useRef(false);
  function onKeyDown(event: KeyboardEvent): void {
    // While an input method composes a character, its keys, such as Enter or Escape, belong to it
    // and not to the table.
    if (event.nativeEvent.isComposing || event.altKey) return;
    const { shiftKey, timeStamp } = event;
    const key = event.key.toLowerCase();
    // Must be read before the next line, which overwrites the time of the Escape with that of this
    // key.
    const isLeaving = key === 'tab' && timeStamp - escapedAt.current < ESCAPED_MS;
    // Any key but Shift ends the wait for Tab; Shift is let through so that Shift+Tab works after
    // Escape too. With typed text, the first Escape stores no time and clears hasTyped one line
    // later, so a second Escape is the one that arms Tab.
    if (key !== 'shift') escapedAt.current = key === 'escape' && !hasTyped.current ? timeStamp : -Infinity;
    if (key === 'escape') hasTyped.current = false;
    const isCommand = event.ctrlKey || event.metaKey;
    if (isLeaving) {
      stepOut(scrollRef.current!, shiftKey);
    } else if (isCommand && (key === 'z' || key === 'y')) {
      event.preventDefault();
      const move = (): void => {
        // Y and Shift+Z redo, plain Z undoes. If the history has nothing to give, neither an edit
        // is reported nor the view moved.
        if (!(key === 'y' || shiftKey ? model.redo() : model.undo())) return;
        reportEdit();
        const next = model.getSnapshot();
        // The same list of columns means that the change lies in the rows, so the first differing
        // row can be looked for and shown.
        if (next.columns === columns) {
          // What others have written may be far away, and nobody should take it back unseen.
          const changed = next.rows.findIndex((row, index) => row !== rows[index]);
          // No differing row means that rows were removed at the end. If 10 rows become 9 and
          // those 9 are the same objects, the search gives -1 and row 8, the new last one, is
          // shown.
          const rowIndex = changed < 0 ? next.rows.length - 1 : changed;
          viewport.revealCell(Math.max(0, rowIndex - headerRows), activePlace?.columnIndex ?? 0);
        }
        if (activePlace) leaveTakenCell(activePlace, next);
      };
      if (event.target instanceof HTMLTextAreaElement) {
        moveHistoryInField(event.target, move);
      } else {
        // The focus goes back to the cell before the history moves, so that leaveTakenCell can
        // still send it elsewhere if that cell disappears.
        if (activePlace) focusCell(activePlace, true); // Tab has led out of it
        move();
      }
      setCellTaken(false); // it may be there again
    } else if (key === 'enter' && event.target instanceof HTMLTextAreaElement) {
      openReference(event);
      event.preventDefault(); // it would break the line
    } else if (key === 'tab' && !isCommand && event.target instanceof HTMLTextAreaElement) {
      const { rowIndex, columnIndex } = readPlace(event.target);
      // Numbers the cells row by row, so that one step crosses the ends of rows. In 3 columns, Tab
      // from row 1, column 2 gives 1 * 3 + 2 + 1 = 6, which is row 2, column 0. The browser's own
      // Tab would miss cells that are not drawn.
      const place = rowIndex * columns.length + columnIndex + (shiftKey ? -1 : 1);
      if (place < 0 || place >= rows.length * columns.length) return; // on to what lies around the table
      event.preventDefault();
      focusCell({ rowIndex: Math.floor(place / columns.length), columnIndex: place % columns.length });
    }
  }

  /** Tab leads from the last cell to the buttons for rows and columns. Whoever writes on there means the next row. */
  function writeOn({ key, ctrlKey, metaKey, altKey }: KeyboardEvent, columnIndex: number): void {
    const isPaste = (ctrlKey || metaKey) && /^v$/i.test(key);
    // Names of keys such as Enter or Tab are longer than one character and keep their effect, and
    // Space must still press the button. A single character without Ctrl, Cmd or Alt counts as
    // writing, as does the paste shortcut.
    if (!isPaste && (key.length > 1 || key === ' ' || ctrlKey || metaKey || altKey)) return;
    const { changed, focus } = model.appendRow(hasHeader);
    // The browser inserts the letter after this handler, into whatever has the focus then.
    // flushSync therefore draws the new row at once; a later render would leave the letter on the
    // button. The column comes from the button and replaces the one the model proposes.
    if (focus) flushSync(() => finish({ changed, focus: { ...focus, columnIndex } })); // the letter goes there
  }

  // Reads the rows from the model so that they are no dependency: the test is made anew for
  // another model or list of columns, not after each typed letter.
  const isNumeric = useMemo(() => createNumericColumns(model.getSnapshot().rows, columns), [model, columns]);
  const { columnItems, rowItems } = viewport;
  // One object shared by all drawn rows, the same as long as none of its parts changes. What
  // differs from row to row, like the current match, is passed beside it, so that a step to the
  // next match leaves it as it is.
  const layout = useMemo(
    (): CsvRowLayout => ({
      columnItems,
      columns,
      hasRowNumbers,
      readOnly,
      isNumeric,
      isMatch: find.isMatch,
      findReference,
      navigation,
    }),
    [columnItems, columns, hasRowNumbers, readOnly, isNumeric, find.isMatch, findReference, navigation],
  );
  // The id as key lets a row keep its fields, and with them the focus, when rows are added or
  // removed above it. The number starts at 1 for the first data row: index 1 with a header gives 1
  // + 1 - 1 = 1, and the header itself gets 0.
  const drawRow = (rowIndex: number): ReactNode => (
    <CsvRow
      key={rows[rowIndex]!.id}
      row={rows[rowIndex]!}
      rowIndex={rowIndex}
      number={rowIndex + 1 - headerRows}
      layout={layout}
      currentMatch={find.currentMatch?.rowIndex === rowIndex ? find.currentMatch.columnIndex : null}
    />
  );
  // Gaps stand for many rows or columns but are no cells, so they are left out of the counts that
  // the table shows in its data attributes.
  const countDrawn = (all: typeof rowItems): number => all.filter(({ kind }) => kind === 'item').length;
  const mountedRows = countDrawn(rowItems) + headerRows;
  const mountedColumns = countDrawn(columnItems);
  // The sum starts with the gutter, as the row numbers are a column of the same table.
  const width = widths.reduce((sum, each) => sum + each, hasRowNumbers ? gutterSize : 0);

  return (
    <section
      className="csv-table-editor"
      data-document-surface-ready={viewport.isMeasured || undefined}
      data-readonly={readOnly || undefined}
    >
      {mayConflict && (
        <ConflictMarkerBanner
          content={stringifyDelimitedText(state)}
          onResolve={readOnly ? undefined : settleConflict}
        />
      )}
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys are those of its fields */}
      <div
        ref={scrollRef}
        className="csv-table-editor__scroll"
        data-mv-scrollbar="content"
        style={{
          // The browser scrolls to where somebody types, which must not be below the header or the row numbers.
          scrollPaddingBlockStart: isInHeader ? 0 : headerRows * rowSize + SPACE_ABOVE_TEXT,
          scrollPaddingInlineStart: hasRowNumbers ? gutterSize : 0,
        }}
        tabIndex={-1}
        onKeyDown={onKeyDown}
        onClick={openReference}
      >
        <div ref={surfaceRef} className="csv-table-editor__surface">
          {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- they are those of its fields */}
          <table
            ref={tableRef}
            className="csv-table-editor__table"
            style={{ width }}
            aria-label={nodeName}
            aria-rowcount={rows.length}
            aria-colcount={columns.length + (hasRowNumbers ? 1 : 0)}
            data-csv-virtual-row-start={viewport.rows.start}
            data-csv-virtual-row-end={viewport.rows.end}
            data-csv-virtual-column-start={viewport.columns.start}
            data-csv-virtual-column-end={viewport.columns.end}
            data-csv-mounted-rows={mountedRows}
            data-csv-mounted-columns={mountedColumns}
            data-csv-mounted-cells={mountedRows * mountedColumns}
            data-mv-selection-scope="csv"
            onInput={onInput}
            onPaste={pasteWithoutEnd}
            onFocus={onFocus}
            onBlur={showBeginning}
          >
            <colgroup>
              {hasRowNumbers && <col style={{ width: gutterSize }} />}
              {columnItems.map((item) =>
                item.kind === 'gap' ? (
                  <col key={`gap:${item.start}`} style={{ width: item.size }} />
                ) : (
                  <col
                    key={columns[item.index]}
                    data-csv-column={item.index}
                    style={{ width: widths[item.index] }}
                  />
                ),
              )}
            </colgroup>
            {hasHeader && <thead>{drawRow(0)}</thead>}
            <tbody>
              {rowItems.map((item) =>
                item.kind === 'item' ? (
                  drawRow(item.index + headerRows)
                ) : (
                  <tr key={`gap:${item.start}`} aria-hidden="true" style={{ height: item.size }} />
                ),
              )}
            </tbody>
          </table>
          {!readOnly && (
            <>
              <button
                type="button"
                className="csv-table-editor__add-row"
                title={t('editor.table.addRow')}
                aria-label={t('editor.table.addRow')}
                onClick={() => finish(model.appendRow(hasHeader))}
                onKeyDown={(event) => writeOn(event, 0)}
              />
              <button
                type="button"
                className="csv-table-editor__add-column"
                title={t('editor.table.addColumn')}
                aria-label={t('editor.table.addColumn')}
                onClick={() => finish(model.appendColumn(hasHeader))}
                onKeyDown={(event) => writeOn(event, Math.min(1, columns.length - 1))}
              />
              <CsvTableResizeControl
                dataRowCount={rows.length - headerRows}
                columnCount={columns.length}
                rowSize={rowSize}
                onPreviewChange={setExpansion}
                onExpand={({ addedRows, addedColumns }) =>
                  finish(
                    model.applyStructureOperation(hasHeader, {
                      type: 'expand-to-shape',
                      rowIndex: Math.min(headerRows, rows.length - 1),
                      columnIndex: columns.length - 1,
                      targetDataRowCount: rows.length - headerRows + addedRows,
                      targetColumnCount: columns.length + addedColumns,
                    }),
                  )
                }
              />
              {expansion && (
                <div
                  className="csv-table-editor__expansion"
                  aria-hidden="true"
                  style={{
                    width: width + expansion.addedColumns * EDITABLE_TABLE_COLUMN_MIN_WIDTH,
                    height: `calc(100% - var(--csv-strip) + ${expansion.addedRows * rowSize}px)`,
                  }}
                />
              )}
            </>
          )}
        </div>
      </div>
      {!readOnly && (
        <CsvTableControls
          scrollRef={scrollRef}
          surfaceRef={surfaceRef}
          tableRef={tableRef}
          headerRows={headerRows}
          model={model}
          state={state}
          columnLayout={columnLayout}
          onOperation={(operation) =>
            // Only what stands in a copy is there to be replaced.
            finish(model.applyStructureOperation(hasHeader, operation), operation.type !== 'duplicate-row')
          }
        />
      )}
      {isCellTaken && <output className="csv-table-editor__notice">{t('editor.table.cellTaken')}</output>}
      {!hasPaneMenu && <CsvViewSettings items={items} />}
    </section>
  );
}

/**
 * The indices point into rows and columns of the whole document, header included, and not into
 * what is drawn. A field without these attributes would give NaN, which finds no row.
 */
function readPlace({ dataset }: HTMLElement): CsvTableFocusTarget {
  return { rowIndex: Number(dataset['csvRow']), columnIndex: Number(dataset['csvColumn']) };
}

/** Other tables end also a single cell with a line break. Many lines would take this command minutes. */
function pasteWithoutEnd(event: ClipboardEvent): void {
  // Matches one line with text and exactly one line break at its end: "a" and a break give "a".
  // Two lines, an empty line or a text without a break do not match, and the paste goes on as
  // usual.
  const [cell] = /^[^\r\n]+(?=\r?\n$)/.exec(event.clipboardData.getData('text/plain')) ?? [];
  if (cell === undefined) return;
  event.preventDefault();
  // Inserted as if typed: it replaces the selection, enters the field's own undo history and
  // raises the input event through which onInput passes the text to the model. Setting the value
  // directly would do none of this.
  document.execCommand('insertText', false, cell);
}

/** Of what somebody has just read to its end. */
function showBeginning({ target }: FocusEvent): void {
  // A field keeps its scroll position when it loses the focus, so a long text would otherwise go
  // on showing its middle or end.
  target.scrollTo(0, 0);
}
