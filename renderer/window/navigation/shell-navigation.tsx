import { createContext, use, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import type { WorkbenchSurfaceId } from './workbench-surfaces.ts';
import {
  PluginsNavigationButton,
  SettingsNavigationButton,
  SHELL_NAVIGATION_ITEMS,
  ShellNavigationButtons,
  type NavigationButtonLook,
} from './navigation-buttons.tsx';
import './shell-navigation.css';

/** The views and dialogs of a window, and what waits there. */
export interface WorkbenchNavigationState {
  readonly activeView: WorkbenchSurfaceId;
  readonly availableSurfaceIds: readonly WorkbenchSurfaceId[];
  readonly gitEnabled: boolean;
  readonly gitStatus?: WorkspaceGitStatus | null;
  readonly gitIncomingCount?: number;
  readonly gitOperationLoading?: boolean;
  readonly workspaceChangeCount: number;
  readonly onNavigate: (view: WorkbenchSurfaceId) => void;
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
  availableSurfaceIds,
  gitEnabled,
  pluginsOpen,
  onOpenPlugins,
  settingsOpen,
  onOpenSettings,
  utilitySlot,
  ...views
}: WorkbenchNavigationState & { readonly look: NavigationButtonLook }): ReactNode {
  const items = SHELL_NAVIGATION_ITEMS.filter(({ view }) =>
    view === 'git' ? gitEnabled : availableSurfaceIds.includes(view),
  );
  return (
    <>
      {/* Where one already is, a single button would lead nowhere. */}
      {items.some(({ view }) => view !== views.activeView) && (
        <ShellNavigationButtons {...look} {...views} items={items} />
      )}
      {onOpenPlugins && <PluginsNavigationButton {...look} {...{ pluginsOpen, onOpenPlugins }} />}
      <SettingsNavigationButton {...look} {...{ settingsOpen, onOpenSettings }} />
      {utilitySlot}
    </>
  );
}
