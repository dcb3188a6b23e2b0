/*
 * A button that toggles a menu of the view items it is given. One state tells both whether the
 * menu is open, and both the menu and its items dismiss it through the same close.
 */
import { Settings2 } from 'lucide-react';
import { useRef, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { EditorViewItems, type EditorViewItem } from '../pane-menu/editor-view-items.tsx';
import { ToolButton } from '../../kit/controls/button.tsx';
import { AnchoredMenu } from '../../kit/overlays/anchored-menu.tsx';

/** How the table is shown, where no pane has a menu for it. */
export function CsvViewSettings({ items }: { readonly items: readonly EditorViewItem[] }): ReactNode {
  const { t } = useLocalization();
  const [isOpen, setOpen] = useState(false);
  const anchor = useRef<HTMLDivElement>(null);
  // Sets false instead of toggling, so a second call for the same dismissal leaves the menu
  // closed.
  const close = (): void => setOpen(false);
  return (
    <div ref={anchor} className="csv-table-editor__settings">
      <ToolButton
        label={t('editor.csv.settings')}
        icon={Settings2}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      />
      <AnchoredMenu open={isOpen} anchorRef={anchor} ariaLabel={t('editor.csv.settings')} onDismiss={close}>
        <EditorViewItems items={items} onDismiss={close} />
      </AnchoredMenu>
    </div>
  );
}
