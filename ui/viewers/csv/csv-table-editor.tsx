import {
  useLayoutEffect,
  useMemo,
  useReducer,
  useRef,
  useState,
  type FocusEvent,
  type FormEvent,
  type KeyboardEvent,
  type ReactNode,
} from 'react';
import { useCssPixelCustomProperty } from '../../appearance/css-pixel-custom-property.ts';
import { useEditorPaneMenuContributionPublisher } from '../../documents/editing/editor-pane-menu-contribution.tsx';
import type { EditorViewItem } from '../../documents/editing/editor-view-items.tsx';
import type { DocumentNavigationPort } from '../../documents/links/document-navigation.ts';
import { useRetainedEditorScroll } from '../../documents/editing/use-retained-editor-view-state.ts';
import { useMadeFor } from '../../kit/hooks/use-made-for.ts';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import { useStoreState } from '../../kit/hooks/use-store-state.ts';
import { useRegisterEditorFindAdapter } from '../find/editor-find-context.tsx';
import { useCsvFindAdapter } from '../find/use-csv-find-adapter.ts';
import { useTabularViewport } from '../table-kit/use-tabular-viewport.ts';
import { CsvColumnLayoutModel } from './column-layout-model.ts';
import { readCellText, showCellText } from './csv-cell-editor.tsx';
import { CsvRow, type CsvRowLayout } from './csv-row.tsx';
import './csv-table-editor.css';
import { CsvViewSettings } from './csv-view-settings.tsx';
import { createNumericColumns } from './numeric-columns.ts';
import type { CsvTableFocusTarget } from './table-operations.ts';
import { useCsvDocument, type CsvDocumentProps } from './use-csv-document.ts';
import { useCsvViewSettings } from './use-csv-view-settings.ts';

interface CsvTableEditorProps extends CsvDocumentProps {
  readonly nodeName: string;
  readonly readOnly: boolean;
  readonly documentNavigation: DocumentNavigationPort | null;
  readonly onViewItemsChange: (items: readonly EditorViewItem[]) => void;
}

/** The cell in which somebody writes. Its row and column may move while they do. */
interface ActiveCell {
  readonly row: number;
  readonly column: number;
}

const ROW_SIZE = 31;
const GUTTER_WIDTH = 48;

/** Shows a text of cells as a table, of which it draws only what can be seen. */
export function CsvTableEditor(props: CsvTableEditorProps): ReactNode {
  const { documentPath, nodeName, readOnly, onViewItemsChange } = props;
  const { model, state, reportEdit } = useCsvDocument(props);
  const { rows, columns } = state;
  const scrollRef = useRef<HTMLDivElement>(null);
  const tableRef = useRef<HTMLTableElement>(null);
  const rowSize = useCssPixelCustomProperty(scrollRef, '--mv-editable-table-row-min-height', ROW_SIZE);
  const gutterSize = useCssPixelCustomProperty(scrollRef, '--csv-table-record-index-width', GUTTER_WIDTH);
  const columnLayout = useMadeFor([model, documentPath], () => new CsvColumnLayoutModel(model, documentPath));
  const widths = useStoreState(columnLayout);
  const gutterWidth = useRef(0);
  const { hasHeader, hasRowNumbers, items } = useCsvViewSettings(documentPath, state, {
    fitToViewport: () => columnLayout.fitToViewport(scrollRef.current!.clientWidth - gutterWidth.current),
    resetColumnWidths: columnLayout.resetColumnWidths,
  });
  const hasPaneMenu = useEditorPaneMenuContributionPublisher() !== null;
  useLayoutEffect(() => {
    onViewItemsChange(items);
    return () => onViewItemsChange([]);
  }, [items, onViewItemsChange]);
  const headerRows = hasHeader ? 1 : 0;

  const [active, setActive] = useState<ActiveCell | null>(null);
  const activeRow = useMemo(
    () => (active ? rows.findIndex(({ id }) => id === active.row) : -1),
    [rows, active],
  );
  const activeColumn = active ? columns.indexOf(active.column) : -1;
  const viewport = useTabularViewport({
    scrollRef,
    rowCount: rows.length - headerRows,
    rowSize,
    columnWidths: widths,
    hasHeader,
    gutterWidth: hasRowNumbers ? gutterSize : 0,
    pinnedRow: activeRow >= headerRows ? activeRow - headerRows : null,
    pinnedColumn: activeColumn >= 0 ? activeColumn : null,
  });
  useLayoutEffect(() => void (gutterWidth.current = hasRowNumbers ? gutterSize : 0));
  useRetainedEditorScroll('csv:scroll', scrollRef);

  const wanted = useRef<CsvTableFocusTarget | null>(null);
  const [, redraw] = useReducer((turn: number) => turn + 1, 0);
  const focusCell = useStableEventCallback((target: CsvTableFocusTarget): void => {
    const { rows: newest, columns: newestColumns } = model.getSnapshot();
    wanted.current = target;
    setActive({ row: newest[target.rowIndex]!.id, column: newestColumns[target.columnIndex]! });
    redraw();
  });
  useLayoutEffect(() => {
    const target = wanted.current;
    const field = target && findField(tableRef.current, target);
    if (!field) return; // not drawn yet
    wanted.current = null;
    viewport.revealCell(Math.max(0, target.rowIndex - headerRows), target.columnIndex);
    field.focus({ preventScroll: true });
    field.select();
  });

  const find = useCsvFindAdapter(rows, tableRef, (match, focus) => {
    if (focus) focusCell(match);
    else viewport.revealCell(Math.max(0, match.rowIndex - headerRows), match.columnIndex);
  });
  useRegisterEditorFindAdapter(find.adapter);

  function onInput({ target }: FormEvent): void {
    const field = target as HTMLTextAreaElement;
    const { rowIndex, columnIndex } = readPlace(field);
    const text = rows[rowIndex]?.cells[columnIndex] ?? '';
    if (model.setCell(rowIndex, columnIndex, readCellText(field, text))) reportEdit();
    else showCellText(field, text);
  }

  function onFocus({ target }: FocusEvent): void {
    if (!(target instanceof HTMLTextAreaElement)) return;
    const { rowIndex, columnIndex } = readPlace(target);
    setActive({ row: rows[rowIndex]!.id, column: columns[columnIndex]! });
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (!(event.target instanceof HTMLTextAreaElement) || event.nativeEvent.isComposing || event.altKey)
      return;
    const { target, shiftKey } = event;
    const key = event.key.toLowerCase();
    const isCommand = event.ctrlKey || event.metaKey;
    if (isCommand && (key === 'z' || key === 'y')) {
      event.preventDefault();
      if (key === 'y' || shiftKey ? model.redo() : model.undo()) reportEdit();
    } else if (key === 'enter') event.preventDefault(); // it would break the line
    else if (key === 'tab' && !isCommand) {
      const { rowIndex, columnIndex } = readPlace(target);
      const place = rowIndex * columns.length + columnIndex + (shiftKey ? -1 : 1);
      if (place < 0 || place >= rows.length * columns.length) return; // on to what lies around the table
      event.preventDefault();
      focusCell({ rowIndex: Math.floor(place / columns.length), columnIndex: place % columns.length });
    }
  }

  const isNumeric = useMemo(() => createNumericColumns(model.getSnapshot().rows, columns), [model, columns]);
  const { columnItems, rowItems } = viewport;
  const layout = useMemo(
    (): CsvRowLayout => ({
      columnItems,
      columns,
      hasRowNumbers,
      readOnly,
      isNumeric,
      isMatch: find.isMatch,
    }),
    [columnItems, columns, hasRowNumbers, readOnly, isNumeric, find.isMatch],
  );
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
  const width = widths.reduce((sum, each) => sum + each, hasRowNumbers ? gutterSize : 0);

  return (
    <section
      className="csv-table-editor"
      data-document-surface-ready={viewport.isMeasured || undefined}
      data-readonly={readOnly || undefined}
    >
      <div ref={scrollRef} className="csv-table-editor__scroll" data-mv-scrollbar="content">
        <div className="csv-table-editor__surface">
          {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- they are those of its fields */}
          <table
            ref={tableRef}
            className="csv-table-editor__table"
            style={{ width }}
            aria-label={nodeName}
            aria-rowcount={rows.length}
            aria-colcount={columns.length + (hasRowNumbers ? 1 : 0)}
            data-mv-selection-scope="csv"
            onInput={onInput}
            onFocus={onFocus}
            onBlur={showBeginning}
            onKeyDown={onKeyDown}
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
        </div>
      </div>
      {!hasPaneMenu && <CsvViewSettings items={items} />}
    </section>
  );
}

function readPlace({ dataset }: HTMLElement): CsvTableFocusTarget {
  return { rowIndex: Number(dataset['csvRow']), columnIndex: Number(dataset['csvColumn']) };
}

function findField(
  table: HTMLElement | null,
  { rowIndex, columnIndex }: CsvTableFocusTarget,
): HTMLTextAreaElement | null {
  return (
    table?.querySelector(`textarea[data-csv-row="${rowIndex}"][data-csv-column="${columnIndex}"]`) ?? null
  );
}

/** Of what somebody has just read to its end. */
function showBeginning({ target }: FocusEvent): void {
  target.scrollTo(0, 0);
}
