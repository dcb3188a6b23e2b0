/*
 * Shows a button with a menu of the tabs that the strip has hidden. Each row offers two actions,
 * going to the tab and closing it, and both are handed to the callbacks of the parent. Only
 * whether the menu is open is kept here; the rows follow the hidden entries that are passed in.
 */
import { ChevronDown, X } from 'lucide-react';
import { useRef, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from '../../kit/controls/button.tsx';
import { AnchoredMenu } from '../../kit/overlays/anchored-menu.tsx';
import { DesktopMenuIconButton, DesktopMenuItem } from '../../kit/overlays/desktop-menu.tsx';
import type { WorkbenchItemEntry } from '../workbench-store.ts';
import { WorkbenchItemGlyph } from './workbench-item-glyph.tsx';

interface TabOverflowMenuProps {
  /** Never empty. */
  readonly hidden: readonly WorkbenchItemEntry[];
  readonly onActivate: (itemId: string) => void;
  readonly onClose: (itemId: string) => void;
}

/** The tabs for which the strip has no room. */
export function TabOverflowMenu({ hidden, onActivate, onClose }: TabOverflowMenuProps): ReactNode {
  const { t } = useLocalization();
  const anchor = useRef<HTMLSpanElement>(null);
  const [open, setOpen] = useState(false);
  // Names both the button and its menu, and tells how many tabs are hidden.
  const label = t('terminal.tabs.more', { count: hidden.length });
  // Builds the click handler of a row. The menu is shut before the action runs, so it does not
  // stay open over a strip whose tabs have just changed, whichever of the two actions was chosen.
  const act = (action: (itemId: string) => void, itemId: string) => () => {
    setOpen(false);
    action(itemId);
  };
  // No row is ever marked as checked: the layout always keeps the active tab in the strip, so it
  // cannot be among the hidden ones. An empty detail is left out as a prop altogether rather than
  // passed on.
  return (
    <span ref={anchor} className="desktop-terminal-tab-overflow-wrap">
      <IconButton
        label={label}
        aria-haspopup="menu"
        aria-expanded={open}
        icon={<ChevronDown size={14} strokeWidth={1.75} aria-hidden />}
        onClick={() => setOpen(!open)}
      />
      <AnchoredMenu
        open={open}
        anchorRef={anchor}
        ariaLabel={label}
        boundarySelector=".desktop-terminal-panel"
        preferredWidth={260}
        preferredMaxHeight={320}
        typographySurface="right-sidebar"
        onDismiss={() => setOpen(false)}
      >
        {hidden.map(({ item, snapshot }) => (
          <div key={item.id} className="desktop-terminal-tab-overflow-row">
            <DesktopMenuItem
              role="menuitemradio"
              aria-checked="false"
              icon={<WorkbenchItemGlyph kind={item.kind} snapshot={snapshot} />}
              label={snapshot.title}
              {...(snapshot.detail ? { detail: snapshot.detail } : {})}
              onClick={act(onActivate, item.id)}
            />
            <DesktopMenuIconButton
              role="menuitem"
              tabIndex={-1}
              label={t('terminal.closeSession', { title: snapshot.title })}
              icon={<X size={12} strokeWidth={1.75} aria-hidden />}
              onClick={act(onClose, item.id)}
            />
          </div>
        ))}
      </AnchoredMenu>
    </span>
  );
}
