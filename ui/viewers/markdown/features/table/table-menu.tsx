/*
 * Builds the menu of a table for one cell, row or column. All sections are made for the given
 * place, and the scope then picks which of them are shown and in what order. Changes of the
 * table's structure or alignment go through operate on the view together with the place, while the
 * entries for column widths call view.columns directly.
 */
import type { ReactNode } from 'react';
import { getStructureSections } from '../../../table-kit/structure-sections.ts';
import { EditableTableMenu, type EditableTableMenuSection } from '../../../table-kit/table-menu.tsx';
import type { MarkdownTableAlignment } from '../../contract/feature-data.ts';
import { getMarkdownLocalization } from '../../contract/localization.ts';
import type { MarkdownTableFocusTarget } from './table-operations.ts';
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

/**
 * Returns the element only; showing it and taking it away again is left to the caller, who learns
 * through onDismiss that the menu is done.
 */
export function createTableMenu({ table, place, scope, point, onDismiss }: MarkdownTableMenu): ReactNode {
  const { t } = getMarkdownLocalization(table.block.view);
  const sections = getSections(table, place);
  // Deleting the whole table is offered from a cell only, and the widths only from a column.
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
  // The computed style also knows a direction that the table inherits.
  const { direction } = getComputedStyle(view.element);
  // Read once while the menu is built, so limits and check marks show the table as it was then.
  const { rows, alignments } = view.table;
  const { columnIndex } = place;
  // Row 0 is the header, so body rows run from 1 to rows.length. With 3 body rows and 2 columns,
  // lastRow is 3 and lastColumn is 1.
  const structure = getStructureSections({
    t,
    direction,
    place,
    firstRow: 1,
    lastRow: rows.length,
    lastColumn: alignments.length - 1,
    run: (type) => view.operate({ type, ...place }),
  });
  const align = (icon: 'default' | 'left' | 'center' | 'right', label: string) => {
    // A column without alignment holds null, so 'default' has to become null before the comparison
    // below can check it.
    const alignment: MarkdownTableAlignment = icon === 'default' ? null : icon;
    return {
      icon: `align-${icon}` as const,
      label,
      checked: alignments[columnIndex] === alignment,
      run: () => view.operate({ type: 'set-column-alignment', ...place, alignment }),
    };
  };

  return {
    ...structure,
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
    table: {
      items: [
        {
          icon: 'delete',
          label: t('editor.table.deleteTable'),
          run: () => view.operate({ type: 'delete-table', ...place }),
        },
      ],
    },
  };
}
