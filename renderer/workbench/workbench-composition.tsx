import { use, useMemo, type ReactNode } from 'react';
import { WorkbenchBody, type WorkbenchBodyProps } from '../files/workbench-body.tsx';
import {
  NavigationToolbarHostContext,
  ShellNavigation,
  type WorkbenchNavigationState,
} from '../window/navigation/shell-navigation.tsx';
import { usePreference } from '../preferences/preference.ts';
import { experimentalSettings } from '../preferences/preferences.ts';
import { useSettingsRegions, type SettingsRegionsInput } from '../settings/use-settings-regions.tsx';
import type { WindowFeatures } from './window-features.tsx';
import { resolveWorkbenchSurface } from '../window/navigation/workbench-surfaces.ts';

interface WorkbenchCompositionProps
  extends
    Omit<WorkbenchBodyProps, 'navigation' | 'editorInteractionPreferences' | 'entryStatuses'>,
    Pick<
      WorkbenchNavigationState,
      'activeView' | 'onNavigate' | 'settingsOpen' | 'onOpenSettings' | 'utilitySlot'
    > {
  readonly features: WindowFeatures;
  readonly settings: SettingsRegionsInput;
}

/** What the window shows below its title bar: the files, and over them the surface that was asked for. */
export function WorkbenchComposition({
  activeView,
  onNavigate,
  settingsOpen,
  onOpenSettings,
  utilitySlot,
  features,
  settings,
  ...body
}: WorkbenchCompositionProps): ReactNode {
  const { enableEditorSaveStatus, enableMarkdownBlockDrag, enableMarkdownHeadingOutline } =
    usePreference(experimentalSettings);
  const editorInteractionPreferences = useMemo(
    () => ({
      showSaveStatus: enableEditorSaveStatus,
      markdownBlockDragEnabled: enableMarkdownBlockDrag,
      markdownHeadingOutlineEnabled: enableMarkdownHeadingOutline,
    }),
    [enableEditorSaveStatus, enableMarkdownBlockDrag, enableMarkdownHeadingOutline],
  );
  const { git, cloud } = features;
  const surface = resolveWorkbenchSurface({
    activeView,
    git: git?.navigation ?? null,
    cloudEnabled: cloud?.enabled ?? false,
    settings: useSettingsRegions(settings),
  });
  const { availableSurfaceIds, gitEnabled, resolvedActiveView, resolvedSurface, workspaceChangeCount } =
    surface;
  const navigation = (
    <ShellNavigation
      {...{ availableSurfaceIds, gitEnabled, workspaceChangeCount }}
      {...git?.navigation}
      {...{ onNavigate, settingsOpen, onOpenSettings, utilitySlot }}
      activeView={resolvedActiveView}
    />
  );
  const hasToolbar = use(NavigationToolbarHostContext) !== null;
  return (
    <>
      {hasToolbar && navigation /* draws itself there, also while the file list is hidden */}
      <div className="desktop-workbench-body" hidden={resolvedSurface !== null}>
        <WorkbenchBody
          {...body}
          editorInteractionPreferences={editorInteractionPreferences}
          entryStatuses={git?.entryStatuses}
          navigation={resolvedSurface || hasToolbar ? null : navigation}
        />
      </div>
      {resolvedSurface && (
        <div className="desktop-workbench-surface">
          <aside>
            {resolvedSurface.sidebar}
            {!hasToolbar && navigation}
          </aside>
          {resolvedSurface.main}
        </div>
      )}
    </>
  );
}
