/*
 * Lays out the window around an open project: title bar, failure notice, navigation toolbar,
 * workbench and dialogs. What to show comes in through `shown`, and what the user does goes back
 * through the methods of `workspaces`, often wrapped in `report`. The features are worked out once
 * per render and their parts then handed to different places: menus and actions to the title bar,
 * panels to the right sidebar, dialogs to the end of the page. The composition is keyed by the id
 * of the workspace, so another workspace starts it afresh.
 */
import { PanelLeft, X } from 'lucide-react';
import { Fragment, useDeferredValue, useState, type ReactNode } from 'react';
import { Button, IconButton } from '#ui/kit/controls/button.tsx';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { useAppearance, useAppearanceRootProps } from '#ui/appearance/appearance-root-provider.tsx';
import { TOOLBAR_NAVIGATION_COMPOSITION } from '#ui/appearance/root-theme.ts';
import { lazyComponent } from '#ui/kit/lazy-component.tsx';
import { NavigationToolbarHostContext } from '../window/navigation/shell-navigation.tsx';
import { usePreference } from '../preferences/preference.ts';
import { experimentalSettings, titlebarActionsSettings } from '../preferences/preferences.ts';
import { connectProjectEntry } from '../projects/entry/connect-project-entry.ts';
import { ProjectEntryFlow, useProjectEntryFlow } from '../projects/entry/project-entry-flow.tsx';
import { ProjectRail } from '../projects/rail/project-rail.tsx';
import { useRecentWorkspaces } from '../projects/recent/use-recent-workspaces.ts';
import { RightSidebar, useRightSidebar, useShownTools } from '../window/right-sidebar/right-sidebar.tsx';
import { buildTitlebarActionGroups } from '../window/titlebar/titlebar-actions.tsx';
import { useSidePanes } from '../window/side-panes.ts';
import { DesktopTitlebar } from '../window/titlebar/desktop-titlebar.tsx';
import { DesktopWorkspaceSwitcher } from '../projects/workspace-switcher.tsx';
import type { WindowWorkspaces, WindowWorkspacesState } from '../projects/window-workspaces.ts';
import { WorkbenchComposition } from './workbench-composition.tsx';
import { useWindowFeatures } from './window-features.tsx';
import './workbench.css';

/**
 * The settings are imported dynamically, so this module does not need them to start. The callback
 * has to return the component itself, not the module around it.
 */
const DesktopSettingsDialog = lazyComponent(async () => {
  const module = await import('../settings/settings-dialog.tsx');
  return module.DesktopSettingsDialog;
});

interface WorkbenchProps {
  readonly desktop: DesktopBridge;
  readonly workspaces: WindowWorkspaces;
  /**
   * Narrowed to the open phase, so the workspace and the error can be read without a check. The
   * caller must have looked at the phase first.
   */
  readonly shown: Extract<WindowWorkspacesState, { readonly phase: 'open' }>;
}

/** The window while it shows a project. */
export function Workbench({ desktop, workspaces, shown }: WorkbenchProps): ReactNode {
  const { t } = useLocalization();
  const { enableMultiRootWorkspaces, enableProjectSwitcherRail } = usePreference(experimentalSettings);
  const [recent] = useRecentWorkspaces(desktop, workspaces);
  // Until there is a list, the switcher and the rail get an empty one.
  const recentProjects = recent?.workspaces ?? [];
  const { fileList, setFileListCollapsed } = useSidePanes();
  // Decides between two layouts: with the toolbar, the navigation has a host of its own above the
  // workbench and the title bar offers no button for a collapsed file list.
  const hasToolbar = useAppearance().composition.navigation === TOOLBAR_NAVIGATION_COMPOSITION;
  // State and not a ref object, because the context has to pass the element on: React calls the
  // setter when the element is mounted, which renders again, and calls it with null when the
  // element goes, which sends the navigation back into the body.
  const [toolbar, setToolbar] = useState<HTMLElement | null>(null);
  const [settingsOpen, setSettingsOpen] = useState(false);
  // Closing the dialog leaves this as it is. After `onOpenSettings('models')` and a close, the
  // plain way in, which only sets `settingsOpen`, shows the models again and not the general
  // section.
  const [settingsSection, setSettingsSection] = useState('general');
  const projectEntry = useProjectEntryFlow();
  const { report } = workspaces;
  // Filters the actions of the title bar only; the right sidebar gets its tools unfiltered.
  const isShownTool = useShownTools();
  /** The name of the project is there a moment before all that it holds. */
  const hasContent = useDeferredValue(true, false);
  // The features run from the first render on, also while `hasContent` is still false and no
  // workbench is drawn. The context is a new object each time, so effects and memos in a feature
  // should depend on its fields and not on the object.
  const features = useWindowFeatures({
    desktop,
    workspace: shown.workspace,
    sidebar: useRightSidebar(),
    onOpenDocument: workspaces.showDocument,
    // Both updates land in one render, so the dialog does not open on the section shown before.
    onOpenSettings(sectionId) {
      setSettingsSection(sectionId);
      setSettingsOpen(true);
    },
  });
  // Only undefined means that a feature knows nothing of the remote; null counts as an answer and
  // is passed on.
  const known = features.find(({ marrovekGitRemote }) => marrovekGitRemote !== undefined);
  // The remote goes to the first folder alone. With three folders, entry 0 becomes a copy and
  // entries 1 and 2 stay the same objects, so `shown.workspace` is not changed. The switcher and
  // the rail get this list, while the composition and the settings work with the original.
  const folders = shown.workspace.folders.map((folder, index) =>
    index === 0 && known
      ? { ...folder, workspace: { ...folder.workspace, marrovekGitRemote: known.marrovekGitRemote! } }
      : folder,
  );
  // Found by its id among the navigation items of the features. Without such an item the switcher
  // gets no `onOpenCloud`, and `cloudOpen` is false.
  const cloud = features.flatMap(({ navigation = [] }) => navigation).find(({ id }) => id === 'cloud');
  // Hooks are called within this markup too, so a return above it that depends on a condition
  // would change their order.
  return (
    <div {...useAppearanceRootProps('app-shell')}>
      <div className="desktop-shell">
        <DesktopTitlebar
          actions={buildTitlebarActionGroups({
            actions: features.flatMap(({ titlebarActions = [] }) => titlebarActions).filter(isShownTool),
            settings: usePreference(titlebarActionsSettings),
          })}
          context={
            <>
              <DesktopWorkspaceSwitcher
                workspaceFolders={folders}
                availableProjects={recentProjects}
                onGoHome={() => report(workspaces.goHome())}
                onOpenCloud={cloud?.onOpen}
                cloudOpen={cloud?.isDialogOpen ?? false}
                {...(enableMultiRootWorkspaces && {
                  // With the experiment off, both props are missing altogether, not just without
                  // effect.
                  onOpenFolder: () => report(workspaces.addFolder()),
                  onAddExistingProject: (path: string) => report(workspaces.addRecent(path)),
                })}
              />
              {features.map(({ projectMenu }, index) => (
                <Fragment key={index}>{projectMenu}</Fragment>
              ))}
              {fileList.collapsed && !hasToolbar && (
                <Button
                  tone="quiet"
                  leadingIcon={<PanelLeft className="mv-directional-icon" size={14} strokeWidth={1.75} />}
                  onClick={() => setFileListCollapsed(false)}
                >
                  {t('shell.navigation.files')}
                </Button>
              )}
            </>
          }
        />
        {shown.error !== null && (
          <div className="desktop-shell-failure" role="alert" dir="auto">
            <span>{explainFailure(shown.error, t)}</span>
            <IconButton
              label={t('common.action.close')}
              icon={<X size={12} strokeWidth={1.75} aria-hidden />}
              onClick={workspaces.clearError}
            />
          </div>
        )}
        {hasToolbar && (
          <nav
            ref={setToolbar}
            className="desktop-shell-navigation-toolbar-host"
            aria-label={t('shell.navigation.ariaLabel')}
          />
        )}
        {hasContent && (
          <div className="desktop-shell-workbench">
            <div className="desktop-shell-below-header">
              {enableProjectSwitcherRail && (
                <ProjectRail
                  desktop={desktop}
                  shownProjects={folders.map(({ workspace }) => workspace)}
                  recentProjects={recentProjects}
                  report={report}
                  onOpen={(path) => report(workspaces.openRecent(path))}
                  onCreate={projectEntry.openLauncher}
                />
              )}
              <div className="desktop-shell-workspace-column">
                <NavigationToolbarHostContext value={toolbar}>
                  <WorkbenchComposition
                    key={shown.workspace.id}
                    desktop={desktop}
                    workspace={shown.workspace}
                    openIntent={shown.openIntent}
                    onIntentConsumed={workspaces.consumeIntent}
                    onRemoveFolder={
                      shown.workspace.folders.length > 1
                        ? (path) => report(workspaces.removeFolder(path))
                        : undefined
                    }
                    features={features}
                    settingsOpen={settingsOpen}
                    onOpenSettings={() => setSettingsOpen(true)}
                  />
                </NavigationToolbarHostContext>
              </div>
              <RightSidebar tools={features.flatMap(({ sidebarTools = [] }) => sidebarTools)} />
            </div>
          </div>
        )}
      </div>
      <ProjectEntryFlow
        controller={projectEntry}
        actions={connectProjectEntry(desktop, workspaces)}
        onOpenFolder={() => report(workspaces.openFolder())}
      />
      {features.map(({ dialogs }, index) => (
        <Fragment key={index}>{dialogs}</Fragment>
      ))}
      {settingsOpen && (
        <DesktopSettingsDialog
          desktop={desktop}
          projects={shown.workspace.folders.map(({ workspace }) => workspace)}
          onUnlinkWorkspace={workspaces.forgetProject}
          features={features}
          activeSection={settingsSection}
          onSelectSection={setSettingsSection}
          onClose={() => setSettingsOpen(false)}
        />
      )}
    </div>
  );
}
