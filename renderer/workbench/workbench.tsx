import { X } from 'lucide-react';
import { useEffect, useState, type ReactNode } from 'react';
import { describeError } from '#shared/describe-error.ts';
import { IconButton } from '#ui/controls/button.tsx';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge/desktop-bridge.ts';
import type { Workspace } from '#shared/workspace-record.ts';
import type { AppearanceRootValue } from '#ui/appearance/appearance-root.ts';
import { PATH_LOCATION_BAR_COMPOSITION } from '#ui/appearance/root-theme.ts';
import { joinClassNames } from '#ui/controls/class-names.ts';
import { DesktopWorkspace } from '../desktop-workspace/desktop-workspace.tsx';
import { FeedbackDialog } from '../feedback/feedback-dialog.tsx';
import { SidebarFooterBar, type WorkbenchView } from '../navigation/shell-navigation.tsx';
import type { ExperimentalSettings } from '../preferences/experimental-settings.ts';
import { usePreference } from '../preferences/preference.ts';
import { titlebarActions } from '../preferences/preferences.ts';
import { connectProjectEntry } from '../project-entry/connect-project-entry.ts';
import { ProjectEntryFlow, useProjectEntryFlow } from '../project-entry/project-entry-flow.tsx';
import { ProjectRail } from '../project-rail/project-rail.tsx';
import { DesktopSettingsDialog } from '../settings/settings-dialog.tsx';
import { buildTitlebarActionGroups, listTitlebarActions } from '../titlebar/titlebar-actions.tsx';
import { DesktopTitlebar } from '../titlebar/desktop-titlebar.tsx';
import { DesktopWorkspaceSwitcher } from '../titlebar/workspace-switcher.tsx';
import type { WindowWorkspaces, WindowWorkspacesState } from '../window-workspaces/window-workspaces.ts';
import './workbench.css';

/** Source control and the cloud come with their services. */
const AVAILABLE_VIEWS: readonly WorkbenchView[] = ['data'];

interface WorkbenchProps {
  readonly desktop: DesktopBridge;
  readonly appearance: AppearanceRootValue;
  readonly workspaces: WindowWorkspaces;
  readonly experimentalSettings: ExperimentalSettings;
  readonly shown: Extract<WindowWorkspacesState, { readonly phase: 'open' }>;
}

/** A window with a project. */
export function Workbench(props: WorkbenchProps): ReactNode {
  const { desktop, appearance, workspaces, experimentalSettings, shown } = props;
  const { t } = useLocalization();
  const [recentProjects, setRecentProjects] = useState<readonly Workspace[]>([]);
  useEffect(() => {
    const read = (): void =>
      void desktop.getRecentWorkspaces().then(
        (recent) => setRecentProjects(recent.workspaces),
        (error: unknown) => console.warn('The recent projects could not be read:', error),
      );
    read();
    window.addEventListener('focus', read); // other windows open projects too
    const off = workspaces.subscribe(read); // a folder that comes into the window is recent from then on
    return () => {
      window.removeEventListener('focus', read);
      off();
    };
  }, [desktop, workspaces]);
  const [settingsOpen, setSettingsOpen] = useState(false);
  const [feedbackOpen, setFeedbackOpen] = useState(false);
  const projectEntry = useProjectEntryFlow();
  /** Why the folders of the window could not be changed: most often because a document could not be saved. */
  const [failure, setFailure] = useState<string | null>(null);
  const report = (work: Promise<unknown>) => {
    setFailure(null);
    work.catch((error: unknown) => setFailure(describeError(error)));
  };
  /** Both tools come with their services. */
  const titlebar = { t, placement: 'titlebar', terminal: null, changes: null } as const;
  const isDark = appearance.appearance.effectiveColorMode === 'dark';
  return (
    <div {...appearance.rootProps} className={joinClassNames('app-shell', isDark && 'dark')}>
      <div className="desktop-shell">
        <DesktopTitlebar
          actions={buildTitlebarActionGroups({
            context: titlebar,
            settings: usePreference(titlebarActions),
          })}
          context={
            <DesktopWorkspaceSwitcher
              workspaceFolders={shown.workspace.folders}
              availableProjects={recentProjects}
              onGoHome={() => report(workspaces.goHome())}
              {...(experimentalSettings.enableMultiRootWorkspaces && {
                onOpenFolder: () => report(workspaces.addFolder()),
                onAddExistingProject: (path: string) => report(workspaces.addRecent(path)),
              })}
            />
          }
        />
        {failure !== null && (
          <div className="desktop-shell-failure" role="alert" dir="auto">
            <span>{explainFailure(failure, t)}</span>
            <IconButton
              label={t('common.action.close')}
              icon={<X size={12} strokeWidth={1.75} aria-hidden />}
              onClick={() => setFailure(null)}
            />
          </div>
        )}
        <div className="desktop-shell-workbench">
          <div className="desktop-shell-below-header">
            {experimentalSettings.enableProjectSwitcherRail && (
              <ProjectRail
                desktop={desktop}
                shownProjects={shown.workspace.folders.map(({ workspace }) => workspace)}
                recentProjects={recentProjects}
                onOpen={(path) => report(workspaces.openRecent(path))}
                onCreate={projectEntry.openLauncher}
              />
            )}
            <div className="desktop-shell-workspace-column">
              <DesktopWorkspace
                desktop={desktop}
                workspace={shown.workspace}
                openIntent={shown.openIntent}
                onIntentConsumed={workspaces.consumeIntent}
                onRemoveFolder={
                  shown.workspace.folders.length > 1
                    ? (path) => report(workspaces.removeFolder(path))
                    : undefined
                }
                showLocationBar={
                  appearance.appearance.composition.locationBar === PATH_LOCATION_BAR_COMPOSITION
                }
                navigation={
                  <SidebarFooterBar
                    activeView="data"
                    availableViews={AVAILABLE_VIEWS}
                    onNavigate={() => {}}
                    settingsOpen={settingsOpen}
                    onOpenSettings={() => setSettingsOpen(true)}
                    onOpenFeedback={desktop.submitFeedback && (() => setFeedbackOpen(true))}
                  />
                }
              />
            </div>
          </div>
        </div>
      </div>
      <ProjectEntryFlow
        {...connectProjectEntry(desktop, workspaces)}
        controller={projectEntry}
        experimentalSettings={experimentalSettings}
        onOpenFolder={() => report(workspaces.openFolder())}
      />
      {feedbackOpen && desktop.submitFeedback && (
        <FeedbackDialog submitFeedback={desktop.submitFeedback} onClose={() => setFeedbackOpen(false)} />
      )}
      {settingsOpen && (
        <DesktopSettingsDialog
          desktop={desktop}
          workspace={shown.workspace.folders[0]!.workspace}
          onUnlinkWorkspace={workspaces.forgetProject}
          ports={{ titlebarActions: listTitlebarActions(titlebar) }}
          onClose={() => setSettingsOpen(false)}
        />
      )}
    </div>
  );
}
