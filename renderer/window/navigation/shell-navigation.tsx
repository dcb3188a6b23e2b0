/*
 * Lays out the window's navigation, either in a toolbar supplied by context or in a bar below the
 * files. Both places render the same `NavigationItems` and differ only in the look they hand down.
 * The items from the features are joined there by two built-in ones, for the files and for the
 * settings, and sorted into a leading group and a group at the end.
 */
import { Folder, Settings } from 'lucide-react';
import { createContext, use, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useSidePanes } from '../side-panes.ts';
import type { NavigationItem } from '../window-feature.ts';
import { NavigationButton, type NavigationButtonLook } from './navigation-button.tsx';
import './shell-navigation.css';

/** What can be reached from the window's navigation, besides the files. */
export interface ShellNavigationProps {
  readonly items: readonly NavigationItem[];
  readonly settingsOpen: boolean;
  readonly onOpenSettings: () => void;
}

/** Holds the navigation in interface styles with a toolbar; null where it lies below the files. */
export const NavigationToolbarHostContext = createContext<HTMLElement | null>(null);

const IN_FOOTER: NavigationButtonLook = { buttonClassName: 'desktop-sidebar-footer-button' };
const IN_TOOLBAR: NavigationButtonLook = {
  buttonClassName: 'desktop-shell-toolbar-button',
  shellToolbar: true,
  showLabel: true,
};

/**
 * The portal moves only the DOM nodes. In the React tree the buttons stay here, so they still see
 * the contexts around this component.
 */
export function ShellNavigation(props: ShellNavigationProps): ReactNode {
  const toolbar = use(NavigationToolbarHostContext);
  return toolbar ? (
    createPortal(<NavigationItems {...props} look={IN_TOOLBAR} />, toolbar)
  ) : (
    <SidebarFooterBar {...props} />
  );
}

function SidebarFooterBar(props: ShellNavigationProps): ReactNode {
  const { t } = useLocalization();
  return (
    <nav
      className="desktop-sidebar-footer-bar desktop-sidebar-navigation-surface horizontal"
      aria-label={t('shell.navigation.ariaLabel')}
      data-placement="bottom"
      data-orientation="horizontal"
    >
      <div className="desktop-sidebar-footer-actions desktop-sidebar-footer-actions-left">
        <NavigationItems {...props} look={IN_FOOTER} />
      </div>
    </nav>
  );
}

function NavigationItems({
  look,
  items,
  settingsOpen,
  onOpenSettings,
}: ShellNavigationProps & { readonly look: NavigationButtonLook }): ReactNode {
  const { t } = useLocalization();
  const { fileList, setFileListCollapsed } = useSidePanes();
  const files: NavigationItem = {
    id: 'data',
    icon: Folder,
    label: t('shell.navigation.files'),
    // The files have no view of their own to open; going to them means unfolding their list.
    onOpen: () => setFileListCollapsed(false),
  };
  const settings: NavigationItem = {
    id: 'settings',
    icon: Settings,
    label: t('shell.navigation.settings'),
    isDialogOpen: settingsOpen,
    onOpen: onOpenSettings,
  };
  // An item without a dialog leads unless `isFirst` says otherwise, and one with a dialog goes to
  // the end unless `isFirst` is true. The default tests for undefined, so a dialog that is merely
  // closed still counts as a dialog.
  const views = items.filter(({ isDialogOpen, isFirst = isDialogOpen === undefined }) => isFirst);
  const dialogs = items.filter((item) => !views.includes(item));
  // Settings stand between the ordinary dialogs and those marked `isLast`: a dialog A and a last
  // one B give A, settings, B. As settings are always in it, the list is never empty and some
  // button always begins the end.
  const atEnd = [
    ...dialogs.filter(({ isLast }) => !isLast),
    settings,
    ...dialogs.filter(({ isLast }) => isLast),
  ];
  return (
    <>
      {/* Where one already is, a single button would lead nowhere. */}
      {(fileList.collapsed || views.length > 0) && (
        <NavigationButton {...look} item={files} isCurrent={!fileList.collapsed} />
      )}
      {views.map((item) => (
        <NavigationButton key={item.id} {...look} item={item} />
      ))}
      {atEnd.map((item, index) => (
        <NavigationButton key={item.id} {...look} item={item} beginsEnd={index === 0} />
      ))}
    </>
  );
}
