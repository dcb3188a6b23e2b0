/*
 * Holds the header row and row number choices for one table and builds the menu items that change
 * them. Stored preferences, or else the document's suggestion, fill a state store; from then on
 * the store decides what is shown. Each toggle sets the store and writes the same choice to the
 * preferences. An effect also writes the first state where the document id has no header choice
 * yet.
 */
import { useLayoutEffect, useMemo } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { createStateStore } from '../../core/state-store.ts';
import type { EditorViewItem } from '../pane-menu/editor-view-items.tsx';
import { useMadeFor } from '../../kit/hooks/use-made-for.ts';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import { useStoreState } from '../../kit/hooks/use-store-state.ts';
import type { CsvDocumentModelSnapshot } from './csv-document-model.ts';
import { readCsvViewPreferences, writeCsvViewPreferences } from './view-preferences.ts';

interface CsvViewSettings {
  readonly hasHeader: boolean;
  readonly hasRowNumbers: boolean;
  /** For a menu. */
  readonly items: readonly EditorViewItem[];
}

interface CsvViewActions {
  readonly fitToViewport: () => void;
  readonly resetColumnWidths: () => void;
}

/** How somebody looks at this table, and what they can choose there. */
export function useCsvViewSettings(
  documentId: string,
  { hasSource, suggestedHeader }: CsvDocumentModelSnapshot,
  actions: CsvViewActions,
): CsvViewSettings {
  const { t } = useLocalization();
  // Read once the table holds something; what is typed then changes nothing.
  const store = useMadeFor([hasSource], () => {
    // Defaults replace only undefined, so a stored false wins over a suggested true.
    const { firstRecordAsHeader = suggestedHeader, showRowNumbers = true } =
      readCsvViewPreferences(documentId);
    return createStateStore({ hasHeader: firstRecordAsHeader, hasRowNumbers: showRowNumbers });
  });
  const { hasHeader, hasRowNumbers } = useStoreState(store);
  useLayoutEffect(() => {
    // Even a suggested header is stored, so that later edits, which may change the suggestion,
    // don't change the choice at the next opening. Row numbers are written only when off, because
    // on is what a missing entry means.
    if (!hasSource || readCsvViewPreferences(documentId).firstRecordAsHeader !== undefined) return;
    const { hasHeader: firstRecordAsHeader, hasRowNumbers: isNumbered } = store.getState();
    // A document that has got another name keeps what was chosen for it.
    writeCsvViewPreferences(documentId, {
      firstRecordAsHeader,
      ...(!isNumbered && { showRowNumbers: false }),
    });
  }, [documentId, hasSource, store]);

  // The menu items depend on these two, so a stable identity spares rebuilding them when the
  // caller passes new functions.
  const fitToViewport = useStableEventCallback(actions.fitToViewport);
  const resetColumnWidths = useStableEventCallback(actions.resetColumnWidths);
  const items = useMemo(
    (): readonly EditorViewItem[] => [
      {
        kind: 'toggle',
        id: 'csv-header-row',
        label: t('editor.csv.headerRow'),
        checked: hasHeader,
        setChecked(checked) {
          // The store changes the view now, and the preference serves the next opening. The write
          // merges, so row numbers and column widths stay as they were.
          store.set({ hasHeader: checked });
          writeCsvViewPreferences(documentId, { firstRecordAsHeader: checked });
        },
      },
      {
        kind: 'toggle',
        id: 'csv-row-numbers',
        label: t('editor.csv.rowNumbers'),
        checked: hasRowNumbers,
        setChecked(checked) {
          store.set({ hasRowNumbers: checked });
          writeCsvViewPreferences(documentId, { showRowNumbers: checked });
        },
      },
      {
        kind: 'command',
        id: 'csv-fit-columns-to-viewport',
        label: t('editor.csv.fitToViewport'),
        run: fitToViewport,
      },
      {
        kind: 'command',
        id: 'csv-reset-column-widths',
        label: t('editor.table.resetColumnWidths'),
        run: resetColumnWidths,
      },
    ],
    [documentId, t, store, hasHeader, hasRowNumbers, fitToViewport, resetColumnWidths],
  );
  return { hasHeader, hasRowNumbers, items };
}
