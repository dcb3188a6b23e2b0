import type { LocaleFormatters } from '#localization/locale-formatters.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { SpreadsheetPreviewResult, SpreadsheetSheet } from './workbook-model.ts';

/** What is left out, and why. */
export function createSpreadsheetPreviewNotes(
  workbook: SpreadsheetPreviewResult,
  sheet: SpreadsheetSheet,
  t: MessageFormatter,
  formatList: LocaleFormatters['formatList'],
): readonly string[] {
  const { sheets, totalVisibleSheets, hiddenSheetCount, truncationReasons } = workbook;
  const { rows, columns, totalVisibleRows, totalVisibleColumns, hiddenRowCount, hiddenColumnCount } = sheet;
  const reasons = truncationReasons.map((reason) =>
    t(`editor.office.budget.${reason === 'materialized-cell-limit' ? 'cellCount' : 'textMemory'}`),
  );
  return [
    reasons.length > 0 && t('editor.office.budgetStopped', { reasons: formatList(reasons) }),
    totalVisibleSheets > sheets.length &&
      t('editor.office.visibleSheets', { visible: sheets.length, total: totalVisibleSheets }),
    hiddenSheetCount > 0 && t('editor.office.hiddenSheetsOmitted', { count: hiddenSheetCount }),
    totalVisibleRows > rows.length &&
      t('editor.office.visibleRows', { visible: rows.length, total: totalVisibleRows }),
    totalVisibleColumns > columns.length &&
      t('editor.office.visibleColumns', { visible: columns.length, total: totalVisibleColumns }),
    hiddenRowCount > 0 && t('editor.office.hiddenRowsOmitted', { count: hiddenRowCount }),
    hiddenColumnCount > 0 && t('editor.office.hiddenColumnsOmitted', { count: hiddenColumnCount }),
  ].filter((note) => note !== false);
}
