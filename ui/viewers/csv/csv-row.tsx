/*
 * Draws one table row from a parsed row and the layout that all drawn rows share. Header and data
 * rows take the same path: the number 0 marks the header and switches the cell tag, the labels and
 * the search for references. Each column item becomes either a filler cell or a cell with an
 * editor, whose data attributes tell its place in the table. The component is memoized, so an
 * unchanged row is skipped as long as the layout, too, stays the same object.
 */
import { memo, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DocumentNavigationPort } from '../../documents/links/document-navigation.ts';
import type { TabularProjectionItem } from '../table-kit/tabular-window.ts';
import { CsvCellEditor } from './csv-cell-editor.tsx';
import { CsvCellReference, type DocumentReference } from './csv-cell-reference.tsx';
import type { CsvModelRow } from './delimited-text.ts';

/** What all drawn rows have in common. */
export interface CsvRowLayout {
  readonly columnItems: readonly TabularProjectionItem[];
  /** A name for each column, which moves along with it. */
  readonly columns: readonly number[];
  readonly hasRowNumbers: boolean;
  readonly readOnly: boolean;
  /** Whether it is aligned as numbers are. */
  readonly isNumeric: (column: number) => boolean;
  /** What a cell names that can be opened. */
  readonly findReference: (cell: string) => DocumentReference | null;
  readonly navigation: DocumentNavigationPort | null;
  /** Whether the cell holds what somebody looks for. */
  readonly isMatch: ((cell: string) => boolean) | null;
}

interface CsvRowProps {
  readonly row: CsvModelRow;
  readonly rowIndex: number;
  /** As people count, without the header, which has 0. */
  readonly number: number;
  readonly layout: CsvRowLayout;
  /** The column of the match that is looked at; null when it is in another row. */
  readonly currentMatch: number | null;
}

export const CsvRow = memo(({ row, rowIndex, number, layout, currentMatch }: CsvRowProps): ReactNode => {
  const { t } = useLocalization();
  const { columnItems, columns, hasRowNumbers, readOnly, isNumeric, isMatch, findReference, navigation } =
    layout;
  const isHeader = number === 0;
  const Cell = isHeader ? 'th' : 'td';
  return (
    <tr data-csv-row={rowIndex} aria-rowindex={rowIndex + 1}>
      {hasRowNumbers && (
        <th
          className="csv-table-editor__record-index"
          scope="row"
          aria-colindex={1}
          aria-label={isHeader ? t('editor.csv.headerRow') : t('editor.csv.rowNumber', { row: number })}
          data-csv-record-index={rowIndex}
        >
          {isHeader ? null : number}
        </th>
      )}
      {columnItems.map((item) => {
        // A gap yields one empty cell, hidden from assistive technology; its key carries the start
        // so that several gaps in a row stay distinct.
        if (item.kind === 'gap') return <td key={`gap:${item.start}`} aria-hidden="true" />;
        const { index: column } = item;
        // A row may hold fewer cells than the table has columns; a missing one counts as empty
        // text and gets an editor as well.
        const text = row.cells[column] ?? '';
        const reference = isHeader ? null : findReference(text);
        const label = isHeader
          ? t('editor.csv.columnHeader', { column: column + 1 })
          : t('editor.csv.cell', { row: number, column: column + 1 });
        // The key is the name of the column, not its index, so that React keeps an editor with its
        // column when columns move. With row numbers shown, column 0 has the aria-colindex 2, as
        // the number cell holds 1. A flag that is false becomes undefined, which leaves its
        // attribute out.
        return (
          <Cell
            key={columns[column]}
            scope={isHeader ? 'col' : undefined}
            aria-colindex={column + (hasRowNumbers ? 2 : 1)}
            data-csv-row={rowIndex}
            data-csv-column={column}
            data-numeric={isNumeric(column) || undefined}
            data-find-match={isMatch?.(text) || undefined}
            data-find-current={column === currentMatch || undefined}
            data-reference-kind={reference?.kind}
          >
            <CsvCellEditor
              text={text}
              label={label}
              rowIndex={rowIndex}
              columnIndex={column}
              readOnly={readOnly}
            />
            {reference && navigation && <CsvCellReference reference={reference} navigation={navigation} />}
          </Cell>
        );
      })}
    </tr>
  );
});
