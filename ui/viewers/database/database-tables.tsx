/*
 * Draws a page of rows and the list of its columns as tables, and handles the keys and copying
 * within the rows. The row table listens once for all its cells: arrow keys find the neighbour
 * through the table's own row and cell indexes, and copying takes the cell that has the focus.
 * Both rely on data-cell-kind, which data cells have and header cells lack. Columns and cells are
 * flagged as numbers by their declared type, cells also by the kind of their value.
 */
import type { ClipboardEvent, KeyboardEvent, ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DatabaseCell, DatabaseColumn } from '#shared/previews/databases/database-records.ts';
import { copyCell } from '../table-kit/copy-cell.ts';
import type { ShownDatabasePage } from './database-browser.ts';

export function DatabaseRowTable({ page }: { readonly page: ShownDatabasePage }): ReactNode {
  const { t } = useLocalization();
  const { visibleColumns, rows, offset } = page;
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the keys are those of its cells
    <table
      className="database-table"
      aria-label={t('editor.database.page')}
      onKeyDown={moveCellFocus}
      onCopy={copyFocusedCell}
    >
      <thead>
        <tr>
          <td aria-hidden />
          {visibleColumns.map(({ id, name, type }) => (
            <th key={id} scope="col" title={type} data-number={isNumeric(type) || undefined}>
              <bdi>{name}</bdi>
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map((cells, index) => (
          <tr key={offset + index}>
            <th scope="row">{offset + index + 1}</th>
            {cells.map((cell, column) => {
              // A row's cells stand in the order of visibleColumns, one for each, so the index
              // alone finds the column.
              const { id, type } = visibleColumns[column]!;
              return (
                <td
                  key={id}
                  tabIndex={index + column === 0 ? 0 : -1}
                  title={cell.text}
                  data-cell-kind={cell.kind}
                  data-number={isNumber(type, cell) || undefined}
                >
                  <CellContent cell={cell} />
                </td>
              );
            })}
          </tr>
        ))}
      </tbody>
    </table>
  );
}

function CellContent({ cell }: { readonly cell: DatabaseCell }): ReactNode {
  const { t } = useLocalization();
  // A blob that comes without a size is shown as 0 B.
  const { kind, text, truncated, bytes = 0 } = cell;
  return (
    <>
      {kind === 'null' ? (
        <em>NULL</em>
      ) : kind === 'blob' ? (
        `BLOB · ${bytes} B`
      ) : kind === 'complex' ? (
        t('editor.database.complex')
      ) : (
        <bdi>{text}</bdi>
      )}
      {truncated && <span title={t('editor.database.truncated')}>…</span>}
    </>
  );
}

export function DatabaseSchemaTable({ columns }: { readonly columns: readonly DatabaseColumn[] }): ReactNode {
  const { t } = useLocalization();
  return (
    <table className="database-table" aria-label={t('editor.database.schema')}>
      <thead>
        <tr>
          <th scope="col">{t('editor.database.field')}</th>
          <th scope="col">{t('editor.database.type')}</th>
        </tr>
      </thead>
      <tbody>
        {columns.map(({ id, name, type, primaryKey }) => (
          <tr key={id}>
            <td>
              <bdi>{name}</bdi>
            </td>
            <td>
              <bdi>{type}</bdi> {primaryKey && <strong>PK</strong>}
            </td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

/** One engine knows it of each value, the other of the column. */
function isNumber(type: string, { kind }: DatabaseCell): boolean {
  // A cell of kind 'integer' in a column of type TEXT counts as a number, and so does a null in a
  // BIGINT column.
  return kind === 'integer' || kind === 'real' || isNumeric(type);
}

function isNumeric(type: string): boolean {
  // What follows the name may hold anything but an opening bracket: DECIMAL(10,2) matches, while
  // the list type INTEGER[] does not.
  return /^(U?(TINY|SMALL|BIG|HUGE)?INT|U?INTEGER|REAL|FLOAT|DOUBLE|DECIMAL|NUMERIC)[^[]*$/i.test(type);
}

function copyFocusedCell(event: ClipboardEvent): void {
  // Without a focused data cell the event is left alone, and the browser copies as usual.
  const cell = document.activeElement?.closest<HTMLElement>('td[data-cell-kind]');
  // The text is the one on the screen, so a null is handed over as NULL.
  if (cell) copyCell(event, cell.textContent);
}

/** From cell to cell; all of them together are one step of the Tab key. */
function moveCellFocus(event: KeyboardEvent<HTMLTableElement>): void {
  const cell = (event.target as Element).closest('td');
  const row = cell?.parentElement as HTMLTableRowElement | null | undefined;
  if (!cell || !row) return;
  // Cell indexes follow reading order. In a right-to-left table the next cell lies to the left, so
  // ArrowRight has to lower the index.
  const forward = getComputedStyle(event.currentTarget).direction === 'rtl' ? -1 : 1;
  const steps: Readonly<Record<string, readonly [rows: number, columns: number]>> = {
    ArrowDown: [1, 0],
    ArrowUp: [-1, 0],
    ArrowRight: [0, forward],
    ArrowLeft: [0, -forward],
  };
  const step = steps[event.key];
  if (!step) return;
  event.preventDefault();
  getSelection()?.empty(); // of words in the former cell, which would be copied in place of this one
  // Both indexes count the headers: the first data cell is in row 1, cell 1. ArrowUp from there
  // finds row 0 and ArrowLeft finds cell 0, which are headers without a cell kind, so the focus
  // stays. Past the last row or column there is nothing to find.
  const next = event.currentTarget.rows[row.rowIndex + step[0]]?.cells[cell.cellIndex + step[1]];
  if (next?.dataset['cellKind'] !== undefined) next.focus();
}
