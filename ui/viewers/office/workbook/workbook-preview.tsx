/*
 * Shows one sheet of a workbook at a time, with a row of tabs for switching between them. The
 * choice is kept in the retained view state as an index together with a name, and each render
 * resolves it against the workbook it is given, so a replaced workbook needs no reset. The tab row
 * holds no choice of its own: clicks and keys report an index upwards, and the new active index
 * comes back down as a prop.
 */
import { useEffect, useRef, type KeyboardEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useRetainedEditorViewState } from '../../../documents/models/use-retained-editor-view-state.ts';
import { EmptyState } from '../../../kit/controls/empty-state.tsx';
import { getNextTab } from '../../../kit/controls/next-tab.ts';
import { createSpreadsheetPresentationCssStyle } from './cell-css.ts';
import { SheetGrid } from './sheet-grid.tsx';
import type { SpreadsheetPreviewResult } from './workbook-model.ts';
import './workbook-preview.css';

/** A workbook to read. A newer version of the same file takes its place, and the reader keeps theirs. */
export function WorkbookPreview({ workbook }: { readonly workbook: SpreadsheetPreviewResult }): ReactNode {
  const { t } = useLocalization();
  const { sheets, hiddenSheetCount } = workbook;
  const [chosen, setChosen] = useRetainedEditorViewState('workbook:sheet', { index: 0, name: '' });
  // Somebody may have put another sheet before it, or given it another name.
  const found = sheets.findIndex(({ name }) => name === chosen.name);
  // The name wins over the index. With B chosen at 1 in A, B, C, a new version X, A, B, C finds B
  // at 2; if B is gone, index 1 is kept, or the last sheet if there are fewer. Without sheets this
  // gives -1, which finds no sheet and leads to the empty state.
  const active = found < 0 ? Math.min(chosen.index, sheets.length - 1) : found;
  const sheet = sheets[active];
  if (!sheet) {
    return (
      <EmptyState
        title={t('editor.office.noVisibleSheets')}
        description={
          hiddenSheetCount > 0
            ? t('editor.office.hiddenSheetsOmitted', { count: hiddenSheetCount })
            : t('editor.office.noSheets')
        }
      />
    );
  }
  return (
    <div className="office-workbook" style={createSpreadsheetPresentationCssStyle(workbook)}>
      <SheetGrid key={sheet.name} workbook={workbook} sheet={sheet} />
      <SheetTabs
        names={sheets.map(({ name }) => name)}
        active={active}
        onSelect={(index) => setChosen({ index, name: sheets[index]!.name })}
      />
    </div>
  );
}

interface SheetTabsProps {
  readonly names: readonly string[];
  readonly active: number;
  readonly onSelect: (index: number) => void;
}

function SheetTabs({ names, active, onSelect }: SheetTabsProps): ReactNode {
  const { t } = useLocalization();
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    list.current!.children[active]?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [active]);

  function move(event: KeyboardEvent): void {
    // Null means that the key does not move between tabs, so it keeps its usual effect.
    const next = getNextTab(event.key, active, names.length);
    if (next === null) return;
    event.preventDefault();
    onSelect(next);
    // Focus follows the selection. The button already exists, and can take focus from code even
    // while its tabIndex is still -1.
    (list.current!.children[next] as HTMLElement).focus();
  }
  return (
    <div
      ref={list}
      className="office-workbook__tabs"
      role="tablist"
      aria-label={t('editor.office.sheets')}
      data-mv-scrollbar="horizontal"
    >
      {names.map((name, index) => (
        <button
          key={name}
          type="button"
          role="tab"
          dir="auto"
          title={name}
          aria-selected={index === active}
          tabIndex={index === active ? 0 : -1}
          onKeyDown={move}
          onClick={() => onSelect(index)}
        >
          {name}
        </button>
      ))}
    </div>
  );
}
