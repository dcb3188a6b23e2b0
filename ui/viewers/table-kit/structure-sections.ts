/*
 * Turns the place of a cell into two menu sections, one for its row and one for its column.
 * Nothing is changed here: each item hands the name of an operation to `run`, and is disabled
 * where the place leaves that operation no room. Row items depend on where the movable rows begin
 * and end; column items also depend on the direction, because labels and icons say what is seen
 * while operations follow the order of the columns.
 */
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { EditableTablePlace } from './table-handles.ts';
import type { EditableTableMenuSection } from './table-menu.tsx';

type RowOperation =
  | 'insert-row-above'
  | 'insert-row-below'
  | 'duplicate-row'
  | 'move-row-up'
  | 'move-row-down'
  | 'delete-row';
type ColumnOperation = `${'insert' | 'move'}-column-${'left' | 'right'}` | 'delete-column';

interface EditableTableShape {
  readonly t: MessageFormatter;
  readonly direction: string;
  readonly place: EditableTablePlace;
  /** With a header 1, since that stays where it is. */
  readonly firstRow: number;
  readonly lastRow: number;
  /**
   * An index, not a count: 0 means a single column.
   */
  readonly lastColumn: number;
  readonly run: (operation: RowOperation | ColumnOperation) => void;
}

/** What can be done with the row and with the column of a cell. */
export function getStructureSections({
  t,
  direction,
  place: { rowIndex, columnIndex },
  firstRow,
  lastRow,
  lastColumn,
  run,
}: EditableTableShape): Readonly<Record<'rows' | 'columns', EditableTableMenuSection>> {
  // With a header `firstRow` is 1, so row 0 is the header; without one it is 0, and no row is.
  const isHeader = rowIndex < firstRow;
  // Operations mean the beginning and the end of a line; people mean what they see.
  const [left, right] = direction === 'rtl' ? (['right', 'left'] as const) : (['left', 'right'] as const);
  return {
    rows: {
      label: t('editor.table.rows'),
      items: [
        {
          icon: 'insert-row-above',
          label: t('editor.table.insertRowAbove'),
          run: () => run('insert-row-above'),
          disabled: isHeader,
        },
        {
          icon: 'insert-row-below',
          label: t('editor.table.insertRowBelow'),
          // Open to the header too, as the place below it is an ordinary one.
          run: () => run('insert-row-below'),
        },
        {
          icon: 'duplicate-row',
          label: t('editor.table.duplicateRow'),
          run: () => run('duplicate-row'),
          disabled: isHeader,
        },
        {
          icon: 'move-up',
          label: t('editor.table.moveRowUp'),
          // One comparison stops both the header and the first row below it, which would otherwise
          // change places with the header.
          run: () => run('move-row-up'),
          disabled: rowIndex <= firstRow,
        },
        {
          icon: 'move-down',
          label: t('editor.table.moveRowDown'),
          // The header needs its own condition, since it is not the last row when others follow.
          run: () => run('move-row-down'),
          disabled: isHeader || rowIndex === lastRow,
        },
        {
          icon: 'delete',
          label: t('editor.table.deleteRow'),
          run: () => run('delete-row'),
          disabled: isHeader,
        },
      ],
    },
    columns: {
      label: t('editor.table.columns'),
      items: [
        {
          icon: 'insert-column-left',
          label: t('editor.table.insertColumnLeft'),
          // From right to left this runs `insert-column-right`, which is the side seen on the
          // left.
          run: () => run(`insert-column-${left}`),
        },
        {
          icon: 'insert-column-right',
          label: t('editor.table.insertColumnRight'),
          run: () => run(`insert-column-${right}`),
        },
        {
          icon: 'move-left',
          label: t('editor.table.moveColumnLeft'),
          // The column seen furthest left can't go on: column 0 from left to right, but with four
          // columns from right to left it is column 3.
          run: () => run(`move-column-${left}`),
          disabled: columnIndex === (left === 'left' ? 0 : lastColumn),
        },
        {
          icon: 'move-right',
          label: t('editor.table.moveColumnRight'),
          run: () => run(`move-column-${right}`),
          disabled: columnIndex === (left === 'left' ? lastColumn : 0),
        },
        {
          icon: 'delete',
          label: t('editor.table.deleteColumn'),
          // The only column stays, so that the table keeps one.
          run: () => run('delete-column'),
          disabled: lastColumn === 0,
        },
      ],
    },
  };
}
