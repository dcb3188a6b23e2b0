import { createContext, use, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useSidePanes } from '../side-panes.ts';
import {
  PluginsNavigationButton,
  SettingsNavigationButton,
  SHELL_NAVIGATION_ITEMS,
  ShellNavigationButtons,
  type NavigationButtonLook,
  type ShellView,
  type WorkbenchGitState,
} from './navigation-buttons.tsx';
import './shell-navigation.css';

/** What can be reached from the window's navigation, and what waits there. */
export interface WorkbenchNavigationState {
  /** Null while the window has no source control. */
  readonly git: WorkbenchGitState | null;
  readonly cloudEnabled: boolean;
  readonly onNavigate: (view: ShellView) => void;
  readonly pluginsOpen?: boolean;
  /** Absent while viewer plug-ins are switched off. */
  readonly onOpenPlugins?: () => void;
  readonly settingsOpen: boolean;
  readonly onOpenSettings: () => void;
  /** Stands behind the other buttons. */
  readonly utilitySlot?: ReactNode;
}

/** Holds the navigation in interface styles with a toolbar; null where it lies below the files. */
export const NavigationToolbarHostContext = createContext<HTMLElement | null>(null);

const IN_FOOTER: NavigationButtonLook = { buttonClassName: 'desktop-sidebar-footer-button' };
const IN_TOOLBAR: NavigationButtonLook = {
  buttonClassName: 'desktop-shell-toolbar-button',
  shellToolbar: true,
  showLabel: true,
};

export function ShellNavigation(state: WorkbenchNavigationState): ReactNode {
  const toolbar = use(NavigationToolbarHostContext);
  return toolbar ? (
    createPortal(<NavigationItems {...state} look={IN_TOOLBAR} />, toolbar)
  ) : (
    <SidebarFooterBar {...state} />
  );
}

function SidebarFooterBar(state: WorkbenchNavigationState): ReactNode {
  const { t } = useLocalization();
  return (
    <nav
      className="desktop-sidebar-footer-bar desktop-sidebar-navigation-surface horizontal"
      aria-label={t('shell.navigation.ariaLabel')}
      data-placement="bottom"
      data-orientation="horizontal"
    >
      <div className="desktop-sidebar-footer-actions desktop-sidebar-footer-actions-left">
        <NavigationItems {...state} look={IN_FOOTER} />
      </div>
    </nav>
  );
}

function NavigationItems({
  look,
  git,
  cloudEnabled,
  onNavigate,
  pluginsOpen,
  onOpenPlugins,
  settingsOpen,
  onOpenSettings,
  utilitySlot,
}: WorkbenchNavigationState & { readonly look: NavigationButtonLook }): ReactNode {
  const { fileList } = useSidePanes();
  const isThere: Record<ShellView, boolean> = { data: true, git: git !== null, cloud: cloudEnabled };
  const items = SHELL_NAVIGATION_ITEMS.filter(({ view }) => isThere[view]);
  const activeView = fileList.collapsed ? null : 'data';
  return (
    <>
      {/* Where one already is, a single button would lead nowhere. */}
      {items.some(({ view }) => view !== activeView) && (
        <ShellNavigationButtons {...look} {...{ items, activeView, git, onNavigate }} />
      )}
      {onOpenPlugins && <PluginsNavigationButton {...look} {...{ pluginsOpen, onOpenPlugins }} />}
      <SettingsNavigationButton {...look} {...{ settingsOpen, onOpenSettings }} />
      {utilitySlot}
    </>
  );
}
