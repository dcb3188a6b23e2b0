import type { ReactNode } from 'react';
import { EditableTableMenu, type EditableTableMenuSection } from '../../../table-kit/table-menu.tsx';
import type { MarkdownTableAlignment } from '../../contract/feature-data.ts';
import { getMarkdownLocalization } from '../../contract/localization.ts';
import type { MarkdownTableFocusTarget, MarkdownTableStructureOperation } from './table-operations.ts';
import type { TableView } from './table-view.ts';

/** Opened from a cell, or from the handle of a row or a column. */
export type MarkdownTableMenuScope = 'cell' | 'row' | 'column';

interface MarkdownTableMenu {
  readonly table: TableView;
  readonly place: MarkdownTableFocusTarget;
  readonly scope: MarkdownTableMenuScope;
  readonly point: { readonly clientX: number; readonly clientY: number };
  readonly onDismiss: () => void;
}

export function createTableMenu({ table, place, scope, point, onDismiss }: MarkdownTableMenu): ReactNode {
  const { t } = getMarkdownLocalization(table.block.view);
  const sections = getSections(table, place);
  const shown = {
    cell: [sections.rows, sections.columns, sections.alignment, sections.table],
    row: [sections.rows],
    column: [sections.columns, sections.layout, sections.alignment],
  }[scope];
  return (
    <EditableTableMenu
      point={point}
      ariaLabel={t('editor.table.actions')}
      sections={shown}
      onDismiss={onDismiss}
    />
  );
}

type Section = 'rows' | 'columns' | 'layout' | 'alignment' | 'table';

function getSections(
  view: TableView,
  place: MarkdownTableFocusTarget,
): Readonly<Record<Section, EditableTableMenuSection>> {
  const { t } = getMarkdownLocalization(view.block.view);
  const { direction } = getComputedStyle(view.element);
  const { rows, alignments } = view.table;
  const { rowIndex, columnIndex } = place;
  const isHeader = rowIndex === 0;
  const lastColumn = alignments.length - 1;
  const run =
    (type: Exclude<MarkdownTableStructureOperation['type'], `${string}-to` | 'set-column-alignment'>) => () =>
      view.operate({ type, ...place });
  // Operations mean the beginning and the end of a line; people mean what they see.
  const [left, right] = direction === 'rtl' ? (['right', 'left'] as const) : (['left', 'right'] as const);
  const align = (icon: 'default' | 'left' | 'center' | 'right', label: string) => {
    const alignment: MarkdownTableAlignment = icon === 'default' ? null : icon;
    return {
      icon: `align-${icon}` as const,
      label,
      checked: alignments[columnIndex] === alignment,
      run: () => view.operate({ type: 'set-column-alignment', ...place, alignment }),
    };
  };

  return {
    rows: {
      label: t('editor.table.rows'),
      items: [
        {
          icon: 'insert-row-above',
          label: t('editor.table.insertRowAbove'),
          run: run('insert-row-above'),
          disabled: isHeader,
        },
        { icon: 'insert-row-below', label: t('editor.table.insertRowBelow'), run: run('insert-row-below') },
        { icon: 'duplicate-row', label: t('editor.table.duplicateRow'), run: run('duplicate-row') },
        {
          icon: 'move-up',
          label: t('editor.table.moveRowUp'),
          run: run('move-row-up'),
          disabled: rowIndex <= 1,
        },
        {
          icon: 'move-down',
          label: t('editor.table.moveRowDown'),
          run: run('move-row-down'),
          disabled: isHeader || rowIndex === rows.length,
        },
        { icon: 'delete', label: t('editor.table.deleteRow'), run: run('delete-row'), disabled: isHeader },
      ],
    },
    columns: {
      label: t('editor.table.columns'),
      items: [
        {
          icon: 'insert-column-left',
          label: t('editor.table.insertColumnLeft'),
          run: run(`insert-column-${left}`),
        },
        {
          icon: 'insert-column-right',
          label: t('editor.table.insertColumnRight'),
          run: run(`insert-column-${right}`),
        },
        {
          icon: 'move-left',
          label: t('editor.table.moveColumnLeft'),
          run: run(`move-column-${left}`),
          disabled: columnIndex === (left === 'left' ? 0 : lastColumn),
        },
        {
          icon: 'move-right',
          label: t('editor.table.moveColumnRight'),
          run: run(`move-column-${right}`),
          disabled: columnIndex === (left === 'left' ? lastColumn : 0),
        },
        {
          icon: 'delete',
          label: t('editor.table.deleteColumn'),
          run: run('delete-column'),
          disabled: lastColumn === 0,
        },
      ],
    },
    layout: {
      items: [
        {
          icon: 'auto-fit-column',
          label: t('editor.table.autoFitColumn'),
          run: () => view.columns.fitToText(columnIndex),
        },
        { icon: 'fit-viewport', label: t('editor.table.fitToViewport'), run: () => view.columns.fitToPage() },
        { icon: 'reset-widths', label: t('editor.table.resetColumnWidths'), run: () => view.columns.reset() },
      ],
    },
    alignment: {
      label: t('editor.table.alignment'),
      items: [
        align('default', t('editor.table.defaultAlignment')),
        align('left', t('editor.table.alignLeft')),
        align('center', t('editor.table.alignCenter')),
        align('right', t('editor.table.alignRight')),
      ],
    },
    table: { items: [{ icon: 'delete', label: t('editor.table.deleteTable'), run: run('delete-table') }] },
  };
}
