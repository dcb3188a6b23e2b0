/*
 * Lays out a dialog with a header, a navigation column and the open page beside it. It keeps no
 * state and does not link the two: the caller supplies the navigation and has to pass the page
 * that matches it.
 */
import type { ReactNode } from 'react';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '#ui/kit/overlays/desktop-dialog.tsx';
import { SidebarRoot } from '#ui/kit/sidebar/sidebar.tsx';
import './settings.css';

interface SectionedDialogProps {
  readonly title: string;
  readonly icon: ReactNode;
  /**
   * Reached both from the dialog itself and from its header.
   */
  readonly onClose: () => void;
  /** What the rows of the navigation are. */
  readonly navigationLabel: string;
  /**
   * Placed inside an element that already has the navigation role, so it should bring only the
   * rows.
   */
  readonly navigation: ReactNode;
  /** The page that is open. */
  readonly children: ReactNode;
}

/** A large dialog whose pages are listed at its start. */
export function SectionedDialog({
  title,
  icon,
  onClose,
  navigationLabel,
  navigation,
  children,
}: SectionedDialogProps): ReactNode {
  // The width stops at 960px and otherwise leaves 80px of the window free: 920px in a window of
  // 1000px.
  return (
    <DesktopDialog onClose={onClose} className="desktop-settings-dialog-backdrop">
      <DesktopDialogSurface
        className="desktop-settings-dialog"
        width="min(960px, calc(100vw - 80px))"
        ariaLabel={title}
      >
        <DesktopDialogHeader
          className="desktop-settings-dialog-header"
          title={title}
          leadingIcon={icon}
          onClose={onClose}
        />
        <div className="desktop-settings-dialog-layout">
          <aside className="desktop-settings-dialog-navigation">
            <SidebarRoot
              className="desktop-settings-sidebar"
              role="navigation"
              aria-label={navigationLabel}
              data-mv-scrollbar="sidebar"
            >
              {navigation}
            </SidebarRoot>
          </aside>
          <div className="desktop-settings-dialog-content">{children}</div>
        </div>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
